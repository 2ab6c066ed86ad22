import { asList, createListeners, createSerialQueue } from '../../../lib/index.ts'
import type { IdentityContext } from './identity-context.ts'
import { warning } from './log.ts'
import { isSameAccount, isSavedIdentity, type SavedIdentity } from './saved-identity.ts'

const ACCOUNTS_KEY = 'auth.accounts.v1'

export interface SavedAccountsPorts {
  kvGet(key: string): Promise<unknown>
  kvSet(key: string, value: unknown): Promise<void>
  readonly context: Pick<IdentityContext, 'setCurrentIdentity'>
}

type Accounts = readonly SavedIdentity[]
type Change = (accounts: Accounts) => Accounts

const isAccount = (did: string) => (account: SavedIdentity) => isSameAccount(account.did, did)

/** An account that is listed already keeps the fields that `next` leaves out. */
function withAccount(next: SavedIdentity): Change {
  const isSame = isAccount(next.did)
  const said = Object.fromEntries(Object.entries(next).filter(([, value]) => value !== undefined))
  const merge = (account: SavedIdentity) => (isSame(account) ? { ...account, ...said } : account)
  return (accounts) => (accounts.some(isSame) ? accounts.map(merge) : [...accounts, next])
}

const without =
  (did: string): Change =>
  (accounts) =>
    accounts.filter((account) => !isAccount(did)(account))

export type SavedAccounts = ReturnType<typeof createAccounts>

/** Every account that signed in on this installation, in the order of the first time. */
export function createAccounts({ kvGet, kvSet, context }: SavedAccountsPorts) {
  const inTurn = createSerialQueue()
  const listeners = createListeners<[]>(warning('[accounts] listener failed:'))
  let accounts: Accounts = []
  /**
   * Set until the stored list has been read: the changes that are still to be made to it. Nothing is
   * written meanwhile, because that would drop the accounts that only the stored list knows.
   */
  let unread: Change[] | undefined = []

  async function readStored(): Promise<Accounts> {
    const stored = await kvGet(ACCOUNTS_KEY).catch((error) => {
      if (error instanceof SyntaxError) return null // damaged for good
      throw error
    })
    return asList(stored).filter(isSavedIdentity)
  }

  async function catchUp(): Promise<void> {
    if (!unread) return
    const stored = await readStored()
    accounts = unread.reduce((list, change) => change(list), stored)
    unread = undefined
    listeners.emit()
  }

  const write = () =>
    inTurn(async () => {
      await catchUp()
      await kvSet(ACCOUNTS_KEY, accounts)
    })

  function commit(change: Change): void {
    accounts = change(accounts)
    unread?.push(change)
    listeners.emit()
    write().catch(warning('[accounts] 保存身份清单失败:'))
  }

  return {
    listAccounts: () => accounts,
    subscribeAccounts: listeners.add,

    /** Reads the list, with the account that is signed in, if any. */
    async hydrateAccounts(current: SavedIdentity | null): Promise<Accounts> {
      accounts = []
      unread = []
      await inTurn(catchUp).catch(warning('[accounts] saved accounts unreadable:'))
      context.setCurrentIdentity(current?.did ?? null)
      if (current?.did && !accounts.some(isAccount(current.did))) commit(withAccount(current))
      return accounts
    },

    upsertAccount(account: SavedIdentity): 'added' | 'updated' {
      const isNew = account.did !== '' && !accounts.some(isAccount(account.did))
      if (account.did) commit(withAccount(account))
      return isNew ? 'added' : 'updated'
    },

    removeAccount(did: string): Accounts {
      if (did && (unread || accounts.some(isAccount(did)))) commit(without(did))
      return accounts
    },

    firstOtherThan: (did: string): SavedIdentity | null =>
      accounts.find((account) => !isAccount(did)(account)) ?? null,

    /** Fails when the list could not be stored. */
    flushAccounts: write,

    /** The list for certain: `listAccounts` shows only a part while the stored one is unreadable. */
    async readAccounts(): Promise<Accounts> {
      await inTurn(catchUp)
      return accounts
    },

    /** Takes a list that was made from `readAccounts`. Nothing changes unless it can be stored. */
    replaceAccounts: (next: Accounts): Promise<void> =>
      inTurn(async () => {
        await kvSet(ACCOUNTS_KEY, next)
        accounts = next
        listeners.emit()
      }),
  }
}
