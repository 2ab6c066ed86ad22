import type { StrangerGateway } from '../../../../gateways/index.ts'
import {
  createLaterTries,
  didKey,
  mapConcurrent,
  messageOf,
  normalizeDid,
} from '../../../../lib/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type {
  BatchOptions,
  DecryptorDeps,
  InboundJournal,
  OrderGate,
  RealtimeIngress,
  ReceivedMessage,
} from '../receive/index.ts'
import type { InboundRecovery } from '../recovery/index.ts'
import { createOfflineSync, DID_NOT_RUN, type OfflineSync } from './offline-sync.ts'
import type { PagePull } from './store-page.ts'
import type { SyncTiming } from './sync-timing.ts'

export interface OfflinePullsPorts
  extends Pick<InboundJournal, 'replayDecrypted' | 'mergeGuarded'>,
    Pick<InboundRecovery, 'sweepTerminal' | 'retryPending' | 'recovered' | 'hasHeldUp'>,
    Pick<RealtimeIngress, 'fireDelivered'>,
    Pick<StrangerGateway, 'listStrangers'> {
  readonly gate: Pick<OrderGate, 'hasBufferedSelfSync'>
  readonly timing: SyncTiming
  pullPage: PagePull
  /** Null while no account runs. */
  deps(): DecryptorDeps | null
  sameAccount(session: DeviceSession): boolean
  waitForBlockList(session: DeviceSession): Promise<boolean>
  /** With whom the account has a conversation on this device. */
  conversationDids(): readonly string[]
  /** With whom it may have one on another. */
  contactDids(): readonly string[]
  hasPrivacyHistory(): boolean
  setSyncing(isSyncing: boolean): void
  getSyncedOnce(): boolean
  markSyncedOnce(): void
  refreshGroupSubs(): void
  pullGroups(): Promise<void>
  /** One pass over all conversations, unless one is under way. */
  syncOffline(): Promise<unknown>
  completed(detail: { readonly ms: number; readonly merged: number; readonly peers: number }): void
}

export interface PullOptions {
  readonly priority?: BatchOptions['priority']
  /** Asked before each page. */
  stillNeeded?(): boolean
}

const SYNC_CONCURRENCY = 5
/** After so many pages, the conversation's journal gets a turn again. */
const PASS_PAGES = 100
/** Three pulls show that a missing message does not come; live messages may make them start anew. */
const HELD_PULLS_MAX = 6
/** So long after an outage, however long it was, somebody may still miss a text. */
const MISSING_MS = 5 * 60_000
/** Each receipt takes the session lock and writes to the disk, so pages that come fast share one. */
const CONFIRM_MS = 1_000

export type OfflinePulls = ReturnType<typeof createOfflinePulls>

/** Brings what came while the device was away, from each conversation's store to its timeline. */
export function createOfflinePulls(ports: OfflinePullsPorts) {
  const { timing, sameAccount } = ports
  const selfGapPulls = new WeakMap<DecryptorDeps, OfflineSync>()
  const later = createLaterTries((peerDid) => pullPeer(peerDid))
  const laterPasses = createLaterTries(() => ports.syncOffline(), MISSING_MS)
  let syncMerged = 0
  /** Whether the current pass has missed something that a store may have. */
  let hasFailed = false

  /** Answers how the last page ended: some have more behind them, and some were not kept. */
  async function pullPass(
    deps: DecryptorDeps,
    peerDid: string,
    { priority, stillNeeded }: PullOptions,
  ): Promise<'end' | 'more' | 'aborted'> {
    let heldPulls = 0
    let shown: ReceivedMessage[] = []
    let confirmedAt = performance.now()

    function confirm(): void {
      timing.timedSync('delivered', () => ports.fireDelivered(deps, shown))
      shown = []
      confirmedAt = performance.now()
    }

    try {
      for (let pages = 0; pages < PASS_PAGES; pages++) {
        if (stillNeeded && !stillNeeded()) return 'end'
        const page = await ports.pullPage(deps, peerDid, priority)
        const { messages, nextCursor, reachedEnd, aborted } = page
        syncMerged += messages.length + Number(aborted)
        for (const message of messages) ports.recovered(deps, message)
        if (!(await timing.timed('merge', () => ports.mergeGuarded(deps, messages)))) return 'end'
        shown.push(...messages)
        if (performance.now() - confirmedAt >= CONFIRM_MS) confirm()
        if (aborted) return 'aborted'
        heldPulls = nextCursor ? 0 : heldPulls + 1
        if (reachedEnd || heldPulls === HELD_PULLS_MAX) return 'end'
      }
    } finally {
      if (shown.length > 0 && sameAccount(deps.session)) confirm()
    }
    return 'more'
  }

  async function pullPeer(peerDid: string, options: PullOptions = {}): Promise<void> {
    const deps = ports.deps()
    if (!deps || !(await ports.waitForBlockList(deps.session))) return
    const steps = [
      async () => ports.fireDelivered(deps, await ports.replayDecrypted(peerDid, deps)),
      () => ports.sweepTerminal(peerDid, deps),
      () => timing.timed('retryPending', () => ports.retryPending(peerDid, deps)),
    ]
    let last: Awaited<ReturnType<typeof pullPass>> = 'more'
    while (last === 'more') {
      for (const step of steps) {
        await step()
        if (!sameAccount(deps.session)) return
      }
      last = await pullPass(deps, peerDid, options)
    }
    const isLeft = last === 'aborted' || (await ports.hasHeldUp(peerDid, deps))
    if (sameAccount(deps.session)) later.note(peerDid, isLeft)
  }

  async function pullSelfSyncGap(deps: DecryptorDeps): Promise<void> {
    const { session, receiveBatches } = deps
    const stillNeeded = () =>
      !receiveBatches.closed && sameAccount(session) && ports.gate.hasBufferedSelfSync(deps)
    if (!stillNeeded()) return
    const pulls =
      selfGapPulls.get(deps) ??
      createOfflineSync(async () => {
        if (stillNeeded()) await pullPeer(session.did, { stillNeeded })
        return 0
      })
    selfGapPulls.set(deps, pulls)
    try {
      await pulls.run(true)
    } catch (error) {
      console.warn('[relay-service] self-sync gap pull failed:', messageOf(error))
    }
  }

  async function listStrangers(): Promise<string[]> {
    try {
      return await timing.timed('strangers', ports.listStrangers)
    } catch (error) {
      console.warn('[relay-service] ListStrangers 失败:', messageOf(error))
      hasFailed = true
      return []
    }
  }

  /** Answers with how many there is a conversation. */
  async function pullPeers(deps: DecryptorDeps, isCurrent: () => boolean): Promise<number> {
    const { session, selfDidHex } = deps
    const seen = new Set([selfDidHex])
    let peers = 0

    function unseen(dids: readonly string[]): string[] {
      const added = [...new Set(dids.map(didKey))].filter((hex) => !seen.has(hex))
      for (const hex of added) seen.add(hex)
      return added.map(normalizeDid)
    }

    async function pullAll(dids: readonly string[]): Promise<void> {
      peers += dids.length
      await mapConcurrent(dids, SYNC_CONCURRENCY, async (peerDid) => {
        if (!sameAccount(session)) return
        timing.noteTimeline('peerStart')
        await pullPeer(peerDid).catch((error) => {
          console.warn('[relay-service] 拉取失败 peer=', peerDid, messageOf(error))
          hasFailed = true
        })
        timing.noteTimeline('peerEnd')
      })
    }

    const known = unseen([...ports.conversationDids(), ...ports.contactDids()])
    if (ports.hasPrivacyHistory()) known.push(session.did)
    // Who is known here need not wait until the store has named the others.
    const strangers = listStrangers().then((dids) => {
      const added = unseen(dids)
      if (added.length > 0) {
        console.log('[relay-service] 离线同步:陌生人新面孔', added.length, '个,补拉')
      }
      return pullAll(added)
    })
    const what = '个先拉,陌生人查询并行;并发'
    console.log('[relay-service] 离线同步:已知会话', known.length, what, SYNC_CONCURRENCY)
    await Promise.all([pullAll(known), strangers])
    if (isCurrent()) await pullSelfSyncGap(deps)
    return peers
  }

  return {
    /** How many messages the current pass has brought, or the last one. */
    get syncMerged() {
      return syncMerged
    },

    pullPeer,
    pullSelfSyncGap,

    /** For messages that are known to be missing: asks again until the store has answered. */
    async pullMissing(peerDid: string): Promise<void> {
      const deps = ports.deps()
      try {
        await pullPeer(peerDid)
      } catch (error) {
        console.warn('[relay-service] 拉取失败 peer=', peerDid, messageOf(error))
        if (deps && sameAccount(deps.session)) later.note(peerDid, true)
      }
    },

    pullLater: (peerDid: string): void => later.note(peerDid, true),
    /** For when the account leaves. */
    forgetLaterPulls(): void {
      later.forget()
      laterPasses.forget()
    },

    /** One pass over all conversations. */
    async run(isCurrent: () => boolean): Promise<number> {
      const deps = ports.deps()
      if (!deps) {
        ports.setSyncing(false)
        return DID_NOT_RUN
      }
      if (!(await ports.waitForBlockList(deps.session)) || !isCurrent()) return DID_NOT_RUN

      // From the second pass on, nobody needs to be told.
      const isShown = !ports.getSyncedOnce()
      if (isShown) ports.setSyncing(true)
      const start = performance.now()
      syncMerged = 0
      hasFailed = false
      timing.beginSyncTiming()
      let peers = 0
      try {
        ports.refreshGroupSubs()
        await Promise.all([
          timing.timed('phaseGroups', ports.pullGroups),
          timing.timed('phasePeers', async () => {
            peers = await pullPeers(deps, isCurrent)
          }),
        ])
      } finally {
        if (isCurrent()) {
          if (isShown) ports.setSyncing(false)
          ports.markSyncedOnce()
          // Nothing else would ask again while the connection holds and the window stays in front.
          laterPasses.note(deps.session.did, hasFailed)
          timing.reportSyncTiming({ peers })
          ports.completed({ ms: Math.round(performance.now() - start), merged: syncMerged, peers })
        }
      }
      return syncMerged
    },
  }
}
