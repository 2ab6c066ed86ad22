/*
 * Runs the wallet login against the real WalletConnect library. The first test plays both sides
 * over a local network: it pairs two clients, signs, and ends the session from the desktop's side.
 * The second gives an attempt up and lets the code's lifetime pass on faked timers; the third
 * counts the connections to a relay that hangs up at once.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createWalletConnect } from './index.ts'
import { startSignClient } from './sign-client.ts'
import { PROJECT, walletNetwork } from './testing/wallet-network.ts'

/** After that long the library fails where somebody still waits for a wallet. */
const CODE_EXPIRY_MS = 5 * 60_000
const ADDRESS = '0x52908400098527886E0F7030069857D2E4169EE7'

/** As the library does by itself, a second after its start, with what it has not finished. */
function readTwice({ core }: Awaited<ReturnType<typeof startSignClient>>): void {
  const { events } = core.relayer
  const read = new Set<unknown>()
  events.on('relayer_message', (message) => {
    // Ends the echo: the message emitted again is the same value, so it is found in the set and
    // goes no further.
    if (read.has(message)) return
    read.add(message)
    events.emit('relayer_message', message)
  })
}

it('pairs with a wallet, has it sign, and says goodbye', async () => {
  const { startClient } = await walletNetwork()
  const wallet = await startClient({ ...PROJECT, customStoragePrefix: 'wallet' })
  wallet.on('session_proposal', async ({ id }) => {
    // There is no `chains` here: the two accounts name chains 1 and 137, which the test expects as
    // `evmChains`.
    const eip155 = {
      accounts: [`eip155:1:${ADDRESS}`, `eip155:137:${ADDRESS}`],
      methods: ['personal_sign', 'eth_signTypedData_v4'],
      events: ['chainChanged', 'accountsChanged'],
    }
    await wallet.approve({ id, namespaces: { eip155 } })
  })
  wallet.on('session_request', async ({ id, topic, params }) => {
    const result = `signed ${params.request.params[0]} on ${params.chainId}`
    await wallet.respond({ topic, response: { id, jsonrpc: '2.0', result } })
  })
  // Listens before there is a session, so that its goodbye cannot be missed.
  const left = new Promise((done) => wallet.on('session_delete', done))

  const connector = createWalletConnect(
    { ...PROJECT, optionalChains: ['eip155:137'] },
    async () => startClient,
  )
  const { uri, approval } = await connector.begin(new AbortController().signal)
  await wallet.pair({ uri })
  const approved = await approval
  if (!approved.ok) throw new Error(approved.reason)
  const { session } = approved
  expect(session).toMatchObject({ address: ADDRESS, evmChains: [1, 137], peerName: 'test' })

  const request = { method: 'personal_sign', params: ['0xab', ADDRESS] }
  // The request names no chain; the session adds the first granted one, which the wallet puts into
  // its answer.
  expect(await session.provider.request(request)).toBe('signed 0xab on eip155:1')
  // From here the wallet hears the goodbye of `dispose` twice. The second must not raise an error
  // that nobody handles, which vitest would report.
  readTwice(wallet)
  await connector.dispose()
  await left
  await expect(session.provider.request(request)).rejects.toThrow('ERR_WALLET_CANCELLED')
})

it('awaits nobody any more once the attempt is given up', async () => {
  const { startClient } = await walletNetwork()
  const connector = createWalletConnect(
    { ...PROJECT, optionalChains: [] },
    async () => (settings) => startClient({ ...settings, customStoragePrefix: 'given up' }),
  )
  // Sockets, intervals and dates keep to real time; only timeouts are moved by hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { approval, cancel } = await connector.begin(new AbortController().signal)
  const end = cancel()
  expect(await approval).toEqual({ ok: false, reason: 'cancelled' })
  await end
  // Nothing is expected here: a rejection without a handler during these five minutes would make
  // vitest fail the run.
  await vi.advanceTimersByTimeAsync(CODE_EXPIRY_MS)
})

it('asks a relay that hangs up no more than once at a time', async () => {
  let tries = 0
  const relay = createServer((socket) => {
    tries += 1
    socket.destroy()
  }).listen(0, '127.0.0.1')
  onTestFinished(async () => {
    await relay[Symbol.asyncDispose]()
  })
  await once(relay, 'listening')
  const { port } = relay.address() as AddressInfo
  const relayUrl = `ws://127.0.0.1:${port}`
  const client = await startSignClient({
    ...PROJECT,
    relayUrl,
    customStoragePrefix: 'alone',
    logger: 'silent',
  })
  onTestFinished(() => client.core.heartbeat.stop())
  const topic = 'a'.repeat(64)
  const { storageKey } = Object(client.core.relayer.subscriber)
  const subscription = { id: topic, topic, relay: { protocol: 'irn' } }
  await client.core.storage.setItem(storageKey, [subscription])

  // The request itself may fail; what counts is the connections that it causes.
  client.core.relayer.request({ method: 'irn_subscribe', params: { topic } }).catch(() => {})
  // A second try shows that the client does not give up; fewer than four, read right afterwards,
  // shows that the tries do not pile up.
  await vi.waitFor(() => expect(tries).toBeGreaterThan(1), 5000)
  expect(tries).toBeLessThan(4)
})
