import {
  bytesToHex,
  generateX25519KeyPair,
  type KeyPair,
  x25519SharedSecret,
} from '../primitives/index.ts'
import { kdfRk } from './ratchet-keys.ts'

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
}

export const skippedKey = (dhPub: string, n: number): string => `${dhPub}:${n}`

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
