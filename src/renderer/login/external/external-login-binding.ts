import type {
  ExternalLoginClient,
  ExternalLoginState,
  LoginChannel,
} from '../../../bridge/login/index.ts'
import { observeProductQuery } from '../../state/index.ts'

const IDLE: ExternalLoginState = { phase: 'idle' }

/**
 * Follows signing in with Google, Apple or a wallet. An attempt that runs already is taken over, and
 * one that nobody waits for any more is cancelled, even if it is only then that it begins.
 */
export function bindExternalLogin(
  api: ExternalLoginClient,
  receive: (state: ExternalLoginState) => void,
) {
  let state = IDLE
  /** What the last start has begun, which may be known before the first state of it. */
  let begun: string | undefined
  /** Raised by whatever makes earlier starts pointless. */
  let ticket = 0

  function show(next: ExternalLoginState): void {
    state = next
    receive(state)
  }

  const observation = observeProductQuery(api, {
    snapshot: ({ data }) => show(data),
    invalidated: () => show(IDLE),
    error: ({ code }) => console.warn('[desktop-login] external_subscription_failed', { code }),
  })

  /** Whatever comes of it, nobody looks at the attempt any more. */
  const cancel = (attemptId: string) => api.cancel(attemptId).catch(() => {})

  return {
    /** Gives false if this was refused and nothing else has been asked for since. */
    async start(channel: LoginChannel): Promise<boolean> {
      const current = ++ticket
      begun = undefined
      try {
        const result = await api.start({ channel })
        if (result.ok) {
          const { attemptId } = result.value
          if (current === ticket) begun = attemptId
          else void cancel(attemptId)
          return true
        }
        console.warn('[desktop-login] start_failed', { code: result.error.code })
      } catch (error) {
        console.warn('[desktop-login] start_failed', { message: String(error) })
      }
      return current !== ticket
    },

    /** Gives false if something else has been asked for before the attempt was at its end. */
    async leave(): Promise<boolean> {
      const current = ++ticket
      const attemptId = state.phase === 'idle' ? begun : state.attemptId
      begun = undefined
      if (attemptId !== undefined) await cancel(attemptId)
      return current === ticket
    },

    close(): void {
      ticket++
      observation.close()
    },
  }
}
