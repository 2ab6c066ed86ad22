/*
 * Builds gates, the signed bundles that prove a login to the threshold nodes. Both kinds carry the
 * same fields about a short-lived key and differ in what vouches for it: a wallet's signature over
 * a challenge, or an identity token whose nonce was made from the key. The wallet path therefore
 * makes its own key and hands it back beside the gate, since recovery needs both, while the token
 * path has to be given the key that is already bound in the token.
 */
import {
  generateEphemeralKey,
  type KeyPair,
  randomBytes,
  thresholdEphSig,
  thresholdIndexWallet,
  thresholdWalletChallenge,
} from '@quorl/crypto-app-sdk'
import { bytesToB64, bytesToHex, type OidcKind, thresholdIndexOidc, utf8 } from '../../lib/index.ts'

/**
 * Goes into the signed digest and into the gate's max_epoch. The two must agree, or the challenge
 * no longer matches the fields sent with it.
 */
const WALLET_MAX_EPOCH = 100

/**
 * These sentences are part of the bytes that the wallet signs, so changing a word changes every
 * challenge.
 */
const PURPOSES = {
  read: 'Use this signature to verify whether a DID identity has already been created for your wallet address.',
  write:
    'Use this signature to verify that you can use this DID identity for encrypted communication.',
}

export interface WalletSigner {
  /** 20 bytes. */
  readonly address: Uint8Array
  signChallenge(challenge: Uint8Array): Promise<Uint8Array>
}

/** Bytes stand in gates in base64. */
export interface GateFields {
  readonly eph_pk: string
  readonly max_epoch: number
  readonly randomness: string
  readonly sig_eph: string
}

export interface WalletGate extends GateFields {
  readonly address: string
  readonly challenge: string
  readonly sig_wallet: string
}

export interface OidcGate extends GateFields {
  readonly id_token: string
}

export interface OidcGateInput {
  readonly kind: OidcKind
  readonly sub: string
  readonly aud: string
  readonly iss: string
  readonly idToken: string
  /** The key, epoch and randomness that the token's nonce was made of. */
  readonly eph: KeyPair
  readonly maxEpoch: number
  readonly randomness: Uint8Array
}

const gateFields = (
  eph: KeyPair,
  maxEpoch: number,
  randomness: Uint8Array,
  index: Uint8Array,
): GateFields => ({
  eph_pk: bytesToB64(eph.publicKey),
  max_epoch: maxEpoch,
  randomness: bytesToB64(randomness),
  sig_eph: bytesToB64(thresholdEphSig(eph, index)),
})

/** Wallets end their signature with 27 or 28, or with 0 or 1; the nodes take the latter. */
function withPlainRecovery(signature: Uint8Array): Uint8Array {
  // 27 becomes 0 and 28 becomes 1. A signature of another length, or one that already ends below
  // 27, passes through as it is. The copy made by with() leaves the signer's own array alone.
  if (signature.length !== 65 || signature[64] < 27) return signature
  return signature.with(64, signature[64] - 27)
}

/** Proves a wallet to the threshold nodes and to the stores of backups. The wallet asks its owner. */
export async function buildWeb3Gate(
  { address, signChallenge }: WalletSigner,
  purpose: keyof typeof PURPOSES,
): Promise<{ eph: KeyPair; gate: WalletGate }> {
  const eph = generateEphemeralKey()
  const randomness = randomBytes(16)
  const digest = thresholdWalletChallenge(eph, WALLET_MAX_EPOCH, randomness)
  const challenge = utf8(`${PURPOSES[purpose]}\n\nRequest: 0x${bytesToHex(digest)}`)
  const signature = await signChallenge(challenge)
  const gate = {
    address: bytesToB64(address),
    challenge: bytesToB64(challenge),
    sig_wallet: bytesToB64(withPlainRecovery(signature)),
    ...gateFields(eph, WALLET_MAX_EPOCH, randomness, thresholdIndexWallet(address)),
  }
  return { eph, gate }
}

export function buildOidcGate(input: OidcGateInput): OidcGate {
  const { kind, sub, aud, iss, idToken, eph, maxEpoch, randomness } = input
  // The index is taken from the same claims that the token carries; for Apple, both audience names
  // lead to one index.
  const index = thresholdIndexOidc(kind, sub, aud, iss)
  return { id_token: idToken, ...gateFields(eph, maxEpoch, randomness, index) }
}
