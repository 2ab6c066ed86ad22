/** The pages on which a person signs in. */
export { LanguagePickerDialog } from './LanguagePickerDialog.tsx'
export type { LanguageChoice } from './language-items.ts'
export { PairLoginPage } from './PairLoginPage.tsx'
export { WelcomePage } from './WelcomePage.tsx'
