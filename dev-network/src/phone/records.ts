import { randomBytes } from 'node:crypto'
import { xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import { sessionAddress } from '../lib/addresses.ts'
import { base64, didBytes, hex } from '../lib/bytes.ts'
import { numberAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import type { Account, PhoneAccount, State } from '../state.ts'
import { dataKeyOf } from './endorsement.ts'
import type { createNotices } from './notices.ts'

interface RecordPorts {
  readonly state: State
  readonly now: () => number
  readonly notify: ReturnType<typeof createNotices>
}

/** For the contact alone: sealed for one, it opens for no other. */
function sealRemark(account: PhoneAccount, remark: string, peerDid: string): string {
  const nonce = randomBytes(24)
  const bound = Buffer.from(hex(didBytes(peerDid)))
  const sealed = xchacha20poly1305(dataKeyOf(account), nonce, bound).encrypt(Buffer.from(remark))
  return base64(Buffer.concat([nonce, sealed]))
}

/** What the user does on the phone: each change is written for the account, and announced. */
export function createRecords({ state, now, notify }: RecordPorts) {
  function recordsOf({ did }: PhoneAccount): Account {
    const account = state.accounts.get(did)
    if (account) return account
    throw new Error(`${did} is gone`)
  }

  function changePref(phone: PhoneAccount, peerDid: string, change: Json): void {
    const account = recordsOf(phone)
    const address = sessionAddress(didBytes(phone.did), didBytes(peerDid))
    const stored = account.prefs.get(hex(address)) ?? {}
    account.prefs.set(hex(address), {
      ...stored,
      sessionAddr: base64(address),
      ...change,
      version: String(numberAt(stored, 'version') + 1),
      updatedAt: String(now()),
      ownerSeq: String(++account.ownerSeq),
    })
  }

  return {
    /** Also for somebody who is a contact: then it is the remark that changes. */
    addContact(phone: PhoneAccount, peerDid: string, remark = ''): void {
      recordsOf(phone).edges.set(peerDid, {
        ownerDid: base64(didBytes(phone.did)),
        peerDid: base64(didBytes(peerDid)),
        state: 'RELATION_STATE_SINGLE',
        ...(remark && { remarkEnc: sealRemark(phone, remark, peerDid) }),
        updatedAt: String(now()),
      })
      notify(phone, 'contacts')
    },

    removeContact(phone: PhoneAccount, peerDid: string): void {
      recordsOf(phone).edges.delete(peerDid)
      notify(phone, 'contacts')
    },

    block(phone: PhoneAccount, peerDid: string): void {
      recordsOf(phone).blocks.set(peerDid, now())
      notify(phone, 'blocks')
    },

    unblock(phone: PhoneAccount, peerDid: string): void {
      recordsOf(phone).blocks.delete(peerDid)
      notify(phone, 'blocks')
    },

    /** Who may write to the account, and whether others hear that it has read something. */
    setPrivacy(phone: PhoneAccount, change: Json, isAnnounced = true): void {
      const account = recordsOf(phone)
      const version = String(numberAt(account.privacy ?? {}, 'version') + 1)
      account.privacy = { ...account.privacy, ...change, version }
      if (isAnnounced) notify(phone, 'privacy')
    },

    mute(phone: PhoneAccount, peerDid: string, muted = true): void {
      changePref(phone, peerDid, { muted, muteUntil: '0' })
      notify(phone, 'preferences')
    },

    /** Nothing is said of this: other devices learn of it with their next look. */
    pin: (phone: PhoneAccount, peerDid: string, pinned = true): void =>
      changePref(phone, peerDid, { pinned, pinnedAt: String(pinned ? now() : 0) }),

    /** All that has come until then, and nothing is said of it either. */
    read: (phone: PhoneAccount, peerDid: string, until = now()): void =>
      changePref(phone, peerDid, { readWm: String(until) }),
  }
}
