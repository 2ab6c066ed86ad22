import { generateSignerKey, type KeyPair, signPayload } from '@quorl/crypto-app-sdk'
import { base64, fromHex, hex } from '../../lib/bytes.ts'
import type { Json } from '../../lib/json.ts'

/** A sound request, and the whole answer that is due after the steps before it. */
export interface Step {
  readonly path: string
  readonly method?: 'GET'
  /** The address in hex whose store is asked; without one, the request goes to a relay. */
  readonly at?: string
  readonly body: Json
  readonly answer: Json
}

export const NOW = 1_700_000_000_000
export const timestamp = String(NOW)
/** The same moment as it is signed. */
export const TS = '0000018bcfe56800'

/** A small number as it is signed: 8 bytes, the most significant first. */
export const n = (value: number): string => value.toString(16).padStart(16, '0')

export const b64 = (digits: string): string => base64(fromHex(digits))

export const signText = (key: KeyPair, text: string): string =>
  base64(signPayload(key, Buffer.from(text)))

/** Signs bytes that are written by hand: a tag, and then each field in hex. */
export function sign(key: KeyPair, bytes: string): string {
  const [tag, ...fields] = bytes.split(' ')
  const signed = Buffer.concat([Buffer.from(`kestro:${tag}`), fromHex(fields.join(''))])
  return base64(signPayload(key, signed))
}

/** An account with one device, whose DID is this byte 16 times. */
function person(byte: string) {
  const did = byte.repeat(16)
  const [ik, signer] = [generateSignerKey(), generateSignerKey()]
  const grant = {
    signerPub: base64(signer.publicKey),
    did: b64(did),
    sigAcctIk: signText(ik, `grant:v1:${hex(signer.publicKey)}:did:vq:${did}`),
  }

  return {
    did,
    ik,
    signer,
    grant,

    /** The body has a `timestamp` where the signed bytes have one. */
    asks(path: string, bytes: string, fields: Json, answer: Json = {}, at = did): Step {
      const proof = { grant, sigSigner: sign(signer, bytes) }
      const body = { ...fields, ...proof, ...(bytes.includes(TS) && { timestamp }) }
      return { path, at, body, answer }
    },
  }
}

export type Person = ReturnType<typeof person>

// Of two stores, the first answers for Bob and the second for Alice.
export const alice = person('a1')
export const bob = person('b2')
export const [A, B] = [alice.did, bob.did]
