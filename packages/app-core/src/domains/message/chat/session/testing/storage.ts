/*
 * Builds a key-value store and a secret store over one disk and returns that disk's records beside
 * them; each call without arguments makes a new disk.
 */
import { createKv } from '../../../../../storage/index.ts'
import { createDisk, preferencesOn, secretsOn } from '../../../../../storage/testing/disk.ts'
import { immortal } from '../../../../../storage/testing/life.ts'

/** Storage that outlives whatever the test makes over it. */
export function memoryStorage(disk = createDisk(), life = immortal) {
  return {
    kv: createKv(preferencesOn(disk, life)),
    secure: secretsOn(disk, life),
    kvTexts: disk.preferences,
    secrets: disk.secrets,
  }
}
