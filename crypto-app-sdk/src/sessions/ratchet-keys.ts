import {
  aeadDecrypt,
  aeadEncrypt,
  hkdfSha256,
  hmacSha256,
  utf8ToBytes,
} from '../primitives/index.ts'

export interface RatchetHeader {
  /** The sender's ratchet key in hex. */
  dhPub: string
  /** How many messages the sender's previous chain had. */
  pn: number
  /** The message's place in its chain. */
  n: number
}

/** The next root key, and the chain key that starts under it. */
export function kdfRk(rk: Uint8Array, dhOut: Uint8Array): { rk: Uint8Array; ck: Uint8Array } {
  const keys = hkdfSha256(dhOut, 64, rk, 'dr:rk:v1')
  return { rk: keys.slice(0, 32), ck: keys.slice(32) }
}

const MESSAGE = Uint8Array.of(1)
const CHAIN = Uint8Array.of(2)

export const messageKey = (ck: Uint8Array): Uint8Array => hmacSha256(ck, MESSAGE)

export const nextChainKey = (ck: Uint8Array): Uint8Array => hmacSha256(ck, CHAIN)

/** The nonce comes from the message key too, which serves one message only. */
function messageKeys(mk: Uint8Array): [key: Uint8Array, nonce: Uint8Array] {
  const keys = hkdfSha256(mk, 56, undefined, 'dr:msg:v1')
  return [keys.subarray(0, 32), keys.subarray(32)]
}

const headerAad = ({ dhPub, pn, n }: RatchetHeader): Uint8Array =>
  utf8ToBytes(`${dhPub}:${pn}:${n}`)

export const encryptWith = (
  mk: Uint8Array,
  plaintext: Uint8Array,
  header: RatchetHeader,
): Uint8Array => aeadEncrypt(...messageKeys(mk), plaintext, headerAad(header))

export const decryptWith = (mk: Uint8Array, ct: Uint8Array, header: RatchetHeader): Uint8Array =>
  aeadDecrypt(...messageKeys(mk), ct, headerAad(header))
