/*
 * Carries a wallet login from the pairing code to a session that can sign, and ends what it
 * opened. `begin` cancels the attempt or session before it and returns the code once `pair` has
 * it; `approval` settles later, when `follow` hears from the wallet. Each attempt gathers the
 * topics of its pairing and session in one set. Signal, refusal, failure, `disconnect` and
 * `dispose` end it through the same `cancel`, while the client is shared between attempts.
 */
import { CodeError } from '../lib/index.ts'
import {
  type ApprovedSession,
  memoryStorage,
  type WalletClient,
  type WalletClientFactory,
  type WalletMetadata,
} from './wallet-client.ts'
import { accountOf, grantedChains, isRejection } from './wallet-session.ts'

export interface WalletOptions {
  readonly projectId: string
  readonly metadata: WalletMetadata
  /** More chains that the wallet may grant, such as "eip155:137". */
  readonly optionalChains: readonly string[]
  /** Which of the granted chains signing requests name. */
  readonly signRouteChain?: (evmChains: readonly number[]) => string
}

export interface WalletSession {
  readonly address: string
  readonly evmChains: readonly number[]
  readonly peerName?: string
  readonly provider: {
    request(request: { readonly method: string; readonly params?: unknown }): Promise<unknown>
  }
  disconnect(): Promise<void>
}

export type WalletApproval =
  | { readonly ok: true; readonly session: WalletSession }
  | { readonly ok: false; readonly reason: 'cancelled' | 'rejected' | 'failed' }

export interface WalletPairing {
  /** For the wallet to scan. */
  readonly uri: string
  /** Never fails. */
  readonly approval: Promise<WalletApproval>
  cancel(): Promise<void>
}

const DISCONNECT_TIMEOUT_MS = 8000
const DISCONNECTED = { code: 6000, message: 'User disconnected.' }
const MAINNET = 'eip155:1'

const asked = (chains: readonly string[]) => ({
  eip155: {
    methods: ['personal_sign', 'eth_signTypedData_v4'],
    chains: [...chains],
    events: ['chainChanged', 'accountsChanged'],
  },
})

/**
 * Tells the log the kind of error without its message: a `TypeError` gives that name, a thrown
 * string gives `string`.
 */
const nameOf = (error: unknown): string => (error instanceof Error ? error.name : typeof error)

/** Waits for the action no longer than this, and does not mind its failure. */
async function quietly(action: Promise<void>, ms: number): Promise<void> {
  // `late` can only resolve, so running out of time counts as an end; the action itself is not
  // stopped.
  const { promise: late, resolve } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, ms)
  try {
    await Promise.race([action, late])
  } catch (error) {
    console.warn('[desktop-wallet] disconnect_failed', { name: nameOf(error) })
  } finally {
    clearTimeout(timer)
  }
}

/** Pairs with a mobile wallet over WalletConnect: one attempt or session at a time. */
export function createWalletConnect(
  options: WalletOptions,
  load: () => Promise<WalletClientFactory>,
) {
  // Holds the promise, so attempts that begin while the client is being made share it.
  let client: Promise<WalletClient> | undefined
  let disposed = false
  let cancelCurrent: (() => Promise<void>) | undefined
  // Disconnects still running, those of former attempts included.
  const ending = new Set<Promise<void>>()

  async function createClient(): Promise<WalletClient> {
    try {
      const { projectId, metadata } = options
      const create = await load()
      return await create({
        projectId,
        metadata,
        storage: memoryStorage(),
        logger: 'silent', // even its errors quote wallets and name their sessions
        telemetryEnabled: false,
      })
    } catch (error) {
      client = undefined // the next attempt tries anew
      throw error
    }
  }

  // The state in here outlives the approval: the session's requests and its `disconnect` depend on
  // the same `cancelled` and `topics`.
  function createAttempt(signal: AbortSignal) {
    const outcome = Promise.withResolvers<WalletApproval>()
    const topics = new Set<string>()
    let own: WalletClient | undefined
    let cancelled = false
    let ended: Promise<unknown> = Promise.resolve()

    async function disconnectAll(): Promise<void> {
      // All disconnects start before one is awaited, and the set is emptied at once, so another
      // `cancel` ends only topics added since.
      const ends = [...topics].map(async (topic) =>
        own?.disconnect({ topic, reason: DISCONNECTED }),
      )
      topics.clear()
      await Promise.all(ends.map((end) => quietly(end, DISCONNECT_TIMEOUT_MS)))
    }

    /** May be called again, for a topic that turned up since. */
    async function cancel(): Promise<void> {
      cancelled = true
      signal.removeEventListener('abort', onAbort)
      // A later attempt may have taken the place already, and must stay cancellable.
      if (cancelCurrent === cancel) cancelCurrent = undefined
      // Changes nothing once the outcome is settled, so a `rejected` or `failed` from `follow`
      // stands.
      outcome.resolve({ ok: false, reason: 'cancelled' })
      const end = disconnectAll().finally(() => ending.delete(end))
      ending.add(end)
      // Joins the earlier ends to this one, so a repeated call waits for those too.
      ended = Promise.all([ended, end])
      await ended
    }

    const onAbort = () => void cancel()

    function sessionOf(approved: ApprovedSession, address: string): WalletSession {
      const evmChains = grantedChains(approved)
      // Fixed for the whole session: `[56, 1]` gives `eip155:56` and an empty list `eip155:1`,
      // unless the option chooses.
      const chainId = options.signRouteChain?.(evmChains) ?? `eip155:${evmChains[0] ?? 1}`
      return {
        address,
        evmChains,
        peerName: approved.peer?.metadata?.name,
        provider: {
          async request({ method, params = [] }) {
            if (cancelled || !own) throw new CodeError('ERR_WALLET_CANCELLED')
            return own.request({ topic: approved.topic, chainId, request: { method, params } })
          },
        },
        disconnect: cancel,
      }
    }

    async function follow(approval: () => Promise<ApprovedSession>): Promise<void> {
      try {
        const approved = await approval()
        // Added before the checks: a session without a usable account, or approved after a cancel,
        // is ended by the `cancel` at the bottom.
        topics.add(approved.topic)
        const address = accountOf(approved)
        if (address && !cancelled) {
          // From here the session belongs to the caller, and an abort must not end it.
          signal.removeEventListener('abort', onAbort)
          outcome.resolve({ ok: true, session: sessionOf(approved, address) })
          return
        }
        outcome.resolve({ ok: false, reason: 'failed' })
      } catch (error) {
        const rejected = isRejection(error)
        if (!cancelled) {
          console.warn('[desktop-wallet] connect_failed', { code: Object(error).code, rejected })
        }
        outcome.resolve({ ok: false, reason: rejected ? 'rejected' : 'failed' })
      }
      await cancel()
    }

    async function pair(): Promise<string> {
      try {
        client ??= createClient()
        own = await client
        // A cancel during the wait for the client stops here, before a pairing is opened.
        if (cancelled) throw new CodeError('ERR_WALLET_CANCELLED')
        const { uri, approval } = await own.connect({
          requiredNamespaces: asked([MAINNET]),
          ...(options.optionalChains.length > 0 && {
            optionalNamespaces: asked(options.optionalChains),
          }),
        })
        // `wc:p1@2?relay-protocol=irn` gives the topic `p1`. A version other than 2 gives none,
        // and the attempt fails below.
        const [, topic] = /^wc:([^@?]+)@2(?:$|\?)/.exec(uri ?? '') ?? []
        if (topic) topics.add(topic)
        // Started before the check, so that even an attempt about to fail has its late approval
        // ended and its rejection handled.
        void follow(approval)
        if (cancelled || !uri || !topic) throw new CodeError('ERR_WALLET_PAIRING')
        return uri
      } catch (error) {
        if (!cancelled) console.warn('[desktop-wallet] pairing_failed', { name: nameOf(error) })
        // If the attempt was cancelled while `connect` ran, this ends the pairing that came since.
        // It is not awaited, so the caller hears of the failure at once.
        void cancel()
        throw new CodeError('ERR_WALLET_PAIRING', { cause: error })
      }
    }

    signal.addEventListener('abort', onAbort)
    return { pair, cancel, approval: outcome.promise }
  }

  return {
    /** Takes the place of the attempt or session before it. The signal counts until the approval. */
    async begin(signal: AbortSignal): Promise<WalletPairing> {
      if (disposed) throw new CodeError('ERR_WALLET_DISPOSED')
      // An aborted signal raises no further event, so the listener of an attempt would miss it.
      if (signal.aborted) throw new CodeError('ERR_WALLET_PAIRING')
      // Not awaited, so a slow goodbye does not hold up the new code. The part that clears
      // `cancelCurrent` runs at once, before the new value is set.
      void cancelCurrent?.()
      const { pair, cancel, approval } = createAttempt(signal)
      // Set before `pair` is awaited, so that another `begin` or `dispose` can cancel an attempt
      // that has no code yet.
      cancelCurrent = cancel
      return { uri: await pair(), approval, cancel }
    },

    async dispose(): Promise<void> {
      // Comes first, so that no attempt begins while the ends are awaited.
      disposed = true
      await cancelCurrent?.()
      await Promise.all(ending)
      client = undefined
    },
  }
}
