import { didKey, personName, shortDid } from '../../../lib/index.ts'

/** A peer whom the user has added or blocked. */
export interface Contact {
  readonly did: string
  readonly state: 'single' | 'blocked'
  /** What a blocked peer was before. */
  readonly prevState?: 'single' | 'stranger'
  /** The user's own name for them. */
  readonly remark?: string
  /** The store's time of the remark: of two devices' remarks the later one counts. */
  readonly remarkAt?: number
  readonly nickname?: string
  readonly username?: string
  readonly avatarRef?: string
  readonly addedAt: number
}

/** How a peer presents themselves. */
export interface PeerCard {
  readonly nickname?: string
  readonly username?: string
  readonly avatarRef?: string
}

/** A contact as the store knows it. */
export interface RemoteContact extends PeerCard {
  readonly did: string
  readonly state: Contact['state']
  readonly remark?: string
  readonly remarkAt?: number
}

export const displayContactName = (contact: Contact): string =>
  personName(contact, shortDid(contact.did))

export const sorted = (contacts: readonly Contact[]): Contact[] =>
  contacts.toSorted((a, b) => a.addedAt - b.addedAt)

/** By the DID's hex, in lower case. */
export const contactIndex = (contacts: readonly Contact[]): Map<string, Contact> =>
  new Map(contacts.map((contact) => [didKey(contact.did), contact]))

/** What the card does not tell stays as it was. */
export const withCard = (
  contact: Contact,
  { nickname, username, avatarRef }: PeerCard,
): Contact => ({
  ...contact,
  nickname: nickname ?? contact.nickname,
  username: username ?? contact.username,
  avatarRef: avatarRef ?? contact.avatarRef,
})

/** Of two records of one peer: `did` and `addedAt` never change. */
export const isSameContact = (a: Contact, b: Contact): boolean =>
  a.state === b.state &&
  a.prevState === b.prevState &&
  a.remark === b.remark &&
  (a.remarkAt ?? 0) === (b.remarkAt ?? 0) &&
  a.nickname === b.nickname &&
  a.username === b.username &&
  a.avatarRef === b.avatarRef
