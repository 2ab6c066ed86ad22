/*
 * Counts who needs each file's copy. Entries come in through `select`, `lease` adds a reference
 * for a send, and each release goes through `letGo`, which gives the copy back to the store at
 * zero. Selections are bound to a document of a window, leases only to the account, so a send can
 * outlast the selection it came from.
 */
import { randomUUID } from 'node:crypto'
import { FilePlatformError, type FileStore, fileError } from '@quorl/platform-desktop/files'
import type { ChatFileSelection } from '../../../../bridge/chat/index.ts'
import type { FilePick } from '../../../../bridge/media/index.ts'
import type { SendLease } from './chat-files.ts'
import type { ChatFileEntry } from './entry.ts'
import type { ChatFileScope, FileGrants } from './grants.ts'
import type { MediaResources } from './resources.ts'

interface HeldFiles {
  readonly scope: ChatFileScope
  readonly entries: readonly ChatFileEntry[]
}

interface Selection extends HeldFiles {
  readonly value: ChatFileSelection
  isClaimed: boolean
}

export type Selected = Extract<FilePick, { kind: 'selection' }>

export interface HeldFilesPorts {
  readonly store: Pick<FileStore, 'release' | 'validateOriginal'>
  readonly grants: FileGrants
  readonly resources: Pick<MediaResources, 'removeOf'>
  /** What has to end before the store is closed. */
  track<T>(work: Promise<T>): Promise<T>
}

/** Selections and what is being sent of them, of all windows. */
const MOST_HELD = 64

/**
 * Returns `never`, so it can stand after `??` and leave the type of the found value intact.
 */
const refuse = (): never => {
  throw new FilePlatformError('ERR_FILE_GRANT')
}

export type Held = ReturnType<typeof createHeldFiles>

/** Keeps a file's copy as long as a selection holds it, or somebody who sends it. */
export function createHeldFiles({ store, grants, resources, track }: HeldFilesPorts) {
  const selections = new Map<string, Selection>()
  const leases = new Map<string, HeldFiles>()

  async function letGo(entry: ChatFileEntry): Promise<void> {
    // Lowered before any wait. With a selection and one lease the count is 2: the first to let go
    // leaves 1 and the copy stays, the second brings it to 0.
    entry.references--
    if (entry.references > 0) return
    try {
      await store.release(entry.snapshot)
    } catch (error) {
      // Only logged, so that one failed release doesn't make the caller fail.
      console.warn('[desktop-files] release_failed', { code: fileError(error) })
    }
  }

  const letAllGo = async (entries: readonly ChatFileEntry[]): Promise<void> =>
    void (await track(Promise.all(entries.map(letGo))))

  function revoke(entries: readonly ChatFileEntry[]): Promise<void> {
    // The URLs go even if a lease still keeps the copy: sending doesn't need them.
    for (const { snapshot } of entries) resources.removeOf(snapshot)
    return letAllGo(entries)
  }

  function assertRoom(): void {
    // Both kinds share the 64 places, so a selection that is being sent takes two.
    if (selections.size + leases.size >= MOST_HELD) throw new FilePlatformError('ERR_BUSY')
  }

  function selectionOf(scope: ChatFileScope, selectionId: string): Selection {
    const selection = selections.get(selectionId) ?? refuse()
    grants.assertSame(selection.scope, scope)
    return selection
  }

  async function revokeSelection(selectionId: string, { entries }: HeldFiles): Promise<void> {
    // Removed before the wait, so that a second release finds nothing and can't lower the counts
    // again.
    selections.delete(selectionId)
    await revoke(entries)
  }

  function leased(leaseId: string, token: string): ChatFileEntry {
    const lease = leases.get(leaseId) ?? refuse()
    // Leaves out window and epoch on purpose of the lease: it stays readable after a reset, but
    // not for another account.
    grants.assertAccount(lease.scope.session)
    return lease.entries.find(({ asset }) => asset.token === token) ?? refuse()
  }

  return {
    assertRoom,
    revoke,
    leased,

    select(
      scope: ChatFileScope,
      entries: readonly ChatFileEntry[],
      facts: Pick<ChatFileSelection, 'rejected' | 'source'>,
    ): Selected {
      const items = entries.map(({ asset }) => asset)
      const value = { selectionId: randomUUID(), ...facts, items }
      // The counts aren't raised here, so entries must arrive with the selection's own reference
      // already counted.
      selections.set(value.selectionId, { scope, entries, value, isClaimed: false })
      return { kind: 'selection', selection: value }
    },

    entryOf(scope: ChatFileScope, assetId: string): ChatFileEntry {
      // Leases aren't searched: once its selection is released, a file can be sent but no longer
      // viewed or saved.
      const entries = [...selections.values()].flatMap((selection) => selection.entries)
      const entry = entries.find(({ asset }) => asset.id === assetId) ?? refuse()
      grants.assertSame(entry.scope, scope)
      return entry
    },

    async release(scope: ChatFileScope, selectionId: string): Promise<void> {
      // Releasing twice is no error.
      if (!selections.has(selectionId)) return
      await revokeSelection(selectionId, selectionOf(scope, selectionId))
    },

    claim(scope: ChatFileScope, selectionId: string): ChatFileSelection {
      const selection = selectionOf(scope, selectionId)
      if (selection.isClaimed) refuse()
      selection.isClaimed = true
      return selection.value
    },

    async lease(
      scope: ChatFileScope,
      selectionId: string,
      remaining: ReadonlySet<string> | undefined,
    ): Promise<SendLease> {
      const selection = selectionOf(scope, selectionId)
      const entries = selection.entries.filter(({ asset }) => remaining?.has(asset.id) ?? true)
      // Every id in `remaining` must be in the selection. If it names two and only one is found, 1
      // differs from 2 and the call is refused.
      if (entries.length === 0 || entries.length !== (remaining?.size ?? entries.length)) refuse()

      const unchanged: ChatFileEntry[] = []
      let failure: unknown
      for (const entry of entries) {
        try {
          await store.validateOriginal(entry.snapshot)
          unchanged.push(entry)
        } catch (error) {
          // Keeps the first failure, which is thrown if no entry passes.
          failure ??= error
        }
      }
      if (unchanged.length === 0) throw failure
      selectionOf(scope, selectionId) // it may have been released meanwhile
      // From here to `leases.set` nothing waits, so the room stays free. The counts rise only
      // after the last check that can throw, or they would never come down again.
      assertRoom()
      for (const entry of unchanged) entry.references++
      const leaseId = randomUUID()
      leases.set(leaseId, { scope, entries: unchanged })
      return { leaseId, items: unchanged.map(({ asset: { displayUrl, ...item } }) => item) }
    },

    async releaseLease(leaseId: string): Promise<void> {
      const lease = leases.get(leaseId)
      // Deleted first, so a repeated release does nothing.
      leases.delete(leaseId)
      if (lease) await letAllGo(lease.entries)
    },

    /** What is being sent goes on without the window. */
    revokeWindow(windowId: number): void {
      for (const [id, selection] of selections) {
        // Runs up to its first wait at once: the selection and its URLs are gone when this
        // returns, and only the deletion of copies goes on.
        if (selection.scope.windowId === windowId) void revokeSelection(id, selection)
      }
    },

    revokeAll(): void {
      for (const [id, selection] of selections) void revokeSelection(id, selection)
      // A file that is both selected and being sent is let go once for each, which brings its
      // count to zero.
      for (const { entries } of leases.values()) void letAllGo(entries)
      leases.clear()
    },
  }
}
