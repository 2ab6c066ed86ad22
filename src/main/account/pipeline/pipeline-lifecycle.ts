import type { AppCore, AppState } from '@quorl/app-core/api'
import type { PrivacyPreferences } from '@quorl/app-core/domains/identity/settings'
import type { RealtimeTransport, RelayService } from '@quorl/app-core/domains/message/chat/runtime'
import type { ServiceClient } from '@quorl/app-core/gateways'
import { didKey, type ErrorCode, singleFlight } from '@quorl/app-core/lib'
import type { WakuTransport } from '@quorl/platform-desktop/waku'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { ConversationData, SystemEvents } from '../data/index.ts'
import type { AccountContacts } from './contacts.ts'
import type { TextMessages } from './text-messages.ts'
import type { AccountTransferWork } from './transfer-work.ts'

/** After that long out of sight, a connection that looks sound may have been dropped silently. */
const AWAY_MS = 20_000
/** A window that stays in front causes none of the events that would start it again. */
const RETRY_START_MS = 20_000
const SETTLE_RECEIPTS_MS = 1_000

export interface PipelineLifecyclePorts {
  readonly core: AppCore
  readonly data: Pick<
    ConversationData,
    'accountDid' | 'loadError' | 'noteNetStep' | 'ready' | 'serverTimeNow'
  >
  readonly swarm: Pick<ServiceClient['swarm'], 'swarmLookup'>
  readonly transport: WakuTransport
  readonly systemLifecycle: SystemEvents
  /** Until then the network is left alone, whose work would hold up the first screen. */
  readonly firstScreen?: Promise<void>
  readonly contacts: Pick<
    AccountContacts,
    'clearContactsInMemory' | 'contactsLoadedFor' | 'loadContactsForDid' | 'waitForFreshBlocks'
  >
  readonly privacy: Pick<PrivacyPreferences, 'hydratePrivacyPrefs' | 'privacyPrefsLoadedFor'>
  readonly texts: Pick<TextMessages, 'afterAccountLoaded' | 'sendHeldReadReceipts'> & {
    readonly outbox: Pick<TextMessages['outbox'], 'resume' | 'stop'>
  }
  readonly work: AccountTransferWork
  readonly runtime: Pick<
    RelayService,
    | 'onAccountChanged'
    | 'reconnect'
    | 'refreshRealtimeIfLost'
    | 'setBlockListGate'
    | 'setRealtimeNeeded'
    | 'settleReceipts'
    | 'stop'
    | 'syncOffline'
    | 'whenSettled'
  >
}

const warn =
  (event: string, code: ErrorCode): (() => void) =>
  () =>
    console.warn(`[desktop-messages] ${event}`, { code })

export type PipelineLifecycle = ReturnType<typeof createPipelineLifecycle>

/** Lets the account's messages pass once it is known whose it takes, and keeps them coming. */
export function createPipelineLifecycle(ports: PipelineLifecyclePorts) {
  const { core, data, swarm, transport, contacts, privacy, texts, work, runtime } = ports
  const { accountDid, serverTimeNow } = data
  /** Whoever closes the account does not wait for a store that cannot be reached. */
  const end = Promise.withResolvers<never>()
  const ended = end.promise.catch(() => {})
  const ready = Promise.all([data.ready, Promise.race([ports.firstScreen, ended])])
  let isStopped = false
  let starting: Promise<void> | undefined
  let retry: ReturnType<typeof setTimeout> | undefined
  let isStoreFound = false
  let isAdmitted = false
  let isReconnecting = false
  /** By the calendar: the monotonic clock stands still while the machine sleeps. */
  let awaySince = core.appState() === 'active' ? undefined : serverTimeNow()

  const guarded: RealtimeTransport = {
    ...transport,
    get state() {
      return transport.state
    },
    async connect() {
      if (isStopped) throw new DesktopSessionError('ERR_STALE_SESSION')
      await work.outside(transport.connect)
    },
    async publish(...message) {
      if (work.interruptedSend()) throw new DesktopSessionError('ERR_TRANSFER_INTERRUPTED')
      await transport.publish(...message)
    },
  }

  const findStore = singleFlight<void, void>(async () => {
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
    if (isStopped) return // what follows would open the closed database again
    if (!privacy.privacyPrefsLoadedFor(accountDid)) {
      data.noteNetStep('blocks', 'fail')
      throw new DesktopSessionError('ERR_MESSAGE_PRIVACY_NOT_READY')
    }
    await Promise.all([
      contacts.waitForFreshBlocks(accountDid, () => data.noteNetStep('blocks', 'ok')),
      texts.afterAccountLoaded(accountDid, data.ready, Promise.resolve()),
    ])
  }

  async function start(): Promise<void> {
    await ready
    if (isStopped || data.loadError) return
    void findStore()
    data.noteNetStep('blocks', 'pending')
    const admission = Promise.race([admit(), end.promise])
    runtime.setBlockListGate(accountDid, admission)
    await Promise.all([admission, runtime.onAccountChanged(guarded)])
    if (isStopped) return
    isAdmitted = true
    texts.sendHeldReadReceipts()
    await texts.outbox.resume()
  }

  async function begin(): Promise<void> {
    clearTimeout(retry)
    starting ??= start()
    const current = starting
    try {
      await current
    } catch (error) {
      if (starting === current) {
        starting = undefined
        if (!isStopped) retry = setTimeout(reconnectAndPull, RETRY_START_MS)
      }
      throw error
    }
  }

  async function renewConnection(): Promise<void> {
    await ready
    await runtime.whenSettled()
    if (isStopped || data.loadError) return
    if (!isStoreFound) void findStore()
    data.noteNetStep('waku', 'pending')
    await runtime.reconnect(guarded)
  }

  const reconnectOnce = singleFlight<void, void>(async () => {
    if (isStopped || data.loadError) return
    if (!starting) return begin()
    isReconnecting = true
    try {
      await renewConnection()
    } finally {
      isReconnecting = false
      texts.sendHeldReadReceipts()
    }
  })

  /** A failing send may be what asks for it, and the engine must not count as part of that send. */
  const reconnect = (): Promise<void> => work.outside(() => reconnectOnce())

  const syncOffline = async (options?: { readonly afterCurrent?: boolean }): Promise<number> =>
    isStopped ? 0 : runtime.syncOffline(options)

  const reportReconnect = warn('reconnect_failed', 'ERR_MESSAGES_RECONNECT')

  function reconnectAndPull(): void {
    reconnect()
      .then(() => syncOffline())
      .catch(reportReconnect)
  }

  function onPhase(phase: AppState): void {
    if (phase !== 'active') {
      awaySince ??= serverTimeNow()
      return
    }
    if (awaySince === undefined || core.state !== 'started') return
    const away = serverTimeNow() - awaySince
    awaySince = undefined
    const isLost = transport.state === 'reconnecting' || transport.state === 'closed'
    if (!starting || away > AWAY_MS || isLost) {
      reconnectAndPull()
      return
    }
    if (!isStoreFound) void findStore()
    Promise.all([syncOffline(), runtime.refreshRealtimeIfLost('foreground')]).catch(reportReconnect)
  }

  const releases = [
    core.on('started', () => void begin().catch(warn('startup_failed', 'ERR_MESSAGES_START'))),
    core.onLifecycleChange(onPhase),
    ports.systemLifecycle.onEvent((event) => {
      if (core.state !== 'started') return
      if (event.type === 'network' && event.onlineHint) reconnectAndPull()
    }),
    // Also while nobody looks: texts that wait, and receipts, have no other way out.
    transport.onFilterHealth(() => {
      if (core.state === 'started' && transport.state === 'reconnecting') reconnectAndPull()
    }),
  ]
  runtime.setRealtimeNeeded(() => !isStopped && core.appState() === 'active')

  return {
    syncOffline,
    reconnect,

    /** Whether messages pass, or are about to. */
    isRunning: (): boolean => !isStopped && starting !== undefined,

    /**
     * Whether the account's privacy settings and blocks are known, and the connection is not about
     * to be torn down with whatever is on its way.
     */
    isSteady: (): boolean => isAdmitted && !isReconnecting && !isStopped,

    async stop(): Promise<void> {
      isStopped = true
      clearTimeout(retry)
      for (const release of releases) release()
      end.reject(new DesktopSessionError('ERR_STALE_SESSION'))
      work.close()
      texts.outbox.stop()
      await starting?.catch(warn('stop_after_start_failure', 'ERR_MESSAGES_START'))
      await runtime.whenSettled()
      texts.outbox.stop() // the start may have resumed it
      // What has arrived is confirmed to its senders as long as there is a connection.
      await runtime.settleReceipts(SETTLE_RECEIPTS_MS)
      await runtime.stop()
      // Last, because without them nobody is blocked.
      contacts.clearContactsInMemory()
    },
  }
}
