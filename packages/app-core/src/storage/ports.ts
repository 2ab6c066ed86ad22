/** Strings by key, for what may be read by anyone who can read the profile. */
export interface PreferencePort {
  getString(key: string): Promise<string | null>
  setString(key: string, text: string): Promise<void>
  remove(key: string): Promise<void>
  keysWithPrefix(prefix: string): Promise<string[]>
  removeMany(keys: readonly string[]): Promise<void>
}

/** Texts that the system encrypts; null where there is none. */
export interface SecretStore {
  get(key: string): Promise<string | null>
  set(key: string, text: string): Promise<void>
  remove(key: string): Promise<void>
}

/** With this code the secure storage fails where the system cannot encrypt. */
export const SECURE_STORAGE_UNAVAILABLE = 'ERR_SECURE_STORAGE_UNAVAILABLE'
