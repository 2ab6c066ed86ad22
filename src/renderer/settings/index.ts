/** The dialog in which the user sees to the account and to this program. */
export { settingsPart } from './settings-part.tsx'
