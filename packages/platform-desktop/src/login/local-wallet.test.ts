/*
 * Takes the wallet connector through pairing, signing and a refusal against a wallet in a local
 * network, with no mocks in this test.
 */
import { expect, it } from 'vitest'
import { createWalletConnect } from './index.ts'
import { PROJECT, walletNetwork } from './testing/wallet-network.ts'

it('has the wallet of the local network sign, until its owner refuses', async () => {
  const { net, startClient } = await walletNetwork()
  const connector = createWalletConnect(
    { ...PROJECT, optionalChains: ['eip155:137'] },
    async () => startClient,
  )
  const { uri, approval } = await connector.begin(new AbortController().signal)
  // `approval` settles once the wallet has paired, so it is awaited after this call.
  await net.wallet.pair(uri)
  const approved = await approval
  if (!approved.ok) throw new Error(approved.reason)
  const { address, evmChains, provider } = approved.session
  const expected = `0x${Buffer.from(net.wallet.address).toString('hex')}`
  expect([address, evmChains]).toEqual([expected, [1, 137]])

  const request = { method: 'personal_sign', params: ['0xab', address] }
  // 65 bytes in hex: 64 of signature, then a recovery byte of 27 or 28.
  expect(await provider.request(request)).toMatch(/^0x[0-9a-f]{128}(1b|1c)$/)
  await net.wallet.setAnswer('refuse')
  // 4001 is the code by which Ethereum providers report a refusal by the user.
  await expect(provider.request(request)).rejects.toMatchObject({ code: 4001 })
  await connector.dispose()
})
