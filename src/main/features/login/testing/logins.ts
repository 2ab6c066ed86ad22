/*
 * Stands in for the phone login and the external flow where only the order of calls matters. Both
 * write to one shared log, so a test can see how their steps interleave. Apart from cancelling by
 * phone, commands succeed with fixed values whatever they are given, and no real login runs.
 */
import type { FlowSnapshot, SnapshotChange } from '../../../../bridge/index.ts'
import type { ExternalLoginState, PairLoginState } from '../../../../bridge/login/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import type { LoginPorts, PairLogin } from '../login-servers.ts'

const session = { account: null, generation: 2 }
const started = { attemptId: 'a1' }

/** Both ways to sign in, which write down what is asked of them. */
export function createLogins() {
  const log: string[] = []
  const note =
    <T>(line: string, value: T) =>
    async (): Promise<T> => {
      log.push(line)
      return value
    }
  // Logs and answers synchronously with a success, as the external flow reports results by value
  // and not by throwing.
  const answer =
    <T>(line: string, value: T) =>
    () => {
      log.push(`external ${line}`)
      return { ok: true, value } as const
    }
  const listeners = new Set<(change: SnapshotChange<ExternalLoginState>) => void>()
  let revision = 0
  // Every read counts up, even though the data stays idle, so a revision tells which read a
  // snapshot came from.
  const read = (): FlowSnapshot<ExternalLoginState> => ({
    session,
    revision: ++revision,
    data: { phase: 'idle' },
  })
  const idle: FlowSnapshot<PairLoginState> = { session, revision: 0, data: { phase: 'idle' } }

  const pairLogin: PairLogin = {
    getSnapshot: () => idle,
    subscribe(listener) {
      log.push('pair subscribe')
      // The phone login delivers its state on subscribing; the external one below stays silent
      // until publish.
      listener({ kind: 'snapshot', snapshot: idle })
      return () => void log.push('pair release')
    },
    start: note('pair start', started),
    refresh: note('pair refresh', started),
    // Fails without writing to the log, so a refused cancel leaves no trace there.
    async cancel() {
      throw new DesktopSessionError('ERR_PAIR_ATTEMPT')
    },
    leaveForExternal: note('pair leave', undefined),
  }
  const externalLogin: NonNullable<LoginPorts['externalLogin']> = {
    channels: {
      google: { available: true },
      apple: { available: false, code: 'ERR_CAPABILITY_UNAVAILABLE' },
      wallet: { available: true },
    },
    getSnapshot: () => ({ ok: true, value: read() }),
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    start: answer('start', started),
    retry: answer('retry', started),
    reauthorize: answer('reauthorize', started),
    reopenBrowser: answer('reopenBrowser', started),
    submitPassword: answer('submitPassword', undefined),
    cancel: answer('cancel', undefined),
    reset: () => void log.push('external reset'),
    drain: note('external drain', undefined),
  }

  return {
    log,
    pairLogin,
    externalLogin,
    listeners,
    publish() {
      // Reads anew for each listener, so two listeners would get consecutive revisions.
      for (const listener of listeners) listener({ kind: 'snapshot', snapshot: read() })
    },
  }
}
