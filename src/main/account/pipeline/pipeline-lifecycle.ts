import type { AppCore, AppState } from '@quorl/app-core/api'
import type { RealtimeTransport, RelayService } from '@quorl/app-core/domains/message/chat/runtime'
import type { ServiceClient } from '@quorl/app-core/gateways'
import { didKey, type ErrorCode, messageOf, singleFlight } from '@quorl/app-core/lib'
import type { WakuTransport } from '@quorl/platform-desktop/waku'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { AccountTransferWork } from '../attachments/index.ts'
import type { ConversationData, SystemEvents } from '../data/index.ts'
import type { TextMessages } from './text-messages.ts'

/** After that long out of sight, a connection that looks sound may have been dropped silently. */
const AWAY_MS = 20_000
/** A window that stays in front causes none of the events that would start it, or look, again. */
const RETRY_START_MS = 20_000
const SETTLE_RECEIPTS_MS = 1_000

/** What a part of the account does, and when. Each step is taken in the order of the parts, but for `close`. */
export interface PartSteps {
  /** Learns what has to be known first, while the engine connects. Called again if a start fails. */
  load?(): Promise<unknown>
  /** After `load`, before any message is looked at. A failure keeps them all at the store. */
  admit?(): Promise<unknown>
  /** What the messages of a later connection wait for. A failure keeps them until the next one. */
  readmit?(): Promise<unknown>
  /** Messages pass, or the user is back: what may have been missed is fetched. Nobody waits. */
  catchUp?(): unknown
  /** The user is back, to a connection that has held. */
  resume?(): unknown
  /** False while it learns anew whether others may hear of what is read, which waits until then. */
  allowsReadReceipts?(): boolean
  /** Begins nothing more. The engine still runs, and so may a start. */
  stop?(): void
  /**
   * The engine has stopped: ends what is under way, and forgets. The first part is the last. Whoever
   * leaves the account waits for it.
   */
  close?(): unknown
}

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
  readonly parts: readonly PartSteps[]
  readonly texts: Pick<
    TextMessages,
    'afterAccountLoaded' | 'sendHeldReadReceipts' | 'stopReadReceipts'
  > & {
    readonly outbox: Pick<TextMessages['outbox'], 'resume' | 'sendCutOff' | 'stop'>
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

const reportCatchUp = warn('catch_up_failed', 'ERR_MESSAGES_CATCH_UP')

export type PipelineLifecycle = ReturnType<typeof createPipelineLifecycle>

/** Lets the account's messages pass once it is known whose it takes, and keeps them coming. */
export function createPipelineLifecycle(ports: PipelineLifecyclePorts) {
  const { core, data, swarm, transport, parts, texts, work, runtime } = ports
  const { accountDid, serverTimeNow } = data
  /** Whoever closes the account does not wait for a store that cannot be reached. */
  const end = Promise.withResolvers<never>()
  const ended = end.promise.catch(() => {})
  const ready = Promise.all([data.ready, Promise.race([ports.firstScreen, ended])])
  let isStopped = false
  let starting: Promise<void> | undefined
  let retry: ReturnType<typeof setTimeout> | undefined
  let nextLook: ReturnType<typeof setTimeout> | undefined
  let isStoreFound = false
  let isAdmitted = false
  let isReconnecting = false
  /** By the calendar: the monotonic clock stands still while the machine sleeps. */
  let awaySince = core.appState() === 'active' ? undefined : serverTimeNow()

  const guardedTransport: RealtimeTransport = {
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

  function lookAgainLater(): void {
    clearTimeout(nextLook)
    if (!isStopped) nextLook = setTimeout(lookAgain, RETRY_START_MS)
  }

  const findStore = singleFlight<void, void>(async () => {
    try {
      await swarm.swarmLookup('receiver', didKey(accountDid), { requireRoutableEndpoint: true })
      isStoreFound = true
      data.noteNetStep('store', 'ok')
    } catch {
      data.noteNetStep('store', 'fail')
      lookAgainLater()
    }
  })

  /** What is known of the account first decides what the messages then wait for. */
  async function admit(): Promise<void> {
    await Promise.all(parts.map((part) => part.load?.()))
    if (isStopped) return // what follows would open the closed database again
    await Promise.all([
      ...parts.map((part) => part.admit?.()),
      texts.afterAccountLoaded(accountDid, data.ready, Promise.resolve()),
    ])
  }

  const readmit = async () => Promise.all(parts.map((part) => part.readmit?.()))

  /** The start does it too, once messages pass. */
  function catchUp(): void {
    const fetchMissed = async (part: PartSteps) => part.catchUp?.()
    if (isStopped || !isAdmitted) return
    for (const part of parts) {
      fetchMissed(part).catch(() => {
        reportCatchUp()
        lookAgainLater()
      })
    }
  }

  function lookAgain(): void {
    if (!isStoreFound) void findStore()
    catchUp()
  }

  async function start(): Promise<void> {
    await ready
    if (isStopped || data.loadError) return
    void findStore()
    const admission = Promise.race([admit(), end.promise])
    runtime.setBlockListGate(accountDid, admission)
    await Promise.all([admission, runtime.onAccountChanged(guardedTransport)])
    if (isStopped) return
    isAdmitted = true
    texts.sendHeldReadReceipts()
    catchUp()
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
    // Until then they still wait for the admission.
    if (isAdmitted) runtime.setBlockListGate(accountDid, Promise.race([readmit(), end.promise]))
    await runtime.reconnect(guardedTransport)
    catchUp()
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
    const away = Math.abs(serverTimeNow() - awaySince)
    awaySince = undefined
    const isLost = transport.state === 'reconnecting' || transport.state === 'closed'
    if (!starting || away > AWAY_MS || isLost) {
      reconnectAndPull()
      return
    }
    for (const part of parts) part.resume?.()
    lookAgain()
    Promise.all([syncOffline(), runtime.refreshRealtimeIfLost('foreground')]).catch(reportReconnect)
  }

  /**
   * Whether the account's privacy settings and blocks are known, and the connection is not about to be
   * torn down with whatever is on its way.
   */
  const isSteady = (): boolean => isAdmitted && !isReconnecting && !isStopped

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
    // The account's own topic is the first: whoever answers is heard. The start itself looks later.
    transport.onRealtimeRecovered(() => {
      if (isAdmitted) void texts.outbox.sendCutOff()
    }),
  ]
  runtime.setRealtimeNeeded(() => !isStopped && core.appState() === 'active')

  let hasFailed = false

  /** Whatever fails to end keeps nothing else from it. True for what has ended. */
  async function finish(step: () => unknown): Promise<boolean> {
    try {
      await step()
      return true
    } catch (error) {
      hasFailed = true
      console.warn('[desktop-messages] stop_failed', { message: messageOf(error) })
      return false
    }
  }

  /** From here on nothing begins. For an account that is lost, this comes long before its close. */
  function halt(): void {
    if (isStopped) return
    isStopped = true
    clearTimeout(retry)
    clearTimeout(nextLook)
    for (const release of releases) release()
    end.reject(new DesktopSessionError('ERR_STALE_SESSION'))
    work.close()
    texts.outbox.stop()
    texts.stopReadReceipts()
    for (const part of parts) void finish(() => part.stop?.())
  }

  return {
    syncOffline,
    reconnect,
    halt,

    /** Whether messages pass, or are about to. */
    isRunning: (): boolean => !isStopped && starting !== undefined,

    isSteady,

    maySendReadReceipts: (): boolean =>
      isSteady() && parts.every((part) => part.allowsReadReceipts?.() ?? true),

    /** Fails once all has been tried: what did not end may still write to the account. */
    async stop(): Promise<void> {
      halt()
      const steps = [
        () => starting?.catch(warn('stop_after_start_failure', 'ERR_MESSAGES_START')),
        runtime.whenSettled,
        texts.outbox.stop, // the start may have resumed it
        // What has arrived is confirmed to its senders as long as there is a connection.
        () => runtime.settleReceipts(SETTLE_RECEIPTS_MS),
      ]
      for (const step of steps) await finish(step)
      // Without contacts, the first part, nobody is blocked: an engine that still runs keeps them.
      if (await finish(runtime.stop)) {
        for (const part of parts.toReversed()) await finish(() => part.close?.())
      }
      if (hasFailed) throw new DesktopSessionError('ERR_MESSAGES_STOP')
    },
  }
}
