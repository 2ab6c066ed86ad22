import { didKey, messageOf, singleFlight, sleep } from '../../../lib/index.ts'
import type { ContactService } from './service.ts'

const RETRY_MS = 3000

export interface BlockListPorts extends Pick<ContactService, 'pushBlock' | 'pullBlocks'> {
  ownerDid(): string | null
  /** Completes when the contacts' load in progress has ended. */
  contactsReady(): Promise<void>
  contactsLoadedFor(did: string): boolean
  /** Makes the store's list the account's. */
  reconcile(blockedDids: readonly string[]): void
}

/** Keeps the account's blocks and the store's in step. */
export function createBlockList(ports: BlockListPorts) {
  const { contactsReady, contactsLoadedFor, pushBlock, pullBlocks } = ports
  /** What the user has changed and the store has not confirmed. */
  const owed = new Map<string, { readonly did: string; readonly blocked: boolean }>()
  let changes = 0
  /** Whose messages wait for a fresh list. */
  let awaited: string | undefined

  const settle = singleFlight(async (hex: string) => {
    for (let change = owed.get(hex); change; change = owed.get(hex)) {
      await pushBlock(change.did, change.blocked, ports.ownerDid() ?? undefined)
      if (owed.get(hex) === change) owed.delete(hex)
    }
  })

  /** A list that is older than the user's last change would undo it. */
  async function pullCurrent(): Promise<string[]> {
    for (;;) {
      const before = changes
      await Promise.allSettled([...owed.keys()].map(settle))
      const blocked = new Map((await pullBlocks()).map((did) => [didKey(did), did]))
      if (changes !== before) continue
      for (const [hex, change] of owed) {
        if (change.blocked) blocked.set(hex, change.did)
        else blocked.delete(hex)
      }
      return [...blocked.values()]
    }
  }

  const refreshBlocksFromStore = singleFlight(async (did: string) => {
    await contactsReady()
    if (!contactsLoadedFor(did)) throw new Error('当前身份的本地联系人尚未加载')
    const blocked = await pullCurrent()
    if (!contactsLoadedFor(did)) throw new Error('拉取屏蔽名单期间身份已切换')
    ports.reconcile(blocked)
    return blocked
  })

  return {
    refreshBlocksFromStore,
    pullBlocks: pullCurrent,

    isBlockListReadyForAccount: (did: string): boolean =>
      awaited === undefined || didKey(awaited) !== didKey(did),

    /** What the user decided holds here at once, whatever becomes of it at the store. */
    push(did: string, blocked: boolean): void {
      if (ports.ownerDid() === null) return
      const hex = didKey(did)
      changes++
      owed.set(hex, { did, blocked })
      settle(hex).catch((error) => console.warn('[contacts] 关系边回写失败:', messageOf(error)))
    },

    forget(): void {
      changes++
      owed.clear()
    },

    /** Until then no message of the account may pass. Only another account ends the waiting. */
    async waitForFreshBlocks(did: string, onFresh?: () => void): Promise<string[]> {
      awaited = did
      for (;;) {
        if (!contactsLoadedFor(did)) await contactsReady()
        if (!contactsLoadedFor(did)) throw new Error('屏蔽名单同步已因身份切换而取消')
        try {
          const blocked = await refreshBlocksFromStore(did)
          if (awaited === did) awaited = undefined
          onFresh?.()
          return blocked
        } catch (error) {
          if (!contactsLoadedFor(did)) throw error
          console.warn('[contacts] 冷启动屏蔽名单同步失败，稍后重试:', messageOf(error))
          await sleep(RETRY_MS)
        }
      }
    },
  }
}
