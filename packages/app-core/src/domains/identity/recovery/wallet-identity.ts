/*
 * Keeps the chain on which a wallet's account was created in a local key-value store and in the
 * encrypted account settings, and brings the two together. A sync tells and stores the local chain
 * first, then reads or fills the settings entry, and then tells and stores what that holds. Local
 * writes and removals of one account run in the order they were asked for. A counter per account,
 * raised by a removal, makes a sync that began earlier stop applying its results.
 */
import {
  asRecord,
  didKey,
  isWalletCreationChain,
  messageOf,
  type WalletCreationChain,
} from '../../../lib/index.ts'
import type { Kv } from '../../../storage/index.ts'
import type { AccountSettings } from '../settings/index.ts'

export interface WalletIdentityPorts extends Pick<AccountSettings, 'updateAccountSettings'> {
  readonly kvGet: Kv['get']
  readonly kvSet: Kv['set']
  readonly kvRemove: Kv['remove']
}

/**
 * The same key names the store entry, the queue of changes and the removal counter, so all three
 * belong to one account.
 */
const localKey = (did: string) => `wallet.identity.v1.${didKey(did)}`

const warning = (what: string, did: string) => (error: unknown) =>
  console.warn(`[wallet-identity] ${what}`, { did, message: messageOf(error) })

/**
 * An entry of another version or with an unknown chain throws instead of counting as absent;
 * otherwise `share` would overwrite it with the local chain.
 */
function chainIn(entry: unknown): WalletCreationChain {
  const { version, creationChain } = asRecord(entry)
  if (version === 1 && isWalletCreationChain(creationChain)) return creationChain
  throw new Error('Unsupported wallet identity settings')
}

export type WalletIdentity = ReturnType<typeof createWalletIdentity>

/**
 * On which chain a wallet's account was created: here, and in the settings that all devices of the
 * account share. Where the two differ, the settings win.
 */
export function createWalletIdentity(ports: WalletIdentityPorts) {
  const pending = new Map<string, Promise<void>>()
  /** Raised when an account is cleared, so that nothing of a running sync comes back. */
  const generations = new Map<string, number>()

  /** Behind the account's earlier changes, whatever became of them. */
  function changeLocal(key: string, change: () => Promise<void>): Promise<void> {
    const before = pending.get(key) ?? Promise.resolve()
    // A failed earlier change is swallowed here so that it does not block this one; whoever asked
    // for it still gets the failure from its own promise.
    const done = before.catch(() => {}).then(change)
    const forget = () => {
      // With changes A and B queued, A finds B under the key when it settles and must leave it
      // there, or a third change would not wait for B.
      if (pending.get(key) === done) pending.delete(key)
    }
    pending.set(key, done)
    // Passing `forget` for both outcomes keeps this side branch from rejecting unhandled; the
    // caller deals with a failure of `done`.
    done.then(forget, forget)
    return done
  }

  async function rememberWalletCreationChain(
    did: string,
    creationChain: WalletCreationChain,
  ): Promise<void> {
    if (!isWalletCreationChain(creationChain)) throw new Error('Invalid wallet creation chain')
    const key = localKey(did)
    await changeLocal(key, () => ports.kvSet(key, { creationChain }))
  }

  async function loadWalletCreationChain(did: string): Promise<WalletCreationChain | undefined> {
    const key = localKey(did)
    // Waits for the newest queued change so that the read sees it. If that change failed, the load
    // fails with it.
    await pending.get(key)
    const { creationChain } = asRecord(await ports.kvGet(key))
    return isWalletCreationChain(creationChain) ? creationChain : undefined
  }

  /** The chain that the settings hold afterwards, if any. */
  async function share(
    did: string,
    local: WalletCreationChain | undefined,
    isActive: () => boolean,
  ): Promise<WalletCreationChain | undefined> {
    // Set anew each time the updater asks. With a local BSC, a first attempt may find no entry and
    // pick BSC; if another device stores ETH before the write, the second attempt finds ETH and
    // that is what is returned.
    let shared: WalletCreationChain | undefined
    await ports.updateAccountSettings(
      did,
      ({ blob, canEncrypt }) => {
        if (!blob) throw new Error('Wallet identity settings cannot be decrypted')
        const isThere = blob.walletIdentity !== undefined
        shared = isThere ? chainIn(blob.walletIdentity) : local
        // Comes before the key check, so a device that has nothing to write does not fail for want
        // of a key.
        if (isThere || !shared) return
        if (!canEncrypt) throw new Error('Wallet identity encryption key not ready')
        // The patch replaces the whole blob, so the other entries have to be copied along.
        return { blob: { ...blob, walletIdentity: { version: 1, creationChain: shared } } }
      },
      isActive,
    )
    return shared
  }

  /** Tells the chain that is known here, then the shared one. Fails when that cannot be had. */
  async function syncWalletCreationChain(
    did: string,
    known: WalletCreationChain | undefined,
    apply: (chain: WalletCreationChain) => void,
    isWanted: () => boolean,
  ): Promise<void> {
    const key = localKey(did)
    // Undefined until the account is first cleared, after which the counter is 1 and the
    // comparison fails for syncs begun before.
    const generation = generations.get(key)
    const isActive = () => isWanted() && generations.get(key) === generation
    const take = async (chain: WalletCreationChain | undefined) => {
      if (!chain || !isActive()) return
      // The write is queued in the same step as the check above, so a removal that comes later
      // lines up behind it and deletes it. The second check then keeps the chain from being
      // applied.
      await rememberWalletCreationChain(did, chain)
      if (isActive()) apply(chain)
    }

    let local = isWalletCreationChain(known) ? known : undefined
    try {
      // A stored chain wins over the one passed in, which remains the fallback when the store is
      // empty or cannot be read.
      local = (await loadWalletCreationChain(did)) ?? local
      await take(local)
    } catch (error) {
      warning('local chain unavailable', did)(error)
    }
    // Outside the `try` on purpose of the contract: a failing local store is merely logged, while
    // a failure of the settings reaches the caller.
    if (isActive()) await take(await share(did, local, isActive))
  }

  return {
    rememberWalletCreationChain,
    loadWalletCreationChain,
    syncWalletCreationChain,

    async clearWalletIdentity(did: string): Promise<void> {
      const key = localKey(did)
      // Raised before the removal is queued, so a running sync cannot queue another write behind
      // it.
      generations.set(key, (generations.get(key) ?? 0) + 1)
      // `changeLocal` ignores how the earlier change ended, so its failure is logged here.
      pending.get(key)?.catch(warning('pending cache write failed', did))
      await changeLocal(key, () => ports.kvRemove(key))
    },

    /** For the device on which the account was created. */
    async recordWalletCreationChain(did: string, chain: WalletCreationChain): Promise<void> {
      await rememberWalletCreationChain(did, chain)
      // Not awaited: the caller waits for the local write alone, and a failed upload leaves that
      // chain in place for a later sync to load. A removal still stops this sync through the
      // counter.
      syncWalletCreationChain(
        did,
        chain,
        () => {},
        () => true,
      ).catch(warning('initial upload failed; retained for retry', did))
    },
  }
}
