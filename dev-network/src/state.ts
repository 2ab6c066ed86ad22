import { x25519 } from '@noble/curves/ed25519.js'
import { type DeviceKeys, type Grant, generateSignerKey, type KeyPair } from '@quorl/crypto-app-sdk'
import type { Json } from './lib/json.ts'
import { newWalletKey } from './lib/wallet.ts'
import type { Login } from './store/gates.ts'
import type { Group } from './store/groups.ts'
import type { Log } from './store/message-log.ts'

export interface Device {
  /** As published, without its one-time prekeys. */
  bundle: Json
  oneTimePrekeys: Json[]
  signerPub: string
  revoked: boolean
  lastActive: number
}

export interface Account {
  ik: Uint8Array
  revoked: boolean
  devices: Map<string, Device>
  settings?: Json
  /** By the conversation's address, each with its place in the account's order of changes. */
  prefs: Map<string, Json & { ownerSeq: string }>
  ownerSeq: number
  privacy?: Json
  profile?: Json
  presence?: Json
  /** By the peer's DID, as are those that follow. */
  edges: Map<string, Json>
  /** Everybody with whom the account exchanged messages. */
  strangers: Set<string>
  /** Since when. */
  blocks: Map<string, number>
  /** When its username was last changed, by its own clock. */
  nameVersion: number
  pushTokens: Map<string, Json>
  /** The groups that its devices find again, by kind and group id. */
  myGroups: Map<string, Json & { rev: string }>
}

export const createAccountState = (ik: Uint8Array): Account => ({
  ik,
  revoked: false,
  devices: new Map(),
  prefs: new Map(),
  ownerSeq: 0,
  edges: new Map(),
  strangers: new Set(),
  blocks: new Map(),
  myGroups: new Map(),
  nameVersion: 0,
  pushTokens: new Map(),
})

/** An account as the phone holds it: its own key, and the phone's keys as one of its devices. */
export interface PhoneAccount {
  readonly did: string
  /** How it can be restored; an account without one signs in by pairing alone. */
  readonly login?: Login
  readonly ik: KeyPair
  readonly signer: KeyPair
  readonly grant: Grant
  readonly device: DeviceKeys
}

/** What the person at the provider's page does; `late` agrees, but the token has run out by then. */
export const BROWSER_ANSWERS = ['agree', 'late', 'deny', 'silent'] as const
export type BrowserAnswer = (typeof BROWSER_ANSWERS)[number]

/** What all nodes of the network know together. Accounts are named by DID, the rest by hex. */
export interface State {
  accounts: Map<string, Account>
  /** By the address of a conversation or group. */
  logs: Map<string, Log>
  /** By group id, as are the privacy groups, whose members nobody knows. */
  groups: Map<string, Group>
  privacyGroups: Map<string, Group>
  /** By the index of a login, as are the shares, behind the number of their node. */
  backups: Map<string, { blobs?: Json; hint?: Json }>
  shares: Map<string, Uint8Array>
  /** Those of wallets, by the key that they were made for, behind the number of the node. */
  spentSignatures: Set<string>
  /** By a group's address and the tag of a device in it. */
  pushBinds: Map<string, Json>
  /** To which devices seal what wakes them. */
  pushKey: KeyPair
  /** By the name in small letters. */
  names: Map<string, { did: string; name: string }>
  /** Signs the logins of this network. */
  issuer: KeyPair
  /** What the phone holds of the accounts that it made. */
  phones: Map<string, PhoneAccount>
  /** The account that the phone's commands are about, where one was chosen. */
  chosen?: string
  /** What the person at a provider's page does. */
  browser: BrowserAnswer
  /** Of the wallet that reads codes from the screen. */
  walletKey: Uint8Array
  /** Encoded; they keep the relays' names over a restart. */
  relayKeys: Uint8Array[]
}

export const createState = (): State => ({
  accounts: new Map(),
  logs: new Map(),
  groups: new Map(),
  privacyGroups: new Map(),
  backups: new Map(),
  shares: new Map(),
  spentSignatures: new Set(),
  pushBinds: new Map(),
  pushKey: x25519.keygen(),
  names: new Map(),
  issuer: generateSignerKey(),
  phones: new Map(),
  browser: 'agree',
  walletKey: newWalletKey(),
  relayKeys: [],
})
