import { SECURE_STORAGE_UNAVAILABLE } from '@quorl/app-core/storage'
import { DesktopStorageError } from './errors.ts'
import { createFileStore, type FileStore } from './file-store.ts'
import type { Codec } from './map-file.ts'

/** The operating system's encryption of strings, bound to the user who is signed in there. */
export interface StringEncryption {
  isEncryptionAvailable(): boolean
  /** Asked on Linux only. */
  getSelectedStorageBackend?(): string
  encryptString(text: string): Uint8Array
  decryptString(bytes: Uint8Array): string
}

export interface SecureStorageOptions {
  readonly directory: string
  readonly backend: StringEncryption
  readonly platform: string
}

export type SecureStore = Pick<
  FileStore,
  'get' | 'set' | 'remove' | 'keysWithPrefix' | 'removeByPrefixes' | 'close'
>

const PLATFORMS = ['linux', 'darwin', 'win32']
/** The other backends of Linux keep their key in plain text. */
const KEYRINGS = ['gnome_libsecret', 'kwallet', 'kwallet5', 'kwallet6']

function isAvailable({ backend, platform }: SecureStorageOptions): boolean {
  try {
    return (
      PLATFORMS.includes(platform) &&
      backend.isEncryptionAvailable() &&
      (platform !== 'linux' || KEYRINGS.includes(backend.getSelectedStorageBackend?.() ?? ''))
    )
  } catch {
    return false
  }
}

function encrypted(options: SecureStorageOptions): Codec {
  const { backend } = options
  return {
    check() {
      if (!isAvailable(options)) throw new DesktopStorageError(SECURE_STORAGE_UNAVAILABLE)
    },
    encode(text) {
      try {
        return backend.encryptString(text)
      } catch (cause) {
        throw new DesktopStorageError('ERR_SECURE_STORAGE_WRITE', { cause })
      }
    },
    decode(bytes) {
      try {
        return backend.decryptString(bytes)
      } catch (cause) {
        throw new DesktopStorageError('ERR_SECURE_STORAGE_READ', { cause })
      }
    },
  }
}

/** The installation's secrets. No key or value of it is ever on the disk in the clear. */
export function createDesktopSecureStorage(options: SecureStorageOptions): SecureStore {
  const { get, set, remove, keysWithPrefix, removeByPrefixes, close } = createFileStore(
    options.directory,
    'secrets.bin',
    encrypted(options),
  )
  return { get, set, remove, keysWithPrefix, removeByPrefixes, close }
}
