import { poseidon, verifyPayloadSig } from '@quorl/crypto-app-sdk'
import { hex, sha256, u64 } from '../lib/bytes.ts'
import { bytesAt, numberAt, recordAt, textAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { Refusal } from '../lib/refusal.ts'
import { keccak256, signerOf } from '../lib/wallet.ts'

/** Whose backup it is, and the key that the login was made with. */
export interface Gate {
  readonly index: string
  readonly ephPk: Uint8Array
}

/** How somebody signs in without another device. */
export interface Claims {
  readonly sub: string
  readonly aud: string
  readonly iss: string
}

/** What an account can be restored with: a Google or Apple login, or the address of a wallet. */
export type Login = (Claims & { readonly email?: string }) | { readonly address: Uint8Array }

const APPLE_ISSUER = 'https://appleid.apple.com'
export const APPLE_AUDIENCE = 'com.tarnholm.kestro'

export const kindOf = ({ iss }: Claims): 'apple' | 'google' =>
  iss === APPLE_ISSUER ? 'apple' : 'google'

/** What a wallet's owner reads above the signature with which its backup may be changed. */
const WALLET_WRITES =
  'Use this signature to verify that you can use this DID identity for encrypted communication.'

const joined = (...fields: readonly Uint8Array[]): Buffer =>
  sha256(...fields.flatMap((field, i) => (i === 0 ? [field] : [Buffer.of(0), field])))

/** Apple names its users' apps and web pages apart; here both are one. */
export function loginIndex(claims: Claims): Buffer {
  const { sub, aud, iss } = claims
  const kind = kindOf(claims)
  const audience = kind === 'apple' && aud === `${APPLE_AUDIENCE}.services` ? APPLE_AUDIENCE : aud
  return joined(...[kind, sub, audience, iss].map((text) => Buffer.from(text)))
}

export const walletIndex = (address: Uint8Array): Buffer => joined(Buffer.from('wallet'), address)

const refuse = (why: string): never => {
  throw new Refusal(403, 'ERR_BACKUP_GATING_INVALID', why)
}

const toInteger = (bytes: Uint8Array): bigint => BigInt(`0x0${hex(bytes)}`)

/** Binds a login to the ephemeral key, the last epoch and the randomness that it was asked for with. */
export const loginNonce = (ephPk: Uint8Array, maxEpoch: number, randomness: Uint8Array): string => {
  const halves = [ephPk.subarray(0, 16), ephPk.subarray(16)].map(toInteger)
  return String(poseidon([...halves, BigInt(maxEpoch), toInteger(randomness)]))
}

type Token = Claims & { readonly nonce: string; readonly exp: number }

function readToken(token: string, issuerKey: Uint8Array): Token {
  const [header = '', payload = '', signature = ''] = token.split('.')
  const signed = Buffer.from(`${header}.${payload}`)
  if (!verifyPayloadSig(hex(issuerKey), signed, Buffer.from(signature, 'base64url'))) {
    refuse('the login is not one of this network')
  }
  return JSON.parse(Buffer.from(payload, 'base64url').toString())
}

function openLogin(gate: Json, { issuerKey, now }: GateCheck): Buffer {
  const claims = readToken(textAt(gate, 'idToken'), issuerKey)
  if (claims.exp * 1000 <= now) refuse('the login has expired')
  const ephPk = bytesAt(gate, 'ephPk', 32)
  const randomness = bytesAt(gate, 'randomness')
  if (claims.nonce !== loginNonce(ephPk, numberAt(gate, 'maxEpoch'), randomness)) {
    refuse('the login was made for another key')
  }
  return loginIndex(claims)
}

function openWallet(gate: Json, { writes }: GateCheck): Buffer {
  const address = bytesAt(gate, 'address', 20)
  const challenge = bytesAt(gate, 'challenge')
  const parts = [
    bytesAt(gate, 'ephPk', 32),
    u64(numberAt(gate, 'maxEpoch')),
    bytesAt(gate, 'randomness'),
  ]
  if (
    !Buffer.from(challenge)
      .toString()
      .endsWith(`\n\nRequest: 0x${hex(keccak256(...parts))}`)
  ) {
    refuse('the wallet signed for another key')
  }
  if (writes && !Buffer.from(challenge).toString().startsWith(`${WALLET_WRITES}\n\n`)) {
    refuse('the wallet signed for reading alone')
  }
  const signer = signerOf(challenge, bytesAt(gate, 'sigWallet', 65))
  if (!signer || hex(signer) !== hex(address)) refuse('the wallet has not signed')
  return walletIndex(address)
}

const camelCase = (record: Json): Json =>
  Object.fromEntries(
    Object.entries(record).map(([name, value]) => [
      name.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase()),
      value,
    ]),
  )

interface GateCheck {
  readonly issuerKey: Uint8Array
  readonly now: number
  /** Whether it is to change something. */
  readonly writes: boolean
}

/** The proof of a login or wallet, as the store and the threshold nodes get it. */
export function openGate(body: Json, check: GateCheck): Gate {
  const wallet = body.wallet ?? body.web3
  const gate = camelCase(recordAt({ gate: wallet ?? body.oidc }, 'gate'))
  const index = wallet ? openWallet(gate, check) : openLogin(gate, check)
  const ephPk = bytesAt(gate, 'ephPk', 32)
  const bound = sha256(Buffer.from('kestro.threshold.v2/sig_eph'), ephPk, index)
  if (!verifyPayloadSig(hex(ephPk), bound, bytesAt(gate, 'sigEph'))) {
    refuse('the key is not the one of this login')
  }
  return { index: hex(index), ephPk }
}
