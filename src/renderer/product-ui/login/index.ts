/** The pages on which a person signs in. */

export type { LanguageChoice } from './language-items.ts'
export { LanguagePickerDialog } from './language-picker-dialog.tsx'
export { PairLoginPage } from './pair-login-page.tsx'
export { WelcomePage } from './welcome-page.tsx'
