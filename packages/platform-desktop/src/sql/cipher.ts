import type { Database } from 'better-sqlite3-multiple-ciphers'
import { DesktopDatabaseError } from './errors.ts'

/** The page encryption of every database: SQLCipher 4 as it comes. */
export const DESKTOP_CIPHER = Object.freeze({
  cipher: 'sqlcipher',
  legacy: 4,
  pageSize: 4096,
  kdfIterations: 256_000,
  hmac: true,
  hash: 'SHA512',
  plaintextHeaderSize: 0,
  rawKeyBytes: 32,
})

const REQUIRED: readonly [setting: string, value: number][] = [
  ['legacy', DESKTOP_CIPHER.legacy],
  ['legacy_page_size', DESKTOP_CIPHER.pageSize],
  ['kdf_iter', DESKTOP_CIPHER.kdfIterations],
  ['fast_kdf_iter', 2],
  ['hmac_use', 1],
  ['hmac_algorithm', 2], // SHA-512, in both
  ['kdf_algorithm', 2],
  ['plaintext_header_size', DESKTOP_CIPHER.plaintextHeaderSize],
]

/** Reads the profile back: an engine without this cipher ignores the settings and writes plainly. */
export function selectCipher(connection: Database): void {
  const read = (setting: string) => connection.pragma(setting, { simple: true })
  connection.pragma(`cipher = '${DESKTOP_CIPHER.cipher}'`)
  connection.pragma(`legacy = ${DESKTOP_CIPHER.legacy}`)
  const selected =
    read('cipher') === DESKTOP_CIPHER.cipher &&
    REQUIRED.every(([setting, value]) => Number(read(setting)) === value)
  if (!selected) throw new DesktopDatabaseError('ERR_DB_CIPHER')
}
