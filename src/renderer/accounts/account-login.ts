import type { AccountsClient } from '../../bridge/accounts/index.ts'
import type { BridgeResult, ErrorCode } from '../../bridge/index.ts'
import type { ExternalLoginState, LoginChannel } from '../../bridge/login/index.ts'
import {
  bindExternalLogin,
  bindPairLogin,
  type ExternalLoginCommands,
  initialPairLoginView,
  type PairLoginView,
} from '../login/index.ts'
import { createStore } from '../state/index.ts'

export interface AccountLoginView {
  readonly pair: PairLoginView
  /** The way that the user has taken in place of the phone's code. */
  readonly channel?: LoginChannel
  readonly external: ExternalLoginState
}

interface AccountLoginOptions {
  api: AccountsClient['addIdentity']
  onComplete: () => void
  /** It was given up elsewhere, as when the user would rather stay with this account. */
  onDropped: () => void
  onFailure: (code: ErrorCode) => void
}

type Started = BridgeResult<{ readonly attemptId: string }>

const LOST = { ok: false, error: { code: 'ERR_LOGIN_COMMAND' } } as const

export type AccountLogin = ReturnType<typeof createAccountLogin>

/** Signs in to another account, or again to a saved one, while this one goes on. It begins at once. */
export function createAccountLogin(options: AccountLoginOptions) {
  const { api, onComplete, onDropped, onFailure } = options
  const { pairLogin, externalLogin } = api
  const view = createStore<AccountLoginView>({
    pair: initialPairLoginView,
    external: { phase: 'idle' },
  })
  let hasShownCode = false
  /** Chosen ways that are not yet under way. Until they are, what ends is an earlier one. */
  let beginning = 0
  let isClosed = false

  const pair = bindPairLogin(pairLogin, (next) => {
    view.update({ pair: next })
    const { phase } = next.state
    if (phase === 'authenticated') onComplete()
    if (phase === 'waiting-scan') hasShownCode = true
    // It leads back to this screen by itself, whereas another way to sign in keeps the code's place.
    if (next.screen === 'welcome' && hasShownCode) onDropped()
  })

  const external = bindExternalLogin(externalLogin, (next) => {
    const { external: before, channel } = view.get()
    view.update({ external: next })
    if (!channel || isClosed) return
    if (next.phase === 'completed') onComplete()
    if (next.phase === 'idle' && before.phase !== 'idle' && beginning === 0) onDropped()
  })

  async function showCode(): Promise<void> {
    view.update({ channel: undefined })
    pair.suspend()
    if (await external.leave()) await pair.start()
  }

  async function fail(code: ErrorCode): Promise<void> {
    console.warn('[desktop-accounts] login_command_failed', { code })
    onFailure(code)
    await showCode()
  }

  /** An attempt that begins only after the user has gone elsewhere is nobody's. */
  async function again(begin: Promise<Started>): Promise<Started> {
    const answer = await begin.catch(() => LOST)
    const isWanted = !isClosed && view.get().channel !== undefined
    if (answer.ok && !isWanted) externalLogin.cancel(answer.value.attemptId).catch(() => {})
    if (!answer.ok && isWanted && answer.error.code !== 'ERR_STALE_ATTEMPT') {
      await fail(answer.error.code)
    }
    return answer
  }

  const commands: ExternalLoginCommands = {
    retry: (attemptId) => again(externalLogin.retry(attemptId)),
    reauthorize: (attemptId) => again(externalLogin.reauthorize(attemptId)),
    reopenBrowser: (attemptId) => again(externalLogin.reopenBrowser(attemptId)),

    /** The page asks again, and says that the last try has failed. */
    async submitPassword(input) {
      const answer = await externalLogin.submitPassword(input).catch(() => LOST)
      const { external: shown } = view.get()
      if (answer.ok || isClosed || answer.error.code === 'ERR_STALE_ATTEMPT') return answer
      const { error } = answer
      console.warn('[desktop-accounts] login_command_failed', { code: error.code })
      if (shown.phase === 'password' && shown.attemptId === input.attemptId) {
        view.update({ external: { ...shown, prompt: { status: 'failed', error } } })
      }
      return answer
    },
  }

  void pair.start()

  return {
    view,
    commands,
    isAppleAvailable: externalLogin.channels.apple.available,
    refresh: pair.refresh,
    dismissFailure: pair.dismissFailure,
    showCode,

    async choose(channel: LoginChannel): Promise<void> {
      pair.suspend()
      view.update({ channel, external: { phase: 'idle' } })
      beginning++
      const isUnderWay = await external.start(channel)
      beginning--
      if (!isUnderWay && !isClosed) await fail('ERR_LOGIN_START')
    },

    close(): void {
      isClosed = true
      pair.dispose()
      if (view.get().external.phase !== 'completed') void external.leave()
      external.close()
    },
  }
}
