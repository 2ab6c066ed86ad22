import { type DeviceIdentity, holds, signPayload, verifyPayloadSig } from '../identity/index.ts'
import {
  bytesToHex,
  generateX25519KeyPair,
  hexToBytes,
  type KeyPair,
  randomBytes,
  utf8ToBytes,
} from '../primitives/index.ts'

export const PAIR_OFFER_VERSION = '1'

const CHANNEL_ID_LENGTH = 32

/** What a new device shows as a QR code. Keys, ids and the signature are hex. */
export interface PairOffer {
  v: string
  channelId: string
  deviceId: string
  signerPub: string
  deviceIkPub: string
  pairEphPub: string
  /** Milliseconds since 1970. */
  expiry: number
  /** By the new device's signer key. */
  sigD2: string
}

function pairOfferMessage(offer: Omit<PairOffer, 'sigD2'>): Uint8Array {
  const { channelId, deviceId, signerPub, deviceIkPub, pairEphPub, expiry } = offer
  const fields = [channelId, deviceId, signerPub, deviceIkPub, pairEphPub, expiry]
  return utf8ToBytes(`kestro:pair-offer:v1:${fields.join(':')}`)
}

/** The new device keeps `pairEph` until the grant arrives: nothing else opens it. */
export function createPairOffer(
  signerKey: KeyPair,
  dev: DeviceIdentity,
  expiry: number,
): { offer: PairOffer; pairEph: KeyPair } {
  const pairEph = generateX25519KeyPair()
  const unsigned = {
    v: PAIR_OFFER_VERSION,
    channelId: bytesToHex(randomBytes(CHANNEL_ID_LENGTH)),
    deviceId: dev.deviceId,
    signerPub: bytesToHex(signerKey.publicKey),
    deviceIkPub: bytesToHex(dev.ik.publicKey),
    pairEphPub: bytesToHex(pairEph.publicKey),
    expiry,
  }
  const sigD2 = bytesToHex(signPayload(signerKey, pairOfferMessage(unsigned)))
  return { offer: { ...unsigned, sigD2 }, pairEph }
}

/** Looks at the signature only: version and expiry are the caller's to check. */
export const verifyPairOffer = (offer: PairOffer): boolean =>
  holds(() => verifyPayloadSig(offer.signerPub, pairOfferMessage(offer), hexToBytes(offer.sigD2)))
