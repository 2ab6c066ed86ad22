import {
  bytesToHex,
  generateX25519KeyPair,
  type KeyPair,
  x25519SharedSecret,
} from '../primitives/index.ts'
import { type ChainGap, gapOf } from './chain-gaps.ts'
import { kdfRk, type RatchetHeader } from './ratchet-keys.ts'

/** What this device shares with one device of a peer. Its owner runs one operation on it at a time. */
export interface RatchetSession {
  dhs: KeyPair
  /** The peer's ratchet key in hex, once one has come. */
  dhr: string | null
  rk: Uint8Array
  cks: Uint8Array | null
  ckr: Uint8Array | null
  ns: number
  nr: number
  pn: number
  /** The keys of messages still on their way, by `skippedKey`, the oldest first. */
  skipped: Map<string, Uint8Array>
  /** Where more are on their way than have a key of their own, the oldest first. */
  gaps?: ChainGap[]
}

export const skippedKey = (dhPub: string, n: number): string => `${dhPub}:${n}`

/** Whether the message was passed over, and may still come. */
export const isMissing = ({ skipped, gaps = [] }: RatchetSession, header: RatchetHeader): boolean =>
  skipped.has(skippedKey(header.dhPub, header.n)) || gapOf(gaps, header) !== undefined

/** How much room is taken by what opens the messages that are missing, in keys. */
export const roomOfMissing = ({ skipped, gaps = [] }: RatchetSession): number =>
  skipped.size + 2 * gaps.length

/** None of the messages that are missing will open any more. */
export function forgetMissing(session: RatchetSession): void {
  session.skipped.clear()
  session.gaps = undefined
}

export type RatchetInit =
  /** `peerDhPub` is the peer's signed prekey. */
  | { role: 'initiator'; sk: Uint8Array; peerDhPub: Uint8Array }
  /** `selfDh` is the own signed prekey. */
  | { role: 'responder'; sk: Uint8Array; selfDh: KeyPair }

/** The initiator can send at once, the responder after the first message that it opened. */
export function initRatchet(init: RatchetInit): RatchetSession {
  const start = { ckr: null, ns: 0, nr: 0, pn: 0, skipped: new Map<string, Uint8Array>() }
  if (init.role !== 'initiator') {
    return { dhs: init.selfDh, dhr: null, rk: init.sk, cks: null, ...start }
  }
  const dhs = generateX25519KeyPair()
  const { rk, ck } = kdfRk(init.sk, x25519SharedSecret(dhs.secretKey, init.peerDhPub))
  return { dhs, dhr: bytesToHex(init.peerDhPub), rk, cks: ck, ...start }
}
