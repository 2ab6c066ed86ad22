/*
 * Wires the messaging parts into one object and exposes their operations. The lifecycle comes
 * first and supplies the running account to the rest; a plaintext sender, receipts, calls, the
 * inbound journal, live ingress, recovery and offline pulls are then built on it in order of need.
 * Live messages and pulled pages go through the same batch receiver and journal. Parts that need
 * each other in a circle are joined by arrow functions, which look up the later constant only when
 * called.
 */
import { joined, without } from '../../../../lib/index.ts'
import { type PairChannelMessage, publishPairChannel } from '../../../identity/pair/index.ts'
import { createMessageWireActions } from '../outbox/index.ts'
import { createReceiptDispatcher } from '../receipts/index.ts'
import {
  createBatchReceiver,
  createInboundJournal,
  createMessageDispatcher,
  createRealtimeIngress,
  defaultDecryptorDeps,
  type MyGroupsSyncHandler,
} from '../receive/index.ts'
import { createInboundRecovery } from '../recovery/index.ts'
import { createPlaintextSender } from '../send/index.ts'
import { type AccountCalls, createAccountCalls } from './account-calls.ts'
import type { AccountGroups } from './account-groups.ts'
import type { CallPorts } from './call-ports.ts'
import type { MessageEngine } from './engine.ts'
import type { HostPorts } from './host-ports.ts'
import { createMessageLifecycle } from './lifecycle.ts'
import { createOfflinePulls } from './offline-pulls.ts'
import { createReactionReconciliation } from './reactions.ts'
import { createSenders } from './senders.ts'
import { createPagePull } from './store-page.ts'
import type { RealtimeTransport } from './waku-link.ts'

/** Both may use the runtime's own operations once an account runs. */
interface GroupsAndCalls {
  readonly calls: CallPorts
  readonly groups: AccountGroups
}

export type RelayService = ReturnType<typeof createRelayRuntime>

/**
 * The messaging of one account: it puts the parts of the engine together and holds no messages and
 * no keys of its own. Each part asks for the account at every use, so that none outlives it.
 */
export function createRelayRuntime(
  engine: MessageEngine,
  host: HostPorts,
  { calls: callPorts, groups }: GroupsAndCalls,
) {
  let myGroupsSyncHandler: MyGroupsSyncHandler | undefined

  // Built before everything that it steers, so its callbacks name constants declared further down.
  // They must stay functions, and none may run before this function has finished: reading `pulls`
  // or `senders` earlier throws a ReferenceError.
  const lifecycle = createMessageLifecycle({
    ...host,
    calls: {
      // `calls` is the constant below, made for this runtime; the injected ports go by
      // `callPorts`.
      bind: (session) => calls.bind(session),
      activate: (session) => calls.activate(session),
      deactivate: () => calls.deactivate(),
    },
    groups,
    addNetMs: engine.addNetMs,
    defaultDecryptorDeps: () => defaultDecryptorDeps({ ...engine, isStranger: host.isStranger }),
    runOfflineSync: (isCurrent) => pulls.run(isCurrent),
    pullPeer: (...pull) => pulls.pullPeer(...pull),
    // `syncMerged` is a getter, so this reads the count as it stands at each call, also in the
    // middle of a pass.
    syncMerged: () => pulls.syncMerged,
    onIncoming: (payload) => ingress.onIncoming(payload),
    bindSenders: () => senders.bindSenders(),
    unbindSenders: () => senders.unbindSenders(),
    diag: host.pushLog,
    noise: host.pushCallNoise,
    clearOwedReceipts: () => receipts.clearOwedReceipts(),
    // Tries left over from the old account would run with whichever account is there by then,
    // because `pullPeer` asks for it only when it starts.
    forgetAccount() {
      pulls.forgetLaterPulls()
      ingress.forget()
      recovery.forget()
      engine.resetReceiptDiagnostics()
    },
  })
  /** What the parts are told of the account. */
  const account = {
    ...joined(without(engine, 'chatDiag'), host, callPorts, groups, lifecycle),
    chatDiag: host.pushLog,
  }

  // Needs nothing but the account, so it comes before receipts, calls, recovery, actions and
  // senders, which all send through it.
  const sender = createPlaintextSender(account)
  const sendPlaintext = sender.send
  const receipts = createReceiptDispatcher({
    ...without(account, 'connected'),
    // Stricter than a transport alone: there must be a session too, and a missing transport counts
    // as not connected.
    connected: () => lifecycle.session() !== null && lifecycle.transport()?.state === 'connected',
    sendPlaintext,
  })
  const calls: AccountCalls = createAccountCalls({ ...account, sendPlaintext })
  const { mergeDecrypted } = createMessageDispatcher({
    ...account,
    handleCall: (call) => calls.client.handleInboundSettled(call),
    // Handed over as a function, so a handler that is set or removed later takes effect without a
    // new dispatcher.
    myGroupsSyncHandler: () => myGroupsSyncHandler,
  })
  const journal = createInboundJournal({ ...account, mergeDecrypted })
  // Shared by live ingress and by the page pull of offline sync, so both ways in decrypt by the
  // same rules.
  const receiveBatch = createBatchReceiver(joined(account, journal))
  const ingress = createRealtimeIngress({
    ...joined(account, journal, receipts),
    receiveBatch,
    callRefLinked: calls.callRefLinked,
    // Recovery is built from ingress, so ingress can reach it only through a late lookup.
    noteRealtimeUndecryptable: (...seen) => recovery.noteRealtimeUndecryptable(...seen),
    // A live gap uses `pullMissing`, which catches a failed pull and notes the peer for a later
    // try. Recovery below gets the plain `pullPeer`, whose failure reaches the caller, and books
    // later tries itself through `pullLater`.
    pullPeer: (peerDid) => pulls.pullMissing(peerDid),
    pullSelfSyncGap: (deps) => pulls.pullSelfSyncGap(deps),
  })
  const recovery = createInboundRecovery({
    ...joined(account, journal, ingress),
    sendPlaintext,
    pullPeer: (peerDid) => pulls.pullPeer(peerDid),
    pullLater: (peerDid) => pulls.pullLater(peerDid),
  })
  // Ingress and recovery each have a `forget`, so that of ingress is taken out before the two are
  // joined.
  const pulls = createOfflinePulls({
    ...joined(account, journal, without(ingress, 'forget'), recovery),
    pullPage: createPagePull({ ...account, receiveBatch }),
    // Called at the end of each pass that is still current, also one that failed, so the mark does
    // not prove that every peer was reached.
    completed(detail) {
      host.pushCallNoise('offline-pull', 'info', 'offline pull done', detail)
      host.markColdStart('sync')
    },
  })
  // Takes `ingestStored` from ingress for direct chats, while group reactions are merged through
  // the groups in `account`.
  const { reconcileReactions } = createReactionReconciliation(joined(account, ingress))
  const actions = createMessageWireActions({ ...account, sendPlaintext })
  // Comes last because it draws on receipts, recovery, pulls and actions; the lifecycle binds and
  // unbinds it through the callbacks above.
  const senders = createSenders({
    ...joined(account, receipts, recovery, pulls, actions),
    slots: host,
    groups,
    sendPlaintext,
  })

  return {
    /** The account that runs, or null: whoever works for one asks again after each wait. */
    session: lifecycle.session,
    sameAccount: lifecycle.sameAccount,
    transport: lifecycle.transport,
    /** What it receives with; null while no account runs. */
    deps: lifecycle.deps,
    connected: lifecycle.connected,

    start: lifecycle.start,
    stop: lifecycle.stop,
    onAccountChanged: lifecycle.onAccountChanged,
    reconnect: lifecycle.reconnect,
    whenSettled: lifecycle.whenSettled,
    setBlockListGate: lifecycle.setBlockListGate,
    waitForBlockList: lifecycle.waitForBlockList,
    ensureWakuConnected: lifecycle.ensureWakuConnected,
    setRealtimeNeeded: lifecycle.setRealtimeNeeded,
    refreshRealtime: lifecycle.refreshRealtime,
    refreshRealtimeIfLost: lifecycle.refreshRealtimeIfLost,

    syncOffline: lifecycle.syncOffline,
    pullAfterIdle: lifecycle.pullAfterIdle,
    pullPeerNow: lifecycle.pullPeerNow,
    pullGroupNow: lifecycle.pullGroupNow,
    pullForPush: lifecycle.pullForPush,
    pullPeer: pulls.pullPeer,
    onIncoming: ingress.onIncoming,
    ingestPushedCall: ingress.ingestPushedCall,
    fireDelivered: ingress.fireDelivered,
    mergeDecrypted,
    retryDecrypt: recovery.retryDecrypt,
    reconcileReactions,
    // Null removes the handler; there is one slot, so a new handler replaces the one before.
    setMyGroupsSyncHandler(handler: MyGroupsSyncHandler | null): void {
      myGroupsSyncHandler = handler ?? undefined
    },

    sendPlaintext,
    send: senders.send,
    sendAccountSyncNotice: senders.sendAccountSyncNotice,
    sendPrivacyLeave: senders.sendPrivacyLeave,
    sendReactionWire: actions.sendReactionWire,
    sendEditWire: actions.sendEditWire,
    sendReceipt: receipts.sendReceipt,
    settleReceipts: receipts.settleReceipts,
    clearOwedReceipts: receipts.clearOwedReceipts,

    calls: calls.client,
    setCallSignalHandler: calls.setCallSignalHandler,
    setMeetingDirectHandler: calls.setMeetingDirectHandler,
    answerConference: calls.answerConference,
    prepareMeetingEnvelope: calls.prepareMeetingEnvelope,
    publishMeetingCtrl: calls.publishMeetingCtrl,

    publishPairChannel: (message: PairChannelMessage, method?: string): Promise<void> =>
      publishPairChannel(
        lifecycle.transport() ?? undefined,
        lifecycle.ensureWakuConnected,
        message,
        method,
      ),

    /** For a device that waits to be let in; null while no account runs. */
    async pairReceiverTransport(): Promise<RealtimeTransport | null> {
      // The session is read only after the lifecycle's last operation, so that a start or stop
      // under way is not mistaken for its result. No session gives null, whereas a session that
      // cannot connect throws, so callers can tell the two apart.
      await lifecycle.lastOperation()
      if (!lifecycle.session()) return null
      // The transport is read after the wait, since connecting may have changed it.
      if (await lifecycle.ensureWakuConnected()) return lifecycle.transport()
      throw new Error('配对通道连接较慢,请检查网络后重试')
    },
  }
}
