import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { StringEncryption } from '../index.ts'

/** The same in every process, so that a test reads what its child has written. */
const KEY = Buffer.alloc(32, 'test')

/** Stands in for the keyring, at the cost of a real cipher: nonce, tag, then the text. */
export const testEncryption = (): StringEncryption => ({
  isEncryptionAvailable: () => true,
  getSelectedStorageBackend: () => 'gnome_libsecret',

  encryptString(text) {
    const nonce = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', KEY, nonce)
    const body = [cipher.update(text, 'utf8'), cipher.final()]
    return Buffer.concat([nonce, cipher.getAuthTag(), ...body])
  },

  decryptString(bytes) {
    const decipher = createDecipheriv('aes-256-gcm', KEY, bytes.subarray(0, 12))
    decipher.setAuthTag(bytes.subarray(12, 28))
    return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString()
  },
})
