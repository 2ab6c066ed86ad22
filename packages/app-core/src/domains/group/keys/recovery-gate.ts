import type { ServerClock } from '../../../gateways/index.ts'

export const GROUP_KEY_RECOVERY_RETRY_MS = 20_000

export type GroupKeyRecoveryGate = ReturnType<typeof createRecoveryGate>

/**
 * Spaces what is done about missing keys. Every message without its key asks for it, so whoever
 * comes during a run shares it, and whoever comes soon after its start does nothing.
 */
export function createRecoveryGate(
  { serverTimeNow }: Pick<ServerClock, 'serverTimeNow'>,
  retryMs = GROUP_KEY_RECOVERY_RETRY_MS,
) {
  const running = new Map<string, Promise<void>>()
  const startedAt = new Map<string, number>()

  return {
    async run(key: string, recover: () => Promise<void>): Promise<void> {
      const current = running.get(key)
      if (current !== undefined) return current
      const now = serverTimeNow()
      const last = startedAt.get(key) ?? Number.NEGATIVE_INFINITY
      // A clock that was set back holds nothing up.
      if (Math.abs(now - last) < retryMs) return
      startedAt.set(key, now)
      const run = Promise.resolve()
        .then(recover)
        .finally(() => {
          if (running.get(key) === run) running.delete(key)
        })
      running.set(key, run)
      return run
    },

    /** Lets the next one start at once. */
    clear: (key: string): void => void startedAt.delete(key),

    reset(): void {
      running.clear()
      startedAt.clear()
    },
  }
}
