import {
  ed25519Sign,
  ed25519Verify,
  generateEd25519KeyPair,
  hexToBytes,
  type KeyPair,
} from '../primitives/index.ts'

/** The root of an account. It signs what its devices may do, never their traffic. */
export const generateAccountIk = generateEd25519KeyPair

/** A device's key for requests and messages. */
export const generateSignerKey = generateEd25519KeyPair

export function wipeAccountIk(ik: KeyPair): void {
  ik.secretKey.fill(0)
}

export const signPayload = (signerKey: KeyPair, payload: Uint8Array): Uint8Array =>
  ed25519Sign(payload, signerKey.secretKey)

export const verifyPayloadSig = (
  signerPub: string,
  payload: Uint8Array,
  sig: Uint8Array,
): boolean => holds(() => ed25519Verify(sig, payload, hexToBytes(signerPub)))

/** Whatever is malformed does not verify. */
export function holds(check: () => boolean): boolean {
  try {
    return check()
  } catch {
    return false
  }
}
