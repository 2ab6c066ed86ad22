import { base64, didBytes } from '../lib/bytes.ts'
import type { Json } from '../lib/json.ts'
import { Refusal } from '../lib/refusal.ts'
import type { Account } from '../state.ts'

/** Which setting of the receiver's privacy record decides about a type of message. */
const GUARDED: Readonly<Record<number, readonly [scope: string, allowed: string]>> = {
  1: ['whoCanMsg', 'msgAllowlist'],
  2: ['whoCanMsg', 'msgAllowlist'],
  18: ['whoCanCall', 'callAllowlist'],
  19: ['whoCanCall', 'callAllowlist'],
  27: ['whoCanCall', 'callAllowlist'],
  28: ['whoCanCall', 'callAllowlist'],
}

/** An owner who never wrote a record lets contacts in, and so does an unknown scope. */
export function permits(
  { privacy = {}, edges }: Pick<Account, 'privacy' | 'edges'>,
  scope: string,
  allowed: string,
  peer: string,
): boolean {
  if (privacy[scope] === 'PRIVACY_SCOPE_ANYONE') return true
  if (privacy[scope] === 'PRIVACY_SCOPE_ALLOWLIST') {
    const list = privacy[allowed]
    return Array.isArray(list) && list.includes(base64(didBytes(peer)))
  }
  const edge: Json | undefined = edges.get(peer)
  return edge !== undefined && edge.state !== 'RELATION_STATE_BLOCKED'
}

/** Receipts, keys and notices always pass. The code is the only one that clients take as final. */
export function admit(receiver: Account, sender: string, type: number): void {
  if (receiver.revoked) throw new Refusal(403, 'ERR_DID_REVOKED')
  const rule = GUARDED[type]
  if (rule && !permits(receiver, ...rule, sender)) throw new Refusal(403, 'ERR_CALL_NOT_ALLOWED')
}
