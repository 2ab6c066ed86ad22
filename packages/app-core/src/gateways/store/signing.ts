import { signPayload } from '@quorl/crypto-app-sdk'
import { asHex, bytesToB64, concat, didHex, hexToB64, hexToBytes, utf8 } from '../../lib/index.ts'
import type { SigningSession } from './ports.ts'

/** The 16 bytes of an account's DID, however it is written. */
export const did16 = (did: string): Uint8Array<ArrayBuffer> => hexToBytes(didHex(did.trim()))

export const didToB64 = (did: string): string => bytesToB64(did16(did))
export const didFromB64 = (value: unknown): string => `did:vq:${asHex(value)}`

/** 8 bytes, the highest first. Decimal texts stand for numbers beyond 2 to the 53rd. */
export function u64BE(value: number | string | bigint): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(8)
  new DataView(bytes.buffer).setBigUint64(0, BigInt(value))
  return bytes
}

/**
 * What is signed: the operation's tag and its fields, with nothing between them. Numbers take 8
 * bytes. All but the last field have a fixed width, so that no other fields give these bytes.
 */
export const canonical = (
  tag: string,
  ...fields: readonly (Uint8Array | number | bigint)[]
): Uint8Array =>
  concat(utf8(tag), ...fields.map((field) => (typeof field === 'object' ? field : u64BE(field))))

const wireGrant = ({ grant }: SigningSession) => ({
  signerPub: hexToB64(grant.signerPub),
  did: didToB64(grant.did),
  sigAcctIk: hexToB64(grant.sigAcctIK),
})

export function sign(session: SigningSession, message: Uint8Array): string {
  const secretKey = hexToBytes(session.signerSk)
  return bytesToB64(signPayload({ secretKey, publicKey: hexToBytes(session.signerPub) }, message))
}

/** The members by which a store knows that a device of the account asks for exactly this. */
export const proof = (session: SigningSession, message: Uint8Array) => ({
  grant: wireGrant(session),
  sigSigner: sign(session, message),
})

/** The same for the services beside the stores, which write their members in another way. */
export function plainProof(session: SigningSession, message: Uint8Array) {
  const { signerPub, did, sigAcctIk } = wireGrant(session)
  return {
    grant: { signer_pub: signerPub, did, sig_acct_ik: sigAcctIk },
    sig_signer: sign(session, message),
  }
}

/** A proof that stores take only around its time, which stands in the signed bytes too. */
export const proofAt = (
  session: SigningSession,
  now: number,
  bytesAt: (now: number) => Uint8Array,
) => ({ ...proof(session, bytesAt(now)), timestamp: String(now) })
