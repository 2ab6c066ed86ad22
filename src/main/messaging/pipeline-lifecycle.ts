/*
 * Starts, revives and stops the message traffic of one account. A start waits for the account's
 * data, then for contacts, privacy settings and blocks, while the runtime already has the gate
 * that holds until these are there; queued texts go out last. Later signs of a lost connection,
 * such as a return to the foreground, the network coming back or a retry timer, lead to a
 * reconnect and then a pull of what was missed. The shared starting promise tells whether a start
 * is under way or done, and isStopped is asked again after waits, since a stop can fall into any
 * of them.
 */
import type { AppCore, AppState } from '@quorl/app-core/api'
import type { PrivacyPreferences } from '@quorl/app-core/domains/identity/settings'
import type { RealtimeTransport, RelayService } from '@quorl/app-core/domains/message/chat/runtime'
import type { ServiceClient } from '@quorl/app-core/gateways'
import { didKey, type ErrorCode, singleFlight } from '@quorl/app-core/lib'
import type { WakuTransport } from '@quorl/platform-desktop/waku'
import type { ConversationData, SystemEvents } from '../conversation-data/index.ts'
import { DesktopSessionError } from '../owner/index.ts'
import type { AccountContacts } from './contacts.ts'
import type { TextMessages } from './text-messages.ts'
import type { AccountTransferWork } from './transfer-work.ts'

/** After that long out of sight, a connection that looks sound may have been dropped silently. */
const AWAY_MS = 20_000
/**
 * Counted from a start that failed to the next try.
 */
const RETRY_START_MS = 20_000
const SETTLE_RECEIPTS_MS = 1_000

export interface PipelineLifecyclePorts {
  readonly core: AppCore
  readonly data: ConversationData
  readonly swarm: ServiceClient['swarm']
  readonly transport: WakuTransport
  readonly systemLifecycle: SystemEvents
  readonly contacts: AccountContacts
  readonly privacy: PrivacyPreferences
  readonly texts: TextMessages
  readonly work: AccountTransferWork
  readonly runtime: RelayService
}

const done = Promise.resolve()

const warn =
  (event: string, code: ErrorCode): (() => void) =>
  () =>
    console.warn(`[desktop-messages] ${event}`, { code })

/** Lets the account's messages pass once it is known whose it takes, and keeps them coming. */
export function createPipelineLifecycle(ports: PipelineLifecyclePorts) {
  const { core, data, swarm, transport, contacts, privacy, texts, work, runtime } = ports
  const { accountDid } = data
  // Never resolves. Its rejection in stop is what frees a start that still waits in the race
  // against it.
  const end = Promise.withResolvers<never>()
  // Without a handler, a stop with no race running would raise an unhandled rejection.
  end.promise.catch(() => {})
  let isStopped = false
  let starting: Promise<void> | undefined
  let retry: ReturnType<typeof setTimeout> | undefined
  let isStoreFound = false
  // Undefined as long as the app is active; otherwise the moment from which the absence counts.
  let awaySince = core.appState() === 'active' ? undefined : performance.now()

  const guarded: RealtimeTransport = {
    ...transport,
    // A getter, because the spread above copies the state once and would keep showing that old
    // value.
    get state() {
      return transport.state
    },
    async connect() {
      // A runtime that still tries to connect after the stop must not open the transport again.
      if (isStopped) throw new DesktopSessionError('ERR_STALE_SESSION')
      await work.outside(transport.connect)
    },
    async publish(...message) {
      // Asked at each publish, so an interrupted transfer holds back messages even on a sound
      // connection.
      if (work.interruptedSend()) throw new DesktopSessionError('ERR_TRANSFER_INTERRUPTED')
      await transport.publish(...message)
    },
  }

  // Catches its own failure, so callers need not wait for it. isStoreFound then stays false, and
  // the next reconnect or return to the foreground looks again.
  const findStore = singleFlight(async (_: 'own') => {
    try {
      await swarm.swarmLookup('receiver', didKey(accountDid), { requireRoutableEndpoint: true })
      isStoreFound = true
      data.noteNetStep('store', 'ok')
    } catch {
      data.noteNetStep('store', 'fail')
    }
  })

  async function admit(): Promise<void> {
    const isLoaded = contacts.contactsLoadedFor(accountDid)
    await Promise.all([
      isLoaded || contacts.loadContactsForDid(accountDid),
      privacy.hydratePrivacyPrefs(accountDid),
    ])
    // Hydration can end without an error and still leave nothing loaded. Going on would let
    // messages through without the user's privacy settings.
    if (!privacy.privacyPrefsLoadedFor(accountDid)) {
      data.noteNetStep('blocks', 'fail')
      throw new DesktopSessionError('ERR_MESSAGE_PRIVACY_NOT_READY')
    }
    await Promise.all([
      contacts.waitForFreshBlocks(accountDid, () => data.noteNetStep('blocks', 'ok')),
      texts.afterAccountLoaded(accountDid, data.ready, done),
    ])
  }

  async function start(): Promise<void> {
    await data.ready
    // Ends without an error, so no retry is set: data that failed to load is not tried again from
    // here.
    if (isStopped || data.loadError) return
    void findStore('own')
    data.noteNetStep('blocks', 'pending')
    // Whoever closes the account does not wait for a store that cannot be reached.
    const admission = Promise.race([admit(), end.promise])
    // Set before the runtime hears of the account, and while the admission may still be pending,
    // so the gate is there from the beginning.
    runtime.setBlockListGate(accountDid, admission)
    await Promise.all([admission, runtime.onAccountChanged(guarded)])
    if (!isStopped) await texts.resumeOutbox()
  }

  async function begin(): Promise<void> {
    clearTimeout(retry)
    // Joins a start that is running or done. Only a failure clears it for another try.
    starting ??= start()
    const current = starting
    try {
      await current
    } catch (error) {
      // Several callers may wait for the same start. The first to see it fail clears it and sets
      // the timer; the others find it changed and just pass the error on, so there is one retry
      // and not several.
      if (starting === current) {
        starting = undefined
        if (!isStopped) retry = setTimeout(reconnectAndPull, RETRY_START_MS)
      }
      throw error
    }
  }

  const reconnect = singleFlight(async (_: 'all') => {
    if (isStopped || data.loadError) return
    // Nothing to reconnect yet, as after a failed start: the whole start is made instead.
    if (!starting) return begin()
    await data.ready
    await runtime.whenSettled()
    // The stop may have come during the two waits above.
    if (isStopped) return
    if (!isStoreFound) void findStore('own')
    data.noteNetStep('waku', 'pending')
    await runtime.reconnect(guarded)
  })

  const syncOffline = async (options?: { readonly afterCurrent?: boolean }): Promise<number> =>
    isStopped ? 0 : runtime.syncOffline(options)

  const reportReconnect = warn('reconnect_failed', 'ERR_MESSAGES_RECONNECT')

  function reconnectAndPull(): void {
    reconnect('all')
      .then(() => syncOffline())
      .catch(reportReconnect)
  }

  function onPhase(phase: AppState): void {
    if (phase !== 'active') {
      // Keeps the first moment: going from inactive to background does not start the count again.
      awaySince ??= performance.now()
      return
    }
    // Leaves awaySince as it is when the core has not started, so the absence is still counted at
    // the next active phase.
    if (awaySince === undefined || core.state !== 'started') return
    const away = performance.now() - awaySince
    awaySince = undefined
    const isLost = transport.state === 'reconnecting' || transport.state === 'closed'
    // After 25 seconds away, 25,000 is above 20,000 and the connection is made anew even if it
    // looks sound. After 5 seconds with a sound one, a pull and a look at the realtime link are
    // enough.
    if (!starting || away > AWAY_MS || isLost) {
      reconnectAndPull()
      return
    }
    if (!isStoreFound) void findStore('own')
    Promise.all([syncOffline(), runtime.refreshRealtimeIfLost('foreground')]).catch(reportReconnect)
  }

  const releases = [
    core.on('started', () => void begin().catch(warn('startup_failed', 'ERR_MESSAGES_START'))),
    core.onLifecycleChange(onPhase),
    ports.systemLifecycle.onEvent((event) => {
      if (core.state !== 'started') return
      if (event.type === 'network' && event.onlineHint) reconnectAndPull()
    }),
    transport.onFilterHealth(() => {
      // Out of sight a lost filter is left alone; onPhase deals with it on the return.
      if (core.state !== 'started' || core.appState() !== 'active') return
      if (transport.state === 'reconnecting') reconnectAndPull()
    }),
  ]
  runtime.setRealtimeNeeded(() => !isStopped && core.appState() === 'active')

  return {
    syncOffline,
    reconnect: () => reconnect('all'),
    // True as soon as a start is under way, and false between a failed one and its retry.
    isRunning: (): boolean => !isStopped && starting !== undefined,

    async stop(): Promise<void> {
      // Comes first, so that whatever is still waiting finds it set and begins nothing new.
      isStopped = true
      clearTimeout(retry)
      for (const release of releases) release()
      end.reject(new DesktopSessionError('ERR_STALE_SESSION'))
      work.close()
      texts.stopOutbox()
      // Waits for the start to end, and only logs its failure, so the rest of the stop is still
      // carried out.
      await starting?.catch(warn('stop_after_start_failure', 'ERR_MESSAGES_START'))
      await runtime.whenSettled()
      texts.stopOutbox() // the start may have resumed it
      // What has arrived is confirmed to its senders as long as there is a connection.
      await runtime.settleReceipts(SETTLE_RECEIPTS_MS)
      await runtime.stop()
      // Last, because without them nobody is blocked.
      contacts.clearContactsInMemory()
    },
  }
}
