/*
 * Turns a notice from another device of the account into fresh reads of what it names. The body is
 * decoded into scopes, the matching refreshes run side by side and are awaited, and the group sync
 * is started last without being awaited. The message itself gives only its timestamp, from which
 * the group sync starts.
 */
import { AccountSyncNotice, AccountSyncScope } from '@quorl/protocol-ts'
import type { ServerClock } from '../../../../gateways/index.ts'
import { messageOf } from '../../../../lib/index.ts'
import type { ReceivedMessage } from './parsed-message.ts'

/** Reads the groups that the account has joined since then. */
export type MyGroupsSyncHandler = (ownerDid: string, sinceMs: number) => Promise<void>

export interface AccountSyncPorts extends Pick<ServerClock, 'serverTimeNow'> {
  refreshBlocksFromStore(ownerDid: string): Promise<void>
  /** The blocks too. */
  refreshAfterContactChange(ownerDid: string): Promise<void>
  refreshAccountConvPrefs(ownerDid: string): Promise<void>
  refreshAfterPrivacyChange(): Promise<void>
  myGroupsSyncHandler(): MyGroupsSyncHandler | undefined
}

const {
  ACCOUNT_SYNC_SCOPE_BLOCKS: BLOCKS,
  ACCOUNT_SYNC_SCOPE_PRIVACY_PREFS: PRIVACY_PREFS,
  ACCOUNT_SYNC_SCOPE_MY_GROUPS: MY_GROUPS,
  ACCOUNT_SYNC_SCOPE_CONTACTS: CONTACTS,
  ACCOUNT_SYNC_SCOPE_CONV_PREFS: CONV_PREFS,
} = AccountSyncScope

/** Beyond it, the sender's clock says nothing about ours. */
const MAX_SKEW_MS = 60_000

export const decodeAccountSyncScopes = (body: Uint8Array): readonly number[] =>
  AccountSyncNotice.decode(body).scopes

/** Reads again what another device of the account says that it changed. */
export async function applyAccountSync(
  ports: AccountSyncPorts,
  ownerDid: string,
  { timestamp }: ReceivedMessage,
  body: Uint8Array,
): Promise<void> {
  let scopes: readonly number[]
  try {
    scopes = decodeAccountSyncScopes(body)
  } catch (error) {
    // An unreadable body ends here with a warning, so the caller sees no error and nothing is
    // refreshed.
    console.warn('[relay-service] 账号同步通知载荷无效:', messageOf(error))
    return
  }
  const refreshes = []
  // The contact refresh covers the blocks too, so a notice with both scopes reads them once.
  if (scopes.includes(CONTACTS)) refreshes.push(ports.refreshAfterContactChange(ownerDid))
  else if (scopes.includes(BLOCKS)) refreshes.push(ports.refreshBlocksFromStore(ownerDid))
  if (scopes.includes(CONV_PREFS)) refreshes.push(ports.refreshAccountConvPrefs(ownerDid))
  if (scopes.includes(PRIVACY_PREFS)) refreshes.push(ports.refreshAfterPrivacyChange())
  // If one refresh fails, this rejects to the caller and the group sync below is not started.
  await Promise.all(refreshes)

  if (!scopes.includes(MY_GROUPS)) return
  const now = ports.serverTimeNow()
  // A timestamp 20 seconds off is used as it is; one that is 60 seconds off or more, either way,
  // gives way to our own time.
  const since = Math.abs(now - timestamp) < MAX_SKEW_MS ? timestamp : now
  // Without a handler the whole chain is skipped, the catch included. Since nobody awaits the
  // promise, a failure has to be caught here.
  ports
    .myGroupsSyncHandler()?.(ownerDid, since)
    .catch((error) => {
      console.warn('[relay-service] 群索引同步失败(下次冷启动对账):', messageOf(error))
    })
}
