import { bytesToHex, didKey, groupAddr, hexToBytes, sessionAddr } from '../../../lib/index.ts'
import type { Conversation } from '../../message/index.ts'

/** The list asks for the ids of all conversations at each change, and hashing takes its time. */
const known = new Map<string, string>()

function remembered(key: string, compute: () => Uint8Array): string {
  const id = known.get(key) ?? bytesToHex(compute())
  known.set(key, id)
  return id
}

/** The same for both sides, and on all of their devices. */
export const directSessionId = (selfDid: string, peerDid: string): string =>
  remembered(`${selfDid} ${peerDid}`, () =>
    sessionAddr(hexToBytes(didKey(selfDid)), hexToBytes(didKey(peerDid))),
  )

export const groupSessionId = (groupId: string): string =>
  remembered(groupId, () => groupAddr(hexToBytes(groupId)))

/** Null where the conversation does not say with whom it is, or nobody is signed in. */
export function sessionIdOf(
  { kind, groupId, did }: Pick<Conversation, 'kind' | 'groupId' | 'did'>,
  selfDid: string | null,
): string | null {
  if (kind === 'group' || kind === 'privacy') return groupId ? groupSessionId(groupId) : null
  return selfDid && did ? directSessionId(selfDid, did) : null
}
