/** Small values that outlive a run. */
export { createKv, type Kv } from './kv.ts'
export { type PreferencePort, SECURE_STORAGE_UNAVAILABLE, type SecretStore } from './ports.ts'
