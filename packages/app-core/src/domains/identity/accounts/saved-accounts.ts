import {
  asList,
  asRecord,
  createListeners,
  createSerialQueue,
  didHex,
  messageOf,
} from '../../../lib/index.ts'
import type { IdentityContext } from './identity-context.ts'
import type { SavedIdentity } from './saved-identity.ts'

const ACCOUNTS_KEY = 'auth.accounts.v1'

export interface SavedAccountsPorts {
  kvGet(key: string): Promise<unknown>
  kvSet(key: string, value: unknown): Promise<void>
  readonly context: Pick<IdentityContext, 'setCurrentIdentity'>
}

type Accounts = readonly SavedIdentity[]
type Change = (accounts: Accounts) => Accounts

const isAccount = (did: string) => (account: SavedIdentity) => didHex(account.did) === didHex(did)

/** What the record does not say of an account that is there already, stays. */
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
  const listeners = createListeners<[]>((error) =>
    console.warn('[accounts] listener failed:', messageOf(error)),
  )
  let accounts: Accounts = []
  /** What has changed since a read was due that has not succeeded. Until then nothing is written. */
  let unread: Change[] | undefined = []

  async function readStored(): Promise<Accounts> {
    const stored = await kvGet(ACCOUNTS_KEY).catch((error) => {
      if (error instanceof SyntaxError) return null // damaged for good
      throw error
    })
    return asList(stored).filter((entry): entry is SavedIdentity => {
      const { did } = asRecord(entry)
      return typeof did === 'string' && did !== ''
    })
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
    write().catch((error) => console.warn('[accounts] 保存身份清单失败:', messageOf(error)))
  }

  return {
    listAccounts: () => accounts,
    subscribeAccounts: listeners.add,

    /** Reads the list, with the account that is signed in, if any. */
    async hydrateAccounts(current: SavedIdentity | null): Promise<Accounts> {
      accounts = []
      unread = []
      await inTurn(catchUp).catch((error) =>
        console.warn('[accounts] saved accounts unreadable:', messageOf(error)),
      )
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
  }
}
