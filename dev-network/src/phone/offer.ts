import { verifyPayloadSig } from '@quorl/crypto-app-sdk'
import { fromHex } from '../lib/bytes.ts'
import { isRecord } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { Refusal } from '../lib/refusal.ts'

/** What the sign-in page of a new device shows as a QR code. Ids, keys and signatures are hex. */
export interface Offer {
  readonly channelId: string
  readonly deviceId: string
  readonly signerPub: string
  readonly deviceIkPub: string
  readonly pairEphPub: string
  readonly expiry: number
  readonly sigD2: string
  /** Whether the device has also asked for the account data key, by a signature of its own. */
  readonly wantsDataKey: boolean
}

const refusal = (why: string): Refusal => new Refusal(400, 'ERR_PAIR_OFFER', why)

function parse(text: string): Json {
  try {
    const offer: unknown = JSON.parse(text)
    if (isRecord(offer) && offer.v === '1') return offer
  } catch {
    // Refused below, like every other text that is none.
  }
  throw refusal('this is no sign-in code of a known version')
}

export function readOffer(text: string, now: number): Offer {
  const offer = parse(text)

  function field(name: string, bytes: number): string {
    const value = offer[name]
    if (typeof value === 'string' && new RegExp(`^[0-9a-f]{${2 * bytes}}$`).test(value))
      return value
    throw refusal(`the sign-in code has a damaged ${name}`)
  }

  const keys = {
    channelId: field('channelId', 32),
    deviceId: field('deviceId', 16),
    signerPub: field('signerPub', 32),
    deviceIkPub: field('deviceIkPub', 32),
    pairEphPub: field('pairEphPub', 32),
  }
  const signs = (signature: string, signed: string): boolean =>
    verifyPayloadSig(keys.signerPub, Buffer.from(signed), fromHex(signature))

  const { expiry } = offer
  if (typeof expiry !== 'number' || expiry < now) throw refusal('the sign-in code has expired')
  const sigD2 = field('sigD2', 64)
  if (!signs(sigD2, `kestro:pair-offer:v1:${Object.values(keys).join(':')}:${expiry}`)) {
    throw refusal('the sign-in code is not signed by its device')
  }
  const wantsDataKey = offer.recoveryKeyRequest !== undefined
  if (
    wantsDataKey &&
    !signs(field('recoveryKeyRequest', 64), `quorl:pair-recovery-request:v1:${sigD2}`)
  ) {
    throw refusal('the request for the account data key is not signed by its device')
  }
  return { ...keys, expiry, sigD2, wantsDataKey }
}
