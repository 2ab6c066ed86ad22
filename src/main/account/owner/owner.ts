import { createListeners, createSerialQueue } from '@quorl/app-core/lib'
import { type DesktopSession, sameSession } from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'

/** What the owner itself asks of a core. Everybody else gets the core as it is. */
export interface OwnedCore {
  start(): void
  stop(): Promise<void>
}

/** A change of credentials, made while no account's core is running. */
export interface AccountChange {
  /** Answers whose core comes next. */
  select(): Promise<string | null>
  /** Undoes it after a failure, and answers whose core comes back. Without it, none does. */
  rollback?(): Promise<string | null>
  readonly signal?: AbortSignal
  /** Lets the page keep what it shows until the next core is there. */
  readonly deferInvalidation?: boolean
}

export type DesktopOwner<Core extends OwnedCore> = ReturnType<typeof createDesktopOwner<Core>>

/**
 * Holds the one running account core. Requests name the session that they were made for and run one
 * after another; none ever meets the core of another session, or one that is being stopped.
 */
export function createDesktopOwner<Core extends OwnedCore>(
  build: (account: string | null) => Promise<Core>,
) {
  const enqueue = createSerialQueue()
  const listeners = createListeners<[]>(() =>
    console.warn('[desktop] owner_listener_failed', { code: 'ERR_LISTENER' }),
  )
  let core: Core | undefined
  let account: string | null = null
  let generation = 0
  let ready = false
  let stopped = false

  const isCurrent = (ticket: number) => !stopped && ticket === generation

  async function inTurn<T>(work: () => T | Promise<T>): Promise<T> {
    try {
      return await enqueue(work)
    } catch (error) {
      console.warn('[desktop] owner_operation_failed', { code: 'ERR_OWNER_OPERATION' })
      throw error
    }
  }

  function coreOf(expected: DesktopSession): Core {
    if (stopped) throw new DesktopSessionError('ERR_DESKTOP_STOPPED')
    if (!ready || !core || !sameSession(expected, { account, generation })) {
      throw new DesktopSessionError('ERR_STALE_SESSION')
    }
    return core
  }

  /** One that cannot be stopped may still write to its account, so no other may follow it. */
  async function stopCore(leaving: Core): Promise<void> {
    try {
      await leaving.stop()
    } catch (error) {
      stopped = true
      throw error
    }
  }

  async function stopCurrent(): Promise<void> {
    const leaving = core
    core = undefined
    if (leaving) await stopCore(leaving)
  }

  /** Answers whether the core was still wanted once it was built. */
  async function install(target: string | null, ticket: number, signal?: AbortSignal) {
    account = target
    const candidate = await build(target)
    if (!isCurrent(ticket)) {
      await stopCore(candidate)
      return false
    }
    try {
      signal?.throwIfAborted()
      candidate.start()
    } catch (error) {
      await stopCore(candidate)
      throw error
    }
    core = candidate
    ready = true
    listeners.emit()
    return true
  }

  async function change({ select, rollback, signal }: AccountChange, ticket: number) {
    if (!isCurrent(ticket)) throw new DesktopSessionError('ERR_STALE_SESSION')
    try {
      signal?.throwIfAborted()
      const selected = await select()
      signal?.throwIfAborted()
      const isInstalled = isCurrent(ticket) && (await install(selected, ticket, signal))
      if (!isInstalled) throw new DesktopSessionError('ERR_STALE_SESSION')
    } catch (error) {
      if (rollback) {
        const fallback = await rollback()
        if (isCurrent(ticket)) await install(fallback, ticket)
      }
      throw error
    }
  }

  return {
    session: (): DesktopSession => ({ account, generation }),

    get ready(): boolean {
      return ready && !stopped
    },

    /** Tells when a switch begins, when a core is installed and when the owner stops. */
    onChange: listeners.add,

    assertSession(expected: DesktopSession): void {
      coreOf(expected)
    },

    /** For what needs no waiting. The second look finds a session that the reading itself ended. */
    readLocal<T>(expected: DesktopSession, read: (core: Core) => T): T {
      const value = read(coreOf(expected))
      coreOf(expected)
      return value
    },

    /** During a switch it waits, and binds to the account that the switch brings. */
    connect<T>(expected: number, read: (core: Core, session: DesktopSession) => T | Promise<T>) {
      return inTurn(() => {
        const session = { account, generation: expected }
        return read(coreOf(session), session)
      })
    },

    use<T>(expected: DesktopSession, work: (core: Core) => Promise<T>): Promise<T> {
      return inTurn(async () => {
        const value = await work(coreOf(expected))
        coreOf(expected)
        return value
      })
    },

    async switchAccount(next: string | null | AccountChange): Promise<void> {
      if (stopped) throw new DesktopSessionError('ERR_DESKTOP_STOPPED')
      if (ready && next === account) return
      const ticket = ++generation
      ready = false
      const isChange = typeof next === 'object' && next !== null
      if (!isChange || !next.deferInvalidation) listeners.emit()
      await inTurn(async () => {
        await stopCurrent()
        if (isChange) await change(next, ticket)
        else if (isCurrent(ticket)) await install(next, ticket)
      })
    },

    async stop(): Promise<void> {
      if (!stopped) {
        stopped = true
        ready = false
        generation++
        listeners.emit()
      }
      await inTurn(async () => {
        await stopCurrent()
        listeners.clear()
      })
    },
  }
}
