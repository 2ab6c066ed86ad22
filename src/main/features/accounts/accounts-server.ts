/*
 * Serves one window's requests about the accounts and the sign-ins that it starts from the
 * settings. `handle` parses a request and `serve` binds the window to its session, then passes
 * account requests to the shared flow and login requests to the current visit. There is one visit
 * at a time, created in a serial queue and replaced when another target is asked for. When the
 * session changes or the window is reset, `forget` ends the visit, tells the page that its data is
 * invalid and outdates the requests still under way.
 */
import type { AppCore } from '@quorl/app-core/api'
import { createSerialQueue } from '@quorl/app-core/lib'
import {
  type AccountsEvent,
  type AccountsRequest,
  parseAccountsRequest,
} from '../../../bridge/accounts/index.ts'
import { type BridgeResult, type DesktopSession, sameSession } from '../../../bridge/index.ts'
import type { DesktopOwner } from '../../account/owner/index.ts'
import { DONE, failure, type WindowServer } from '../../ipc/index.ts'
import type { SettingsLogin, SettingsVisit } from '../login/index.ts'
import type { AccountsFlow } from './accounts-flow.ts'
import { accountsCode, refuse } from './failures.ts'

export interface AccountsServerPorts {
  readonly owner: DesktopOwner<AppCore>
  readonly flow: AccountsFlow
  settingsLogin(visit: SettingsVisit): SettingsLogin
}

type LoginRequest = Extract<AccountsRequest, { area: 'pair' | 'external' }>

/** A visit to sign in, to a saved account if there is a target. */
interface Visit {
  readonly target?: string
  readonly login: SettingsLogin
  readonly stopExternal: () => void
  stopPair(): void
}

const nothing = () => {}
const done = <T>(value: T): BridgeResult<T> => ({ ok: true, value })

/** One window's way to the saved accounts, and to sign in to another one meanwhile. */
export function createAccountsServer(
  { owner, flow, settingsLogin }: AccountsServerPorts,
  send: (event: AccountsEvent) => void,
): WindowServer {
  const inTurn = createSerialQueue()
  // Logins that are still being disposed of. Each takes itself out when it is done, and a new
  // visit waits until none is left.
  const closing = new Set<Promise<void>>()
  let session: DesktopSession | undefined
  let visit: Visit | undefined
  let isDisposed = false
  /** Raised whenever the session is forgotten: what was asked before gets no answer any more. */
  let endings = 0

  function endVisit(): void {
    if (!visit) return
    const { login, stopExternal, stopPair } = visit
    // Cleared before anything is stopped, so a call that comes in meanwhile does not find a visit
    // that is already ending.
    visit = undefined
    stopExternal()
    stopPair()
    const end = login
      .dispose()
      .catch(() => console.warn('[desktop-accounts] login_cleanup_failed'))
      .finally(() => closing.delete(end))
    closing.add(end)
  }

  function forget(): void {
    const left = session
    session = undefined
    // Raised before the visit ends, so a request that resumes from an await fails its
    // `assertCurrent`.
    endings++
    endVisit()
    if (left) send({ session: left, area: 'accounts', change: { kind: 'invalidated' } })
  }

  const releases = [
    owner.onChange(() => {
      // The owner also reports changes that keep the session; those must not end the visit.
      if (!session || sameSession(session, owner.session())) return
      forget()
    }),
    flow.subscribe((change) => {
      if (!session || change.kind !== 'snapshot') return
      // The flow serves all windows, so a snapshot can belong to a session that this window does
      // not show.
      if (!sameSession(change.snapshot.session, session)) return
      send({ session, area: 'accounts', change })
    }),
  ]

  /** The visit that is meant, which begins with the first request for its target. */
  async function visitFor(
    { target, session: origin, request }: LoginRequest,
    assertCurrent: () => void,
  ): Promise<Visit> {
    assertCurrent()
    if (visit && visit.target === target) return visit
    // Any other operation refers to an attempt in a visit that is gone. Refusing it keeps a late
    // `cancel` from replacing the visit now open.
    const mayBegin = ['getSnapshot', 'start', 'subscribe'].includes(request.operation)
    if (!mayBegin) refuse('ERR_STALE_ATTEMPT')
    // Resolved before `endVisit`, so an unknown target is refused without ending the visit that is
    // open.
    const expectedDid = target === undefined ? undefined : flow.resolve(target)
    if (target !== undefined && expectedDid === undefined) refuse('ERR_ACCOUNT_UNKNOWN')
    endVisit()
    // The old login has to be cleaned up before a new one begins. That takes time, so the request
    // is checked once more afterwards.
    await Promise.all(closing)
    assertCurrent()
    const login = settingsLogin({ origin, expectedDid, flow })
    const stopExternal = login.externalLogin.subscribe((change) =>
      send({ session: origin, area: 'external', target, change }),
    )
    visit = { target, login, stopExternal, stopPair: nothing }
    return visit
  }

  async function servePair(
    current: Visit,
    { target, session, request }: Extract<LoginRequest, { area: 'pair' }>,
  ): Promise<BridgeResult<unknown>> {
    const { pairLogin } = current.login
    switch (request.operation) {
      case 'getSnapshot':
        return done(pairLogin.getSnapshot())
      case 'start':
        return done(await pairLogin.start())
      case 'subscribe':
      case 'unsubscribe':
        // Both operations first drop the earlier subscription, so subscribing twice does not send
        // each change twice.
        current.stopPair()
        current.stopPair =
          request.operation === 'unsubscribe'
            ? nothing
            : pairLogin.subscribe((change) => send({ session, area: 'pair', target, change }))
        return DONE
      default:
        return done(await pairLogin[request.operation](request.attemptId))
    }
  }

  async function serveExternal(
    { login: { externalLogin } }: Visit,
    { request }: Extract<LoginRequest, { area: 'external' }>,
  ): Promise<BridgeResult<unknown>> {
    switch (request.operation) {
      case 'getSnapshot':
        return externalLogin.getSnapshot()
      case 'start':
        return externalLogin.start(request)
      case 'submitPassword':
        return externalLogin.submitPassword(request)
      default:
        return externalLogin[request.operation](request.attemptId)
    }
  }

  async function serve(asked: AccountsRequest, isCurrent: () => boolean) {
    if (!isCurrent() || isDisposed) refuse('ERR_IPC_CALLER')
    owner.assertSession(asked.session)
    if (session && !sameSession(session, asked.session)) forget()
    session = asked.session
    // Taken after the possible `forget` above, which raises the count itself. If that call moves
    // `endings` from 4 to 5, this request starts at 5 and is not outdated by its own arrival.
    const began = endings
    function assertCurrent(): void {
      if (began !== endings || !isCurrent() || isDisposed) refuse('ERR_IPC_CALLER')
      owner.assertSession(asked.session)
    }

    if (asked.area === 'accounts') {
      const { request } = asked
      if (request.operation === 'execute') {
        // Returned without `assertCurrent`: a switch that succeeds ends the session that asked for
        // it, and the check would turn its receipt into a refusal.
        return flow.execute(asked.session, request.requestId, request.command)
      }
      const snapshot = await flow.refresh(asked.session)
      assertCurrent()
      return done(snapshot)
    }
    // In turn, so that two requests for the same target arriving together share one visit and do
    // not each create a login.
    const found = await inTurn(() => visitFor(asked, assertCurrent))
    // Between the end of the queued step and this line, another request may have replaced the
    // visit or `forget` may have ended it.
    if (found !== visit) refuse('ERR_STALE_ATTEMPT')
    assertCurrent()
    return asked.area === 'pair' ? servePair(found, asked) : serveExternal(found, asked)
  }

  return {
    async handle(raw, _, isCurrent) {
      try {
        // The `await` matters: without it a rejected request would bypass this `catch` and not
        // become a failure answer.
        return await serve(parseAccountsRequest(raw), isCurrent)
      } catch (error) {
        return failure(accountsCode(error))
      }
    },

    reset: forget,

    async dispose() {
      // Set first, so that requests still waiting in the queue are refused when their turn comes
      // and begin no new visit.
      isDisposed = true
      forget()
      for (const release of releases) release()
      // Goes through the queue to let a running step finish, and then waits for the logins that
      // are still closing.
      await inTurn(() => Promise.all(closing))
    },
  }
}
