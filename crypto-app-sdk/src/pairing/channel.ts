import {
  bytesToHex,
  generateX25519KeyPair,
  hexToBytes,
  hkdfSha256,
  type KeyPair,
  openHex,
  sealHex,
  utf8ToBytes,
  x25519SharedSecret,
} from '../primitives/index.ts'
import type { PairOffer } from './offer.ts'
import { type PairGrant, parsePairGrant, serializePairGrant } from './pair-grant.ts'

/** A grant on its way to the new device, by the device that scanned its offer. */
export interface SealedPairGrant {
  channelId: string
  d1EphPub: string
  ciphertext: string
}

const channelKey = (secretKey: Uint8Array, peerPub: string, channelId: string): Uint8Array =>
  hkdfSha256(
    x25519SharedSecret(secretKey, hexToBytes(peerPub)),
    32,
    hexToBytes(channelId),
    'kestro:pair:v1',
  )

const channelAad = ({ channelId, deviceId }: PairOffer): Uint8Array =>
  utf8ToBytes(`kestro:pair-aad:v1:${channelId}:${deviceId}`)

/** Only for an offer whose signature, version and expiry have passed. */
export function sealPairGrant(pairGrant: PairGrant, offer: PairOffer): SealedPairGrant {
  const { secretKey, publicKey } = generateX25519KeyPair()
  const { channelId, pairEphPub } = offer
  const key = channelKey(secretKey, pairEphPub, channelId)
  return {
    channelId,
    d1EphPub: bytesToHex(publicKey),
    ciphertext: sealHex(key, serializePairGrant(pairGrant), channelAad(offer)),
  }
}

/** Proves only that the sender has seen the offer: what the grant says is still to be verified. */
export function openPairGrant(
  message: SealedPairGrant,
  pairEph: KeyPair,
  offer: PairOffer,
): PairGrant {
  const key = channelKey(pairEph.secretKey, message.d1EphPub, offer.channelId)
  return parsePairGrant(openHex(key, message.ciphertext, channelAad(offer), '配对密文长度非法。'))
}
