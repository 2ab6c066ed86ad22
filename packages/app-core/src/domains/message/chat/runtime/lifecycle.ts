import { createSerialQueue, messageOf } from '../../../../lib/index.ts'
import type { DeviceSession, DeviceSessionManager } from '../../../identity/device/index.ts'
import type { DecryptorDeps } from '../receive/index.ts'
import type { AccountCalls } from './account-calls.ts'
import type { AccountGroups } from './account-groups.ts'
import { createBlockListGate } from './block-list-gate.ts'
import type { OfflinePulls } from './offline-pulls.ts'
import { createOfflineSync, DID_NOT_RUN } from './offline-sync.ts'
import { releaseAll } from './release-all.ts'
import { createTargetedPulls } from './targeted-pulls.ts'
import { createWakuLink, type RealtimeTransport, type WakuLinkPorts } from './waku-link.ts'

export interface LifecyclePorts
  extends Omit<WakuLinkPorts, 'onConnected' | 'syncOffline' | 'pullAfterIdle'>,
    Pick<OfflinePulls, 'pullPeer'>,
    Pick<
      DeviceSessionManager,
      'loadDeviceSession' | 'retryPendingPublish' | 'replaceOpksOnce' | 'topUpOpksIfNeeded'
    > {
  readonly calls: Pick<AccountCalls, 'bind' | 'activate' | 'deactivate'>
  readonly groups: AccountGroups
  /** What the device in use receives with; null without one. */
  defaultDecryptorDeps(): Promise<DecryptorDeps | null>
  runOfflineSync: OfflinePulls['run']
  syncMerged(): number
  prewarmRelaySeed(): void
  prewarmRelays(): void
  requestDeviceCheck(reason: 'relay-start'): void
  bindSenders(): void
  unbindSenders(): void
  /** Whatever is remembered of the account's peers and calls. */
  forgetAccount(): void
  /** Not when the same account connects again: that is what they wait for. */
  clearOwedReceipts(): void
  callTag(value: string): string
}

export type MessageLifecycle = ReturnType<typeof createMessageLifecycle>

/**
 * For which account the engine runs. All that is begun for one account is given up when another one
 * comes, and goes on when the same one starts again.
 */
export function createMessageLifecycle(ports: LifecyclePorts) {
  const { calls, groups, diag } = ports
  const inTurn = createSerialQueue()
  let lastOperation: Promise<unknown> = Promise.resolve()
  let deps: DecryptorDeps | null = null
  let starting: Promise<void> | undefined
  /** Raised by every teardown, which a start may overlap. */
  let generation = 0
  let isStopping = false
  let stopListening = () => {}

  const sameAccount = ({ did, deviceId }: DeviceSession): boolean =>
    deps?.session.did === did && deps.session.deviceId === deviceId

  const gate = createBlockListGate(sameAccount)
  const offlineSync = createOfflineSync(ports.runOfflineSync)
  const targeted = createTargetedPulls({
    ...ports,
    ...groups,
    offlineSync,
    isRunning: () => deps !== null,
    isStopping: () => isStopping,
  })

  async function syncOffline({
    afterCurrent,
  }: {
    readonly afterCurrent?: boolean
  } = {}): Promise<number> {
    return isStopping ? DID_NOT_RUN : offlineSync.run(afterCurrent)
  }

  function inBackground(what: string, work: Promise<unknown>): void {
    work.catch((error) => console.warn(`[relay-service] ${what} failed`, messageOf(error)))
  }

  function pullAfterIdle(why: string): void {
    if (!deps) return
    diag('call', 'info', 'catch-up pull', { ctx: { why, queued: offlineSync.busy } })
    inBackground('catch-up pull', syncOffline({ afterCurrent: true }))
  }

  const link = createWakuLink({
    ...ports,
    pullAfterIdle,
    syncOffline: () => inBackground('offline sync', syncOffline()),
    onConnected() {
      groups.refreshGroupSubs()
      groups.recoverRestoredGroupKeys(groups.getMyGroupIds())
    },
  })

  async function registerAgain(session: DeviceSession): Promise<void> {
    await ports.retryPendingPublish(session).catch(() => {})
    ports.requestDeviceCheck('relay-start')
  }

  async function doStart(transport: RealtimeTransport): Promise<void> {
    const ticket = generation
    const next = await ports.defaultDecryptorDeps()
    if (!next) {
      calls.deactivate()
      console.log('[relay-service] 无设备会话(未登记),不启动')
      return
    }
    const { session } = next
    try {
      await calls.activate(session)
    } catch (error) {
      next.dispose()
      throw error
    }
    if (ticket !== generation) return next.dispose()

    deps = next
    ports.bindSenders()
    groups.activate(session)
    ports.prewarmRelaySeed()
    ports.prewarmRelays()
    stopListening = groups.subscribeMyGroups(groups.refreshGroupSubs)
    console.log(
      '[relay-service] started(store 通道就绪); 先离线补拉,随后连 Waku self=',
      session.did,
    )
    diag('call', 'info', 'relay started', { ctx: { self: ports.callTag(session.did) } })
    link.open(transport, session)
    inBackground('offline sync', syncOffline())
    inBackground('registration', registerAgain(session))
    inBackground('prekey exchange', ports.replaceOpksOnce(session))
    inBackground('prekey top-up', ports.topUpOpksIfNeeded(session))
    inBackground('membership check', groups.reconcilePrivacyMembership())
  }

  async function start(transport: RealtimeTransport): Promise<void> {
    if (deps) return
    starting ??= doStart(transport)
    const current = starting
    try {
      await current
    } finally {
      if (starting === current) starting = undefined
    }
  }

  async function teardown(disconnectTransport: boolean): Promise<void> {
    diag('call', 'info', 'relay teardown', { ctx: { disconnect: disconnectTransport } })
    const last = deps
    generation++
    isStopping = true
    const batch = last?.receiveBatches.close()
    offlineSync.reset()
    targeted.reset()
    releaseAll([ports.unbindSenders, stopListening, groups.releaseGroupSubscriptions])
    stopListening = () => {}
    await link.close(disconnectTransport)
    // It still writes under its own account.
    await batch
    deps = null
    starting = undefined
    releaseAll([() => last?.dispose(), groups.clearGroupState, ports.forgetAccount])
    isStopping = false
  }

  function operate(operation: () => Promise<void>): Promise<void> {
    const done = inTurn(operation)
    lastOperation = done
    return done
  }

  return {
    setBlockListGate: gate.setBlockListGate,
    waitForBlockList: gate.waitForBlockList,
    pullPeerNow: targeted.pullPeerNow,
    pullGroupNow: targeted.pullGroupNow,
    pullForPush: targeted.pullForPush,
    sameAccount,
    syncOffline,
    pullAfterIdle,
    start,
    deps: (): DecryptorDeps | null => deps,
    session: (): DeviceSession | null => deps?.session ?? null,
    transport: () => link.transport ?? null,
    connected: () => link.isConnected,
    ensureWakuConnected: link.ensureWakuConnected,
    setRealtimeNeeded: link.setRealtimeNeeded,
    refreshRealtime: link.refreshRealtime,
    refreshRealtimeIfLost: link.refreshRealtimeIfLost,

    /** For signing in and for switching. The connection stays: only what it carries changes. */
    onAccountChanged: (transport: RealtimeTransport): Promise<void> =>
      operate(async () => {
        const session = await ports.loadDeviceSession()
        calls.bind(session)
        if (deps && session && deps.session.did === session.did) {
          if (link.isConnected) ports.noteNetStep('waku', 'ok')
          return
        }
        await teardown(false)
        ports.clearOwedReceipts()
        await start(transport)
      }),

    /** Never skipped: a connection that was silently dropped looks like one that stands. */
    reconnect: (transport: RealtimeTransport): Promise<void> =>
      operate(async () => {
        if (!(await ports.loadDeviceSession())) return
        console.log('[relay-service] 回前台重连:停旧节点 → 起新节点')
        diag('call', 'info', 'relay reconnect (foreground)')
        await teardown(true)
        await start(transport)
      }),

    /** When no account comes, goes or connects again. */
    async whenSettled(): Promise<void> {
      let seen: Promise<unknown> | undefined
      while (seen !== lastOperation) {
        seen = lastOperation
        await seen.catch(() => {})
      }
    },

    /** The account operation that was asked for last, with its failure. */
    lastOperation: () => lastOperation,

    async stop(): Promise<void> {
      await teardown(true)
      ports.clearOwedReceipts()
      gate.removeBlockListGate()
      calls.deactivate()
    },
  }
}
