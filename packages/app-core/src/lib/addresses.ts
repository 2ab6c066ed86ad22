import { sha256 } from '@quorl/crypto-app-sdk'
import { concat, utf8 } from './bytes.ts'

function compareBytes(a: Uint8Array, b: Uint8Array): number {
  const at = a.findIndex((byte, index) => byte !== b[index])
  return at < 0 || at >= b.length ? a.length - b.length : a[at] - b[at]
}

/** Names a one-to-one conversation, the same for both sides. Takes the 16 bytes of each DID. */
export const sessionAddr = (didA: Uint8Array, didB: Uint8Array): Uint8Array =>
  sha256(concat(...[didA, didB].sort(compareBytes)))

const GROUP_PREFIX = utf8('group')

/** The receiver of every message to the group. */
export const groupAddr = (groupId: Uint8Array): Uint8Array => sha256(concat(GROUP_PREFIX, groupId))
