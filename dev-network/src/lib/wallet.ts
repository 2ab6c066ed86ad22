import { secp256k1 } from '@noble/curves/secp256k1.js'
import { keccak_256 } from '@noble/hashes/sha3.js'

export const keccak256 = (...parts: readonly Uint8Array[]): Uint8Array =>
  keccak_256(Buffer.concat(parts))

const personalMessage = (text: Uint8Array): Uint8Array =>
  keccak256(Buffer.from(`\x19Ethereum Signed Message:\n${text.length}`), text)

const addressOf = (publicKey: Uint8Array): Uint8Array =>
  keccak256(secp256k1.Point.fromBytes(publicKey).toBytes(false).subarray(1)).slice(12)

export interface Wallet {
  readonly address: Uint8Array
  /** As wallets sign a text for a person: r, s, and 27 or 28. */
  sign(text: Uint8Array): Uint8Array
}

export const newWalletKey = (): Uint8Array => secp256k1.utils.randomSecretKey()

export function createWallet(secretKey = newWalletKey()): Wallet {
  return {
    address: addressOf(secp256k1.getPublicKey(secretKey)),
    sign(text) {
      const options = { prehash: false, format: 'recovered' } as const
      const [recovery = 0, ...rs] = secp256k1.sign(personalMessage(text), secretKey, options)
      return Uint8Array.of(...rs, 27 + recovery)
    },
  }
}

/** The wallet that signed the text, if any did. The last byte of the signature is 0 or 1 here. */
export function signerOf(text: Uint8Array, signature: Uint8Array): Uint8Array | undefined {
  const recoverable = Buffer.concat([signature.subarray(64), signature.subarray(0, 64)])
  const options = { prehash: false }
  try {
    return addressOf(secp256k1.recoverPublicKey(recoverable, personalMessage(text), options))
  } catch {
    return undefined
  }
}
