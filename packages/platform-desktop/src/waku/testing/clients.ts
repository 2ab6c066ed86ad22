import { startServiceNetwork } from '@quorl/dev-network'
import { onTestFinished, vi } from 'vitest'
import { createDesktopWaku, type DesktopWakuOptions } from '../index.ts'

/** For real sockets on a busy machine: only a failing test waits that long. */
export const eventually = <T>(check: () => T) =>
  vi.waitFor(check, { timeout: 30_000, interval: 10 })

export async function startNetwork(relays = 1) {
  const net = await startServiceNetwork({ relays })
  onTestFinished(net.close)
  return net
}

export function memorySecrets(stored: Record<string, string> = {}) {
  return {
    stored,
    get: async (key: string) => stored[key] ?? null,
    async set(key: string, value: string) {
      stored[key] = value
    },
  }
}

/** A client with a name of its own, which is gone after the test. */
export function createClient(options: Partial<DesktopWakuOptions>) {
  const waku = createDesktopWaku({ secureStorage: memorySecrets(), ...options })
  onTestFinished(waku.disconnect)
  return waku
}
