/*
 * Lets callers work with raw 32-byte keys while Node's crypto works with key objects. Each
 * operation wraps its raw keys, runs, and returns plain bytes or a boolean. Only Ed25519 public
 * keys used for verifying are kept between calls; secret keys are parsed anew each time. Noble
 * serves just the conversions from Ed25519 to X25519.
 */
import {
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  type KeyObject,
  sign,
  verify,
} from 'node:crypto'
import { ed25519 } from '@noble/curves/ed25519.js'
import { asBuffer, asBytes, bytesToHex } from './bytes.ts'
import { randomBytes } from './random.ts'

/** 32 bytes each. The secret key of Ed25519 is the seed, that of X25519 the scalar. */
export interface KeyPair {
  secretKey: Uint8Array
  publicKey: Uint8Array
}

type Curve = 'ed25519' | 'x25519'

const secretKeyObject = (curve: Curve, secretKey: Uint8Array): KeyObject =>
  createPrivateKey({
    key: asBuffer(secretKey),
    format: 'raw-private',
    asymmetricKeyType: curve,
  })

const publicKeyObject = (curve: Curve, publicKey: Uint8Array): KeyObject =>
  createPublicKey({ key: asBuffer(publicKey), format: 'raw-public', asymmetricKeyType: curve })

/** Parsing a key takes a tenth of a verification, and most signatures come from a few known devices. */
const signers = new Map<string, KeyObject>()
const MAX_SIGNERS = 1000

/**
 * Keyed by hex because a Map compares arrays by identity, not content. A key that fails to parse
 * throws before the map is touched.
 */
function signerKeyObject(publicKey: Uint8Array): KeyObject {
  const hex = bytesToHex(publicKey)
  const known = signers.get(hex)
  if (known) return known
  const parsed = publicKeyObject('ed25519', publicKey)
  // Empties the whole map instead of tracking use: with 1000 keys held, the next new one leaves
  // just itself.
  if (signers.size >= MAX_SIGNERS) signers.clear()
  signers.set(hex, parsed)
  return parsed
}

const publicKeyOf = (secretKey: KeyObject): Uint8Array =>
  asBytes(createPublicKey(secretKey).export({ format: 'raw-public' }))

function generateKeyPair(curve: Curve): KeyPair {
  // Any 32 bytes will do for both curves: Ed25519 hashes its seed, and X25519 clamps the scalar
  // when it is used.
  const secretKey = randomBytes(32)
  return { secretKey, publicKey: publicKeyOf(secretKeyObject(curve, secretKey)) }
}

export const generateEd25519KeyPair = (): KeyPair => generateKeyPair('ed25519')

export const generateX25519KeyPair = (): KeyPair => generateKeyPair('x25519')

export const ed25519PublicKey = (secretKey: Uint8Array): Uint8Array =>
  publicKeyOf(secretKeyObject('ed25519', secretKey))

export const ed25519Sign = (message: Uint8Array, secretKey: Uint8Array): Uint8Array =>
  asBytes(sign(null, message, secretKeyObject('ed25519', secretKey)))

/**
 * A signature that does not match gives false, but a public key that cannot be parsed throws, so
 * callers with untested keys must catch that.
 */
export const ed25519Verify = (
  signature: Uint8Array,
  message: Uint8Array,
  publicKey: Uint8Array,
): boolean => verify(null, message, signerKeyObject(publicKey), signature)

/**
 * Hashes the seed with SHA-512 and clamps the first half, the same scalar Ed25519 signs with. That
 * is why the result pairs with what `ed25519PublicToX25519` makes of the public key.
 */
export const ed25519SecretToX25519 = (secretKey: Uint8Array): Uint8Array =>
  ed25519.utils.toMontgomerySecret(secretKey)

export const ed25519PublicToX25519 = (publicKey: Uint8Array): Uint8Array =>
  ed25519.utils.toMontgomery(publicKey)

/** Refuses a peer key of low order, which would give the same secret to anybody. */
export const x25519SharedSecret = (secretKey: Uint8Array, peerPublicKey: Uint8Array): Uint8Array =>
  asBytes(
    diffieHellman({
      privateKey: secretKeyObject('x25519', secretKey),
      publicKey: publicKeyObject('x25519', peerPublicKey),
    }),
  )
