/*
 * Drives an external login through its first step without a provider. Starting, retrying,
 * reauthorizing and reopening share `begin`, which logs the request, numbers a new attempt and
 * publishes a waiting state. Later phases come from the test, through the query methods spread
 * into the result.
 */
import type { DesktopSession } from '../../bridge/index.ts'
import type {
  ExternalLoginClient,
  ExternalLoginState,
  LoginChannel,
} from '../../bridge/login/index.ts'
import { fakeQuery } from './fake-query.ts'

const available = { available: true } as const

/** Gets as far as the provider's page or the wallet's code; a test publishes what comes next. */
export function fakeExternalLogin(session: DesktopSession) {
  const query = fakeQuery<ExternalLoginState>(session, { phase: 'idle' })
  const asked: string[] = []
  let attempts = 0

  async function begin(name: string, channel: LoginChannel) {
    asked.push(name)
    // Counts up before use, so the first attempt is `external-1`, and a retry of it becomes
    // `external-2`.
    const attemptId = `external-${++attempts}`
    const expiresAt = Date.now() + 120_000
    query.publish(
      channel === 'wallet'
        ? { phase: 'wallet-connecting', attemptId, channel, expiresAt }
        : { phase: 'awaiting-browser', attemptId, channel, expiresAt },
    )
    return { ok: true, value: { attemptId } } as const
  }

  // The log keeps the old attempt id, as in `retry external-1`, while `begin` issues a new one. An
  // idle state carries no channel, hence the fallback to Google.
  const again = (name: string) => (attemptId: string) => {
    const state = query.get()
    return begin(`${name} ${attemptId}`, state.phase === 'idle' ? 'google' : state.channel)
  }

  const client: ExternalLoginClient = {
    channels: { google: available, wallet: available, apple: available },
    getSnapshot: query.getSnapshot,
    subscribe: query.subscribe,
    start: ({ channel }) => begin(`start ${channel}`, channel),
    retry: again('retry'),
    reauthorize: again('reauthorize'),
    reopenBrowser: again('reopen'),
    async submitPassword({ password }) {
      asked.push(`password ${password}`)
      return { ok: true, value: undefined }
    },
    async cancel(attemptId) {
      asked.push(`cancel ${attemptId}`)
      // Returns to idle whichever attempt id is passed.
      query.publish({ phase: 'idle' })
      return { ok: true, value: undefined }
    },
  }
  return { client, ...query, asked }
}
