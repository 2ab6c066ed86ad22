/** The secrets and the preferences of the installation: two maps of strings, a file each. */
export { DesktopStorageError } from './errors.ts'
export { createDesktopPreferences, type DesktopPreferences } from './preferences.ts'
export {
  createDesktopSecureStorage,
  type SecureStorageOptions,
  type SecureStore,
  type StringEncryption,
} from './secure-storage.ts'
