/*
 * Defines a notice that carries a list of scopes, which travel as numbers in the binary form and
 * as names in JSON.
 */
import { packed } from './fields.ts'
import { enumeration, UNRECOGNIZED } from './kinds.ts'
import { type MessageOf, messageType } from './message.ts'

export const AccountSyncScope = {
  ACCOUNT_SYNC_SCOPE_UNSPECIFIED: 0,
  ACCOUNT_SYNC_SCOPE_BLOCKS: 1,
  ACCOUNT_SYNC_SCOPE_PRIVACY_PREFS: 2,
  ACCOUNT_SYNC_SCOPE_MY_GROUPS: 3,
  ACCOUNT_SYNC_SCOPE_CONTACTS: 4,
  ACCOUNT_SYNC_SCOPE_CONV_PREFS: 5,
  UNRECOGNIZED,
} as const

/**
 * One kind serves both the exported JSON helpers and the field below, so they cannot disagree.
 */
const scope = enumeration(AccountSyncScope)
export const { fromJSON: accountSyncScopeFromJSON, toJSON: accountSyncScopeToJSON } = scope

/** Tells the account's other devices what to read again from the store. */
export type AccountSyncNotice = MessageOf<typeof AccountSyncNotice>
/**
 * Even a notice without scopes writes its block, as `0a00`.
 */
export const AccountSyncNotice = messageType({ scopes: packed(1, scope) })
