import {
  deriveRemarkKey,
  sealPairGrant,
  signDeviceCert,
  signGrant,
  signPayload,
} from '@quorl/crypto-app-sdk'
import { fromHex, hex } from '../lib/bytes.ts'
import { didAt } from '../lib/fields.ts'
import { Refusal } from '../lib/refusal.ts'
import type { Json, State } from '../state.ts'
import { type Claims, kindOf } from '../store/gates.ts'
import { createPhoneAccount, type PhoneAccount } from './accounts.ts'
import { idToken, type Login, type Protection } from './logins.ts'
import { readOffer, type ScannedOffer } from './offer.ts'

interface PhoneOptions {
  readonly state: State
  readonly now: () => number
  publish(topic: string, payload: Uint8Array): void
}

/** Nobody keeps what passes on a pairing channel, and the new device may listen a moment later. */
const SENT_AGAIN_MS = [1500, 3500, 6000, 9000, 13_000]

const FIRST_CALLS = ['/v1/devices/publish', '/v1/users/login']

function signsInWith(login: Login | undefined) {
  if (!login) return { method: 'google' }
  if ('address' in login) return { method: 'wallet', owner: `0x${hex(login.address)}` }
  return { method: kindOf(login), owner: login.email }
}

/** What the new device learns beside its keys: how the account signs in, and what seals its data. */
function accountData(
  { did, ik, login }: PhoneAccount,
  { sigD2, recoveryKeyRequest }: ScannedOffer,
): string {
  const pdk = hex(deriveRemarkKey(ik))
  const signed = JSON.stringify(['quorl:pair-recovery:v1', did, sigD2, pdk])
  const signature = hex(signPayload(ik, Buffer.from(signed)))
  const recoveryKey = recoveryKeyRequest && { pdk, signature }
  return JSON.stringify({ v: 1, did, ...signsInWith(login), recoveryKey })
}

export type Phone = ReturnType<typeof createPhone>

/** A phone that holds accounts and signs new devices in by their QR code. */
export function createPhone({ state, now, publish }: PhoneOptions) {
  const waiting = new Map<string, () => void>()

  /** Sends the account's word for the device that shows this code. */
  function endorse(account: PhoneAccount, qrText: string): ScannedOffer {
    const offer = readOffer(qrText, now())
    const { did, ik } = account
    const { deviceId, deviceIkPub, signerPub, channelId } = offer
    const grant = {
      did,
      accountIkPub: hex(ik.publicKey),
      deviceCert: signDeviceCert(ik, { deviceId, ik: { publicKey: fromHex(deviceIkPub) } }, did),
      grant: signGrant(ik, signerPub, did),
      appData: accountData(account, offer),
    }
    const message = Buffer.from(JSON.stringify(sealPairGrant(grant, offer)))
    const send = () => publish(`/kestro/pair/${channelId}`, message)
    send()
    for (const delay of SENT_AGAIN_MS) setTimeout(send, delay).unref()
    return offer
  }

  return {
    /** With a login, the account can also be restored by it, as after the loss of the phone. */
    createAccount: (login?: Login, protection?: Protection): PhoneAccount =>
      createPhoneAccount(state, now(), login, protection),

    /** What the page of Google or Apple answers to a login that asked with this nonce. */
    idToken: (claims: Claims, nonce: string): string => idToken(state.issuer, claims, nonce, now()),

    endorse,

    /** Resolves once the device has come in, and fails when its code runs out before that. */
    async pair(account: PhoneAccount, qrText: string): Promise<void> {
      const { promise, resolve, reject } = Promise.withResolvers<void>()
      const { expiry } = endorse(account, qrText)
      waiting.set(account.did, resolve)
      const late = () => reject(new Refusal(408, 'ERR_PAIR_EXPIRED', 'the device did not come in'))
      const timer = setTimeout(late, expiry - now()).unref()
      try {
        await promise
      } finally {
        clearTimeout(timer)
        waiting.delete(account.did)
      }
    },

    /** To be told of every request that a service has fulfilled. */
    sawRequest(path: string, body: Json): void {
      if (FIRST_CALLS.includes(path)) waiting.get(didAt(body, 'did'))?.()
    },
  }
}
