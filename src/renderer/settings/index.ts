/** The dialog in which the user sees to the account and to this program. */
export { createSettingsPart } from './settings-part.tsx'
