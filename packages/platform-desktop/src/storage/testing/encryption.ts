import type { StringEncryption } from '../index.ts'

const flip = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 0x5a))

/** Stands in for the keyring: no text of it is readable on the disk, and foreign bytes are refused. */
export const testEncryption = (): StringEncryption => ({
  isEncryptionAvailable: () => true,
  getSelectedStorageBackend: () => 'gnome_libsecret',
  encryptString: (text) => flip(Buffer.from(`sealed:${text}`)),
  decryptString(bytes) {
    const text = flip(bytes).toString()
    if (!text.startsWith('sealed:')) throw new Error('not sealed here')
    return text.slice('sealed:'.length)
  },
})
