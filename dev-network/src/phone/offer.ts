import {
  PAIR_OFFER_VERSION,
  type PairOffer,
  verifyPairOffer,
  verifyPayloadSig,
} from '@quorl/crypto-app-sdk'
import { fromHex } from '../lib/bytes.ts'
import { Refusal } from '../lib/refusal.ts'

/** Every offer asks for the account data key too, by a signature of its own. */
export interface ScannedOffer extends PairOffer {
  readonly recoveryKeyRequest?: string
}

const refuse = (why: string): never => {
  throw new Refusal(400, 'ERR_PAIR_OFFER', why)
}

function parse(text: string): ScannedOffer {
  try {
    return JSON.parse(text)
  } catch {
    return refuse('this is no sign-in code')
  }
}

/** What the sign-in page of a new device shows as a QR code. */
export function readOffer(text: string, now: number): ScannedOffer {
  const offer = parse(text)
  if (offer?.v !== PAIR_OFFER_VERSION) refuse('this is no sign-in code of a known version')
  if (!(offer.expiry >= now)) refuse('the sign-in code has expired')
  if (!verifyPairOffer(offer)) refuse('the sign-in code is not signed by its device')
  const { recoveryKeyRequest, sigD2, signerPub } = offer
  if (recoveryKeyRequest !== undefined) {
    const asked = Buffer.from(`quorl:pair-recovery-request:v1:${sigD2}`)
    if (!verifyPayloadSig(signerPub, asked, fromHex(recoveryKeyRequest))) {
      refuse('the request for the account data key is not signed by its device')
    }
  }
  return offer
}
