// Written apart from the client's toolkit, of which it takes the signature alone: a mistake in one
// of the two then shows, because the other side refuses it.
import { hkdfSync, randomBytes } from 'node:crypto'
import { xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import { x25519 } from '@noble/curves/ed25519.js'
import { type KeyPair, signPayload } from '@quorl/crypto-app-sdk'
import { fromHex, hex } from '../lib/bytes.ts'
import { kindOf, type Login } from '../store/gates.ts'
import type { Offer } from './offer.ts'

interface Endorser {
  readonly did: string
  readonly ik: KeyPair
  readonly login?: Login
}

const signText = (ik: KeyPair, text: string): string => hex(signPayload(ik, Buffer.from(text)))

const deriveKey = (secret: Uint8Array, salt: Uint8Array, info: string): Uint8Array =>
  new Uint8Array(hkdfSync('sha256', secret, salt, info, 32))

/** The account's word that this key may sign for it. */
export const grantFor = ({ did, ik }: Endorser, signerPub: string) => ({
  signerPub,
  did,
  sigAcctIK: signText(ik, `grant:v1:${signerPub}:${did}`),
})

/** The account's word that this device is one of its own. */
export const certificateFor = ({ did, ik }: Endorser, deviceId: string, ikPub: string) => ({
  deviceId,
  ikPub,
  did,
  sigAcctIK: signText(ik, `devicecert:v1:${ikPub}:${deviceId}:${did}`),
})

function signsInWith(login: Login | undefined) {
  if (!login) return { method: 'google' }
  if ('address' in login) return { method: 'wallet', owner: `0x${hex(login.address)}` }
  return { method: kindOf(login), owner: login.email }
}

/** Seals what all devices of the account may read, and nobody else. */
export const dataKeyOf = ({ ik }: Pick<Endorser, 'ik'>): Uint8Array =>
  deriveKey(ik.secretKey, new Uint8Array(), 'remark-key:v1')

/** What the new device learns beside its keys: how the account signs in, and what seals its data. */
function accountData(account: Endorser, { sigD2, wantsDataKey }: Offer): string {
  const { did, ik, login } = account
  const pdk = hex(dataKeyOf(account))
  const signature = signText(ik, JSON.stringify(['quorl:pair-recovery:v1', did, sigD2, pdk]))
  const recoveryKey = wantsDataKey ? { pdk, signature } : undefined
  return JSON.stringify({ v: 1, did, ...signsInWith(login), recoveryKey })
}

/** The message that lets the device of this offer into the account, sealed for it alone. */
export function sealEndorsement(account: Endorser, offer: Offer): Uint8Array {
  const { channelId, deviceId, deviceIkPub, signerPub, pairEphPub } = offer
  const endorsement = JSON.stringify({
    did: account.did,
    accountIkPub: hex(account.ik.publicKey),
    deviceCert: certificateFor(account, deviceId, deviceIkPub),
    grant: grantFor(account, signerPub),
    appData: accountData(account, offer),
  })

  const { secretKey, publicKey } = x25519.keygen()
  const shared = x25519.getSharedSecret(secretKey, fromHex(pairEphPub))
  const key = deriveKey(shared, fromHex(channelId), 'kestro:pair:v1')
  const nonce = randomBytes(24)
  const bound = Buffer.from(`kestro:pair-aad:v1:${channelId}:${deviceId}`)
  const sealed = xchacha20poly1305(key, nonce, bound).encrypt(Buffer.from(endorsement))
  const ciphertext = hex(nonce) + hex(sealed)
  return Buffer.from(JSON.stringify({ channelId, d1EphPub: hex(publicKey), ciphertext }))
}
