/*
 * Ties an account to a login. The login and a random salt are hashed to the account's name;
 * account key and salt are then sealed under a random wrap key, which is split into shares. The
 * login's index joins backup and shares in the state. Apart from that, it signs ID tokens in the
 * way a login provider does.
 */
import {
  bytesToFieldBE,
  deriveContentKey,
  deriveHintKey,
  didFromSeed,
  fieldToHex,
  generateSalt,
  generateWrapKey,
  hashBytesToFieldWithLen,
  type KeyPair,
  mimcHash,
  poseidon,
  sealBackup,
  sealHint,
  shamirSplit,
  signPayload,
} from '@quorl/crypto-app-sdk'
import { base64, fromHex, hex } from '../lib/bytes.ts'
import type { Json } from '../lib/json.ts'
import type { State } from '../state.ts'
import { type Claims, kindOf, type Login, loginIndex, walletIndex } from '../store/gates.ts'

export interface Protection {
  readonly password?: string
  readonly hint?: string
}

/**
 * The code goes into the hash first, so the same login and salt would get another name if its
 * number changed.
 */
const KIND_CODES = { google: 1n, apple: 2n, wallet: 3n }

const indexOf = (login: Login): Buffer =>
  'address' in login ? walletIndex(login.address) : loginIndex(login)

function seedOf(login: Login, salt: string): bigint {
  if ('address' in login) {
    return mimcHash([KIND_CODES.wallet, bytesToFieldBE(login.address), BigInt(salt)])
  }
  const text = (value: string, width: number) => hashBytesToFieldWithLen(Buffer.from(value), width)
  const { sub, aud, iss } = login
  // Order and widths shape the name as well: whoever recomputes it from the salt has to use the
  // same.
  const fields = [text(sub, 330), text(aud, 120), text(iss, 120)]
  return poseidon([KIND_CODES[kindOf(login)], ...fields, BigInt(salt)])
}

/** The account's name follows from the login and a salt, which lies in the backup. */
export function nameAccount(login: Login): { did: string; salt: string } {
  const salt = generateSalt()
  return { did: didFromSeed(fieldToHex(seedOf(login, salt))), salt }
}

/**
 * The hint's key comes from the wrap key without the password, so somebody who has forgotten the
 * password can still read the hint once the shares are joined.
 */
const sealedHint = (wrapKey: Uint8Array, hint: string, did: string): Json => ({
  hintEnc: base64(fromHex(sealHint(deriveHintKey(wrapKey), hint, did))),
  enabled: true,
})

/** Leaves the sealed key at the store and the shares that open it with the threshold nodes. */
export function backUp(
  state: State,
  login: Login,
  { ik, did, salt }: { ik: KeyPair; did: string; salt: string },
  { password = '', hint }: Protection,
): void {
  const index = hex(indexOf(login))
  const wrapKey = generateWrapKey()
  const { encBlob, encSalt } = sealBackup(ik, salt, deriveContentKey(wrapKey, password))
  state.backups.set(index, {
    blobs: { encBlob: base64(fromHex(encBlob)), encSalt: base64(fromHex(encSalt)) },
    hint: hint === undefined ? undefined : sealedHint(wrapKey, hint, did),
  })
  // Two of the three shares suffice. Share 2 lies under `2|` and the index, and its first byte is
  // 2, with `y` behind it.
  for (const { x, y } of shamirSplit(wrapKey, 2, 3)) {
    state.shares.set(`${x}|${index}`, Uint8Array.of(x, ...y))
  }
}

/** What the provider's page would send back, signed by the network's own provider. */
export function idToken(issuer: KeyPair, claims: Claims, nonce: string, now: number): string {
  const part = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
  // Tokens count in seconds: a `now` of 1700000000999 gives `iat` 1700000000 and `exp` 1700003600,
  // an hour later.
  const iat = Math.floor(now / 1000)
  const payload = { ...claims, nonce, iat, exp: iat + 3600 }
  const signed = `${part({ alg: 'EdDSA', typ: 'JWT' })}.${part(payload)}`
  const signature = Buffer.from(signPayload(issuer, Buffer.from(signed)))
  return `${signed}.${signature.toString('base64url')}`
}
