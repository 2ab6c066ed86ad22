import { didAt, hexAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { Refusal } from '../lib/refusal.ts'
import type { PhoneAccount, State } from '../state.ts'
import type { Claims, Login } from '../store/gates.ts'
import { createPhoneAccount } from './accounts.ts'
import { sealEndorsement } from './endorsement.ts'
import { idToken, type Protection } from './logins.ts'
import { createNotices } from './notices.ts'
import { type Offer, readOffer } from './offer.ts'
import { createPresentations } from './presentation.ts'
import { createRecords } from './records.ts'

interface PhoneOptions {
  readonly state: State
  readonly now: () => number
  storePicture(bytes: Uint8Array): string
  publish(topic: string, payload: Uint8Array): void
}

/** Nobody keeps what passes on a pairing channel, and the new device may listen a moment later. */
const SENT_AGAIN_MS = [1500, 3500, 6000, 9000, 13_000]

/** A device publishes itself when it has come in; one that the store knows already may log in. */
const FIRST_CALLS = ['/v1/devices/publish', '/v1/users/login']

export type Phone = ReturnType<typeof createPhone>

/** A phone that holds accounts and signs new devices in by their QR code. */
export function createPhone({ state, now, storePicture, publish }: PhoneOptions) {
  /**
   * For devices that are to come in. One that was in the account before does so with its earlier keys,
   * not those of its code, so any counts but the phone itself.
   */
  const waiting = new Set<{ account: PhoneAccount; resolve(): void }>()
  const repeats: NodeJS.Timeout[] = []
  const watchers = new Set<(did: string) => void>()

  /** Sends the account's word for the device that shows this code. */
  function endorse(account: PhoneAccount, qrText: string): Offer {
    const offer = readOffer(qrText, now())
    const message = sealEndorsement(account, offer)
    const send = () => publish(`/kestro/pair/${offer.channelId}`, message)
    send()
    for (const delay of SENT_AGAIN_MS) repeats.push(setTimeout(send, delay).unref())
    return offer
  }

  return {
    present: createPresentations({ state, now, storePicture }),
    ...createRecords({ state, now, notify: createNotices(state, now, publish) }),

    /** With a login, the account can also be restored by it, as after the loss of the phone. */
    createAccount: (login?: Login, protection?: Protection): PhoneAccount =>
      createPhoneAccount(state, now(), login, protection),

    /** Takes a device from the account: the one of this label, else the one that came in last. */
    unlink({ did, device: own }: PhoneAccount, label = ''): void {
      const devices = [...(state.accounts.get(did)?.devices ?? [])]
      const device = devices.findLast(
        ([id, { bundle, revoked }]) =>
          id !== own.deviceId && !revoked && (label === '' || bundle.deviceLabel === label),
      )
      if (!device) throw new Refusal(404, 'ERR_NOT_FOUND', 'the account has no such device')
      device[1].revoked = true
    },

    /** The account ends for good. */
    revoke({ did }: PhoneAccount): void {
      const account = state.accounts.get(did)
      if (account) account.revoked = true
    },

    /** People who were in a normal group from its beginning. Whoever writes for them has their keys. */
    crowd(groupId: string, size: number): PhoneAccount[] {
      const group = state.groups.get(groupId)
      if (!group) throw new Error(`there is no group ${groupId}`)
      const people = Array.from({ length: size }, () => createPhoneAccount(state, now()))
      for (const { did } of people) {
        const more = { role: 'MEMBER_ROLE_MEMBER', source: 'create' }
        group.members.set(did, { status: 'MEMBER_STATUS_ACTIVE', joinedEpoch: 0, more })
      }
      group.revision++
      return people
    },

    /** What the page of Google or Apple answers to a login that asked with this nonce; lasts an hour. */
    idToken: (claims: Claims, nonce: string, ageMs = 0): string =>
      idToken(state.issuer, claims, nonce, now() - ageMs),

    endorse,

    /** Resolves once the device has come in, and fails when its code runs out before that. */
    async pair(account: PhoneAccount, qrText: string): Promise<void> {
      const { promise, resolve, reject } = Promise.withResolvers<void>()
      const { expiry } = endorse(account, qrText)
      const waiter = { account, resolve }
      waiting.add(waiter)
      const late = () => reject(new Refusal(408, 'ERR_PAIR_EXPIRED', 'the device did not come in'))
      const timer = setTimeout(late, expiry - now()).unref()
      try {
        await promise
      } finally {
        clearTimeout(timer)
        waiting.delete(waiter)
      }
    },

    /** Tells the account of each device that comes in, for the first time or after a restart. */
    onSignIn: (watcher: (did: string) => void): void => void watchers.add(watcher),

    /** To be told of every request that a service has fulfilled. */
    sawRequest(path: string, body: Json): void {
      if (!FIRST_CALLS.includes(path)) return
      const did = didAt(body, 'did')
      for (const { account, resolve } of waiting) {
        if (did !== account.did) continue
        if (hexAt(body, 'grant.signerPub') !== account.grant.signerPub) resolve()
      }
      for (const watcher of watchers) watcher(did)
    },

    close(): void {
      for (const repeat of repeats.splice(0)) clearTimeout(repeat)
    },
  }
}
