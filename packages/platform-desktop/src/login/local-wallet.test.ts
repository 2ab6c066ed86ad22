import { startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createWalletConnect } from './index.ts'
import { startSignClient } from './sign-client.ts'

const projectId = 'a'.repeat(32)
const metadata = { name: 'test', description: '', url: 'https://example.org', icons: [] }

it('has the wallet of the local network sign, until its owner refuses', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  vi.stubGlobal('fetch', vi.fn().mockRejectedValue(new Error('offline')))
  onTestFinished(() => {
    vi.unstubAllGlobals()
  })
  const relayUrl = `ws://${net.loginProxy}`
  const connector = createWalletConnect(
    { projectId, metadata, optionalChains: ['eip155:137'] },
    async () => async (settings) => {
      const client = await startSignClient({ ...settings, relayUrl })
      onTestFinished(async () => {
        client.core.heartbeat.stop()
        await client.core.relayer.transportClose()
      })
      return client
    },
  )
  const { uri, approval } = await connector.begin(new AbortController().signal)
  await net.wallet.pair(uri)
  const approved = await approval
  if (!approved.ok) throw new Error(approved.reason)
  const { address, evmChains, provider } = approved.session
  const expected = `0x${Buffer.from(net.wallet.address).toString('hex')}`
  expect([address, evmChains]).toEqual([expected, [1, 137]])

  const request = { method: 'personal_sign', params: ['0xab', address] }
  expect(await provider.request(request)).toMatch(/^0x[0-9a-f]{128}(1b|1c)$/)
  await net.wallet.setAnswer('refuse')
  await expect(provider.request(request)).rejects.toMatchObject({ code: 4001 })
  await connector.dispose()
})
