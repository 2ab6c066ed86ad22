import type { Json } from '../lib/json.ts'
import type { Account, State } from '../state.ts'
import type { Role } from '../topology.ts'

export interface Call {
  readonly body: Json
  readonly state: State
  readonly now: number
  /** The node that was asked. */
  readonly role: Role
}

/** A call that a device of the account has signed. */
export interface SignedCall extends Call {
  readonly did: string
  readonly account: Account
  readonly signerPub: string
}

/** One operation of the services: where it is, what proves the right to it, what it does. */
export interface Row {
  readonly path: string
  readonly method?: 'GET'
  /**
   * Marks an operation of the stores, and names the field whose account, group or conversation
   * decides which of them answers.
   */
  readonly home?: string
  /** The same signed bytes once more get the same answer, and nothing is applied again. */
  readonly once?: boolean
  /** Of the services beside the store, whose failures stand one level deeper. */
  readonly errorRecord?: boolean
  answer(call: Call): Json
}
