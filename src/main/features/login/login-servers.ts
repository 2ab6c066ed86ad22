/*
 * Serves a window's requests to sign in, by phone on one channel and by browser or wallet on
 * another. Both servers of a window share one counter of choices, and each ends the other's login
 * before it starts its own. Because that ending takes time, an external start checks afterwards
 * whether it is still wanted and whether the user is still signed out. Failures of the phone login
 * arrive as thrown codes, those of the external flow as returned answers, so the two are turned
 * into replies differently.
 */
import type { FlowSnapshot, SnapshotChange } from '../../../bridge/index.ts'
import {
  type PairLoginState,
  parseExternalLoginRequest,
  parsePairLoginRequest,
} from '../../../bridge/login/index.ts'
import type { DesktopOwner, OwnedCore } from '../../account/owner/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { WindowServer } from '../../ipc/index.ts'
import {
  createSubscriptionServer,
  failure,
  publicCode,
  type WindowFeature,
} from '../../ipc/index.ts'
import type { ExternalLoginFlow } from './external/external-login.ts'

/** The one sign-in by phone. Its failures are thrown with their codes. */
export interface PairLogin {
  getSnapshot(): FlowSnapshot<PairLoginState>
  subscribe(listener: (change: SnapshotChange<PairLoginState>) => void): () => void
  start(): Promise<{ readonly attemptId: string }>
  refresh(attemptId: string): Promise<{ readonly attemptId: string }>
  cancel(attemptId: string): Promise<void>
  /** Ends an attempt, because the user signs in another way. */
  leaveForExternal(): Promise<void>
}

/**
 * The servers may reset and drain the flow, but disposing of it is left to whoever made it.
 */
type ExternalLogin = Omit<ExternalLoginFlow, 'dispose' | 'isActivating' | 'isCompleted'>

export interface LoginPorts {
  readonly owner: Pick<DesktopOwner<OwnedCore>, 'ready' | 'session'>
  readonly pairLogin?: PairLogin
  /** The one sign-in through browser or wallet. Its failures are answers. */
  readonly externalLogin?: ExternalLogin
  removalPending(): boolean
}

/** Notes that the user has chosen a way to sign in, and gives what tells if that is still the last. */
type Choose = () => () => boolean

function createChoices(): Choose {
  // If Google draws 1 and the wallet then draws 2, Google's check compares 1 with 2 and says no,
  // while the wallet's says yes.
  let last = 0
  return () => {
    const choice = ++last
    return () => choice === last
  }
}

const createPairLoginServer = (
  { pairLogin, externalLogin, removalPending }: LoginPorts,
  choose: Choose,
) =>
  createSubscriptionServer({
    parse(raw) {
      // Thrown before the request is even parsed, so refresh and cancel are refused as well as
      // start.
      if (removalPending()) throw new DesktopSessionError('ERR_PAIR_ALREADY_AUTHENTICATED')
      return parsePairLoginRequest(raw)
    },
    subject: pairLogin && {
      // Called on the object each time, whereas subscribe is taken off it once and so must work
      // without "this".
      getSnapshot: () => ({ ok: true, value: pairLogin.getSnapshot() }),
      subscribe: pairLogin.subscribe,
      async execute(request) {
        if (request.operation !== 'start') {
          const { operation, attemptId } = request
          // The operation's name is also the method's name, so an operation added to the parser
          // needs a method of that name taking an attempt id.
          return { ok: true, value: await pairLogin[operation](attemptId) }
        }
        // The returned check is not needed here. Choosing only makes an external start that still
        // waits for the phone login find itself outdated.
        choose()
        externalLogin?.reset()
        // The new code is asked for only once the external flow has drained; without such a flow
        // both steps fall away.
        await externalLogin?.drain()
        return { ok: true, value: await pairLogin.start() }
      },
    },
    codes: [
      'ERR_PAIR_ATTEMPT',
      'ERR_PAIR_ALREADY_AUTHENTICATED',
      'ERR_PAIR_CONNECTION',
      'ERR_PAIR_CREATE',
      'ERR_DESKTOP_STOPPED',
    ],
    otherCode: 'ERR_PAIR_COMMAND',
    report: (code) => console.warn('[desktop-pair] request_failed', { code }),
  })

/** The window hears of every change from the start, without having asked. */
function createExternalLoginServer(
  flow: ExternalLogin,
  { owner, pairLogin, removalPending }: LoginPorts,
  choose: Choose,
  post: (change: unknown) => void,
): WindowServer {
  const release = flow.subscribe(post)

  function assertSignedOut(isCurrent = true): void {
    // The default suits the first check, made before any waiting. The later one passes in whether
    // the request is still current.
    if (isCurrent && owner.ready && owner.session().account === null) return
    throw new DesktopSessionError('ERR_STALE_SESSION')
  }

  async function serve(raw: unknown, current: () => boolean) {
    if (removalPending()) throw new DesktopSessionError('ERR_STALE_SESSION')
    const request = parseExternalLoginRequest(raw)
    // Answered before the check for an account, so the state stays readable while somebody is
    // signed in.
    if (request.operation === 'getSnapshot') return flow.getSnapshot()
    assertSignedOut()
    if (request.operation === 'submitPassword') return flow.submitPassword(request)
    if (request.operation !== 'start') return flow[request.operation](request.attemptId)
    // Drawn before the wait, so that the order of the user's choices counts and not the order in
    // which the waits end.
    const isWanted = choose()
    await pairLogin?.leaveForExternal() // takes long while a store is silent to what a phone granted
    // An account may have been signed in during the wait, so the earlier check no longer proves
    // anything.
    assertSignedOut(current())
    return isWanted() ? flow.start({ channel: request.channel }) : failure('ERR_STALE_ATTEMPT')
  }

  return {
    async handle(raw, _, current) {
      try {
        return await serve(raw, current)
      } catch (error) {
        // Only these two codes count as public; ERR_LOGIN_COMMAND is handed over for all others.
        const isPublic = (code: string) => ['ERR_IPC_ARGUMENT', 'ERR_STALE_SESSION'].includes(code)
        const code = publicCode(error, isPublic, 'ERR_LOGIN_COMMAND')
        console.warn('[desktop-login] command_failed', { code })
        return failure(code)
      }
    },
    // The subscription stays through a reset; dispose is what releases it.
    reset() {},
    dispose: release,
  }
}

export const createLoginFeature =
  (ports: LoginPorts): WindowFeature =>
  ({ post }) => {
    // One counter for both servers: with one each, neither would notice a choice made in the
    // other.
    const choose = createChoices()
    return {
      'pair-login': createPairLoginServer(ports, choose),
      ...(ports.externalLogin && {
        'external-login': createExternalLoginServer(ports.externalLogin, ports, choose, (change) =>
          post('external-login', change),
        ),
      }),
    }
  }
