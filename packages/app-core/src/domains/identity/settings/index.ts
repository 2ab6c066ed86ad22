/** What the devices of an account have in common at its store. */
export {
  type AccountSettings,
  type AccountSettingsPatch,
  type AccountSettingsView,
  createAccountSettings,
} from './account-settings.ts'
export { createPrivacyPreferences, type PrivacyPreferences } from './privacy-preferences.ts'
