import { didKey } from '../../../lib/index.ts'

const REFERENCE = /^avatar\/([0-9a-f]{64})$/i
const ACCOUNT = /^[0-9a-f]{32}$/

/** What profiles and groups store, and peers read: it names the picture by its bytes. */
export const avatarKey = (sha256Hex: string): string => `avatar/${sha256Hex}`

/** Undefined for a picture that the program brings, and for anything else. */
export const avatarHash = (ref: string): string | undefined =>
  REFERENCE.exec(ref)?.[1]?.toLowerCase()

/** The name under which an account's files lie; undefined for what could lead elsewhere. */
export function accountFolder(did: string): string | undefined {
  const account = didKey(did)
  return ACCOUNT.test(account) ? account : undefined
}
