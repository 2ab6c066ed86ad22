/*
 * Drives the wallet connector with a mocked client, where the test decides when and how the wallet
 * answers. `setUp` collects the pending approvals in the order of their pairings, and `ended`
 * lists the disconnected topics in the order of the calls. Tests settle an approval, then compare
 * the outcome and those topics, which shows whether a pairing or session was left open.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createWalletConnect, type WalletClient, type WalletOptions } from './index.ts'

const ADDRESS = `0x${'Ab'.repeat(20)}`
const OPTIONS: WalletOptions = {
  projectId: 'a'.repeat(32),
  metadata: { name: 'Quorl', description: '', url: '', icons: [] },
  optionalChains: [],
}

afterEach(() => vi.useRealTimers())

type Approved = Awaited<ReturnType<Awaited<ReturnType<WalletClient['connect']>>['approval']>>

const approved = (eip155: Approved['namespaces'][string], topic = 's1'): Approved => ({
  topic,
  namespaces: { eip155 },
})
const ETHEREUM = approved({ accounts: [`eip155:1:${ADDRESS}`] })

/** A client whose pairings are p1, p2 and so on; the test answers for the wallet. */
function setUp(options = OPTIONS) {
  const approvals: PromiseWithResolvers<Approved>[] = []
  const client = {
    connect: vi.fn<WalletClient['connect']>(async () => {
      const approval = Promise.withResolvers<Approved>()
      // `push` returns the new length, so the first pairing is p1 while its approval lies at index
      // 0.
      const number = approvals.push(approval)
      return { uri: `wc:p${number}@2?relay-protocol=irn`, approval: () => approval.promise }
    }),
    request: vi.fn<WalletClient['request']>(async () => 'signature'),
    disconnect: vi.fn<WalletClient['disconnect']>(async () => {}),
  }
  const create = vi.fn(async (): Promise<WalletClient> => client)
  // The loader hands out the same `create` each time, so its calls count the clients that were
  // made.
  const connector = createWalletConnect(options, async () => create)
  const begin = (signal = new AbortController().signal) => connector.begin(signal)
  const ended = () => client.disconnect.mock.calls.map(([{ topic }]) => topic)
  return { connector, begin, client, create, approvals, ended }
}

// The first row keeps its order, so signing names 56. In the second, the repeated 137 counts once,
// and 0 and `x` are dropped as no positive whole numbers.
it.each([
  [
    'granted chains',
    { accounts: [`eip155:1:${ADDRESS}`], chains: ['eip155:56', 'eip155:1'] },
    [56, 1],
  ],
  [
    'accounts alone',
    { accounts: ['137', '137', '0', 'x'].map((id) => `eip155:${id}:${ADDRESS}`) },
    [137],
  ],
])('knows the chains by %s, and signs on the first', async (_, namespace, chains) => {
  const { begin, approvals, client } = setUp()
  const { approval } = await begin()
  approvals[0].resolve(approved(namespace))
  const result = await approval
  expect(result).toMatchObject({ ok: true, session: { address: ADDRESS, evmChains: chains } })
  if (result.ok) await result.session.provider.request({ method: 'personal_sign' })
  // The request left `params` out; the client gets an empty list.
  expect(client.request).toHaveBeenCalledWith({
    topic: 's1',
    chainId: `eip155:${chains[0]}`,
    request: { method: 'personal_sign', params: [] },
  })
})

it('asks for the main chain, and for others where it may', async () => {
  const plain = setUp()
  await plain.begin()
  // Without optional chains the key is absent, not merely undefined.
  expect(Object.keys(plain.client.connect.mock.calls[0][0])).toEqual(['requiredNamespaces'])
  const more = setUp({ ...OPTIONS, optionalChains: ['eip155:56'] })
  await more.begin()
  expect(more.client.connect.mock.calls[0][0]).toMatchObject({
    requiredNamespaces: { eip155: { chains: ['eip155:1'] } },
    optionalNamespaces: { eip155: { chains: ['eip155:56'] } },
  })
})

// An answer with a topic is an approval whose account is of no use; one without is what the
// approval fails with.
it.each([
  ['a refusal by code', { code: 5000 }, 'rejected'],
  ['a refusal in words', new Error('User declined.'), 'rejected'],
  ['another failure', new Error('expired'), 'failed'],
  ['no account', approved({ accounts: [] }), 'failed'],
  ['no address', approved({ accounts: ['eip155:1:0x12'] }), 'failed'],
])('tells %s, and leaves nothing open', async (_, answer, reason) => {
  const { begin, approvals, ended } = setUp()
  const { approval } = await begin()
  if ('topic' in answer) approvals[0].resolve(answer)
  else approvals[0].reject(answer)
  expect(await approval).toEqual({ ok: false, reason })
  // A failed approval leaves only the pairing p1 to end. An approval has opened the session s1 as
  // well, even if its account is useless, so both must go.
  expect(ended()).toEqual('topic' in answer ? ['p1', 's1'] : ['p1'])
})

it('gives up an attempt for the next one, even if it is approved too late', async () => {
  const { begin, approvals, ended } = setUp()
  const first = await begin()
  const second = await begin()
  expect(await first.approval).toEqual({ ok: false, reason: 'cancelled' })
  // The first attempt is over, yet this approval opens session s1. It has to be ended without
  // anybody asking, and without touching the second attempt.
  approvals[0].resolve(ETHEREUM)
  await vi.waitFor(() => expect(ended()).toEqual(['p1', 's1']))
  approvals[1].resolve({ ...ETHEREUM, topic: 's2' })
  expect(await second.approval).toMatchObject({ ok: true })
})

it('heeds the signal until the wallet has approved', async () => {
  const { begin, approvals, ended, create } = setUp()
  // A signal that is already aborted stops the attempt before a client is made.
  await expect(begin(AbortSignal.abort())).rejects.toThrow('ERR_WALLET_PAIRING')
  expect(create).not.toHaveBeenCalled()
  const [early, late] = [new AbortController(), new AbortController()]
  const { approval } = await begin(early.signal)
  early.abort()
  expect(await approval).toEqual({ ok: false, reason: 'cancelled' })

  const second = await begin(late.signal)
  // This is the second pairing, p2 at index 1, though its session is called s1.
  approvals[1].resolve(ETHEREUM)
  const result = await second.approval
  // After the approval the signal has no hold on the session, so the list still shows only p1 of
  // the first attempt.
  late.abort()
  expect(ended()).toEqual(['p1'])
  if (!result.ok) throw new Error(result.reason)
  await result.session.disconnect()
  // The second goodbye finds no topics left, so p2 and s1 appear once each.
  await result.session.disconnect()
  expect(ended()).toEqual(['p1', 'p2', 's1'])
  await expect(result.session.provider.request({ method: 'personal_sign' })).rejects.toThrow(
    'ERR_WALLET_CANCELLED',
  )
})

it('makes its client anew after a failure', async () => {
  const { begin, create } = setUp()
  // The first attempt fails and drops its client, the second makes a new one and the third uses
  // that again: two calls in all.
  create.mockRejectedValueOnce(new Error('offline'))
  await expect(begin()).rejects.toThrow('ERR_WALLET_PAIRING')
  await begin()
  await begin()
  expect(create).toHaveBeenCalledTimes(2)
})

it('does not wait for ever for a wallet that is gone', async () => {
  vi.useFakeTimers()
  const { connector, begin, client } = setUp()
  // This never settles, so only the connector's own time limit can end `dispose`.
  client.disconnect.mockReturnValue(new Promise(() => {}))
  await begin()
  // Not awaited yet: the limit's timer is set during this call, and the clock must be moved before
  // it can fire.
  const disposed = connector.dispose()
  await vi.advanceTimersByTimeAsync(8000)
  await disposed
  await expect(begin()).rejects.toThrow('ERR_WALLET_DISPOSED')
})
