import {
  type AccountContextPort,
  type AppCore,
  type AppCorePorts,
  type AppLifecyclePort,
  createAppCore,
} from '@quorl/app-core/api'
import type { IdentityContext, SavedIdentity } from '@quorl/app-core/domains/identity/accounts'
import { AppCoreError, type ErrorCode } from '@quorl/app-core/lib'
import { tellCause } from '../../desktop/log/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import { type AccountChange, createDesktopOwner } from '../owner/index.ts'
import { createUnauthenticatedCore, type PlatformPorts } from './unauthenticated-core.ts'

/** One account, ready for its core. */
export interface PreparedAccount {
  readonly identity: SavedIdentity
  readonly ports: Pick<AppCorePorts, 'config' | 'log'> & Partial<AppCorePorts>
  /** Puts the account's data and messages onto the core. */
  attach?(core: AppCore, lifecycle: AppLifecyclePort | undefined): void | Promise<void>
  /** Releases what `attach` made. */
  close(): Promise<void>
}

/** Where accounts come from. It keeps the context in step with the account that it prepares. */
export interface LoginSource {
  readonly context: IdentityContext
  restore(signal: AbortSignal): Promise<string | null>
  prepare(did: string, signal: AbortSignal): Promise<PreparedAccount>
}

export type DesktopIdentity = ReturnType<typeof createDesktopIdentity>

function signOut(context: IdentityContext): void {
  context.assignAuth({ loggedIn: false, did: '' })
  context.setCurrentIdentity(null)
  context.emitAuth()
}

function assertDid(did: string | null): void {
  const isValid = did === null || /^did:vq:[0-9a-f]{32}$/.test(did)
  if (!isValid) throw new DesktopSessionError('ERR_IDENTITY_MISMATCH')
}

/** Whoever gets it decides by the code alone. */
function failure(event: string, code: ErrorCode, cause?: unknown): DesktopSessionError {
  tellCause(cause)
  console.warn(`[desktop-identity] ${event}`, { code })
  return new DesktopSessionError(code)
}

/** Builds the core of each account, and leads from one account to the next. */
export function createDesktopIdentity(ports: PlatformPorts, source?: LoginSource) {
  const owner = createDesktopOwner(build)
  /** Cancelled when another account is wanted than the one that is being prepared. */
  let preparation = new AbortController()
  let initializing: Promise<void> | undefined
  let stopping: Promise<void> | undefined
  let isInitialized = false
  let isLeaking = false

  function invalidate(): void {
    preparation.abort(new DesktopSessionError('ERR_STALE_SESSION'))
    preparation = new AbortController()
  }

  async function build(did: string | null): Promise<AppCore> {
    // What an account left behind might still write to it, under any other's eyes.
    if (isLeaking) throw new DesktopSessionError('ERR_IDENTITY_CLEANUP')
    if (did === null) {
      if (source?.context.auth().loggedIn) signOut(source.context)
      return createUnauthenticatedCore(ports)
    }
    if (!source) throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
    const { signal } = preparation
    let account: PreparedAccount
    try {
      account = await source.prepare(did, signal)
    } catch (error) {
      throw failure('prepare_failed', 'ERR_IDENTITY_PREPARE', error)
    }
    return assemble(did, account, source.context, signal)
  }

  async function assemble(
    did: string,
    { identity, ports: own, attach, close }: PreparedAccount,
    context: IdentityContext,
    signal: AbortSignal,
  ): Promise<AppCore> {
    let closing: Promise<void> | undefined
    const closeOnce = () => {
      closing ??= close().catch(() => {
        isLeaking = true
        throw failure('cleanup_failed', 'ERR_IDENTITY_CLEANUP')
      })
      return closing
    }
    const currentDid = () =>
      closing === undefined && context.currentIdentity() === did ? did : null
    const port: AccountContextPort = {
      currentDid,
      onChange: (listener) => context.subscribeCurrentIdentity(() => listener(currentDid())),
    }

    try {
      signal.throwIfAborted()
      const { loggedIn, did: signedIn } = context.auth()
      const isSame = identity.did === did && loggedIn && signedIn === did && currentDid() === did
      assertDid(did)
      if (!isSame) throw new DesktopSessionError('ERR_IDENTITY_MISMATCH')
      const core = createAppCore({ ...ports, ...own, account: port })
      core.addDisposer('desktop-identity', closeOnce)
      await attach?.(core, own.lifecycle ?? ports.lifecycle)
      return core
    } catch (error) {
      tellCause(error)
      await closeOnce()
      if (error instanceof DesktopSessionError) throw error
      // It names the part where the program is put together wrongly. Other texts may hold secrets.
      const message = error instanceof AppCoreError ? error.message : undefined
      console.warn('[desktop-identity] prepare_failed', { message })
      throw new DesktopSessionError('ERR_IDENTITY_PREPARE')
    }
  }

  /** A change like any other, so that a page that asks meanwhile waits for its end. */
  async function restore(): Promise<void> {
    const { signal } = preparation
    const select = async () => {
      const did = (await source?.restore(signal)) ?? null
      assertDid(did)
      return did
    }
    try {
      await owner.switchAccount({ select, signal })
      isInitialized = true
    } catch (error) {
      throw failure('initialize_failed', 'ERR_IDENTITY_INITIALIZE', error)
    }
  }

  /** Changes the credentials, such as in a sign-in, while no core is running. */
  async function transition(change: AccountChange): Promise<void> {
    if (!owner.ready) throw new DesktopSessionError('ERR_IDENTITY_NOT_READY')
    invalidate()
    await owner.switchAccount(change)
  }

  return {
    owner,

    /** Brings back the account that was signed in last. After a failure it can be tried again. */
    async initialize(): Promise<void> {
      if (stopping !== undefined) throw new DesktopSessionError('ERR_DESKTOP_STOPPED')
      if (isInitialized) return
      initializing ??= restore().finally(() => {
        initializing = undefined
      })
      await initializing
    },

    transition,

    /** Builds the account's core anew, which could not read what is stored here. */
    async reload(did: string): Promise<void> {
      if (owner.ready && owner.session().account === did) {
        const select = async () => did
        await transition({ select, rollback: select })
      }
    },

    async switchAccount(did: string | null): Promise<void> {
      if (stopping !== undefined) throw new DesktopSessionError('ERR_DESKTOP_STOPPED')
      if (!isInitialized) throw new DesktopSessionError('ERR_IDENTITY_NOT_READY')
      assertDid(did)
      if (did !== null && !source) throw new DesktopSessionError('ERR_CAPABILITY_UNAVAILABLE')
      if (owner.ready && owner.session().account === did) return
      invalidate()
      try {
        await owner.switchAccount(did)
      } catch {
        throw failure('switch_failed', 'ERR_IDENTITY_SWITCH')
      }
    },

    async stop(): Promise<void> {
      stopping ??= (async () => {
        invalidate()
        await Promise.all([owner.stop(), initializing?.catch(() => {})])
        if (source) signOut(source.context)
      })()
      await stopping
    },
  }
}
