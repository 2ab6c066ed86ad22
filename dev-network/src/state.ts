import type { Log } from './store/message-log.ts'

/** Records stand here as clients sent them: in the JSON mapping, bytes in base64. */
export type Json = Record<string, unknown>

export interface Account {
  ik: Uint8Array
  revoked: boolean
  privacy?: Json
  /** By the peer's DID. */
  edges: Map<string, Json>
  /** Everybody with whom the account exchanged messages. */
  strangers: Set<string>
}

/** What all nodes of the network know together. Accounts are named by DID, the rest by hex. */
export interface State {
  accounts: Map<string, Account>
  /** By the address of a conversation or group. */
  logs: Map<string, Log>
}

export const createState = (): State => ({ accounts: new Map(), logs: new Map() })
