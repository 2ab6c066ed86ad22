import {
  bytesToHex,
  ed25519Sign,
  ed25519Verify,
  hexToBytes,
  type KeyPair,
  utf8ToBytes,
} from '../primitives/index.ts'
import { holds, verifyPayloadSig } from './signing.ts'

/** The account's word that a device's signer key may speak for its DID. */
export interface Grant {
  signerPub: string
  did: string
  sigAcctIK: string
}

export interface ProxySignedRequest {
  grant: Grant
  payload: Uint8Array
  sigSigner: Uint8Array
}

/** Both texts are signed as written, so another letter case makes another grant. */
const grantMessage = (signerPub: string, did: string): Uint8Array =>
  utf8ToBytes(`grant:v1:${signerPub}:${did}`)

export const signGrant = (ik: KeyPair, signerPub: string, did: string): Grant => ({
  signerPub,
  did,
  sigAcctIK: bytesToHex(ed25519Sign(grantMessage(signerPub, did), ik.secretKey)),
})

/** Every message of a device carries the same grant: checking it anew would cost half of opening. */
const verified = new Set<string>()
const MAX_VERIFIED = 1000

export function verifyGrant(grant: Grant, accountIkPub: string): boolean {
  return holds(() => {
    const { signerPub, did, sigAcctIK } = grant
    const exactly = JSON.stringify([accountIkPub, sigAcctIK, signerPub, did])
    if (verified.has(exactly)) return true
    const message = grantMessage(signerPub, did)
    if (!ed25519Verify(hexToBytes(sigAcctIK), message, hexToBytes(accountIkPub))) return false
    if (verified.size >= MAX_VERIFIED) verified.clear()
    verified.add(exactly)
    return true
  })
}

export const verifyProxySignature = (request: ProxySignedRequest, accountIkPub: string): boolean =>
  verifyGrant(request.grant, accountIkPub) &&
  verifyPayloadSig(request.grant.signerPub, request.payload, request.sigSigner)
