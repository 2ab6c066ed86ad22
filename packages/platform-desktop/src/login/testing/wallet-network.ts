/*
 * Gives a test its own service network, and clients whose relay address leads to that network's
 * login proxy. Each step registers its cleanup with the running test, so these functions have to
 * be called while one runs.
 */
import { startServiceNetwork } from '@quorl/dev-network'
import { onTestFinished, vi } from 'vitest'
import { startSignClient } from '../sign-client.ts'

type Settings = Parameters<typeof startSignClient>[0]

export const PROJECT = {
  projectId: 'a'.repeat(32),
  metadata: { name: 'test', description: '', url: 'https://example.org', icons: [] },
}

/** A network of its own for wallets and who asks them. Nothing of it reaches the internet. */
export async function walletNetwork() {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  vi.stubGlobal('fetch', vi.fn().mockRejectedValue(new Error('offline')))
  onTestFinished(() => {
    vi.unstubAllGlobals()
  })
  const relayUrl = `ws://${net.loginProxy}`

  return {
    net,
    async startClient(settings: Settings) {
      // `relayUrl` comes last, so that it wins over one in the settings.
      const client = await startSignClient({ ...settings, relayUrl })
      onTestFinished(async () => {
        client.core.heartbeat.stop()
        await client.core.relayer.transportClose()
      })
      return client
    },
  }
}
