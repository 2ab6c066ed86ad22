import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createClient, memorySecrets, startNetwork } from './testing/clients.ts'

const bytes = (text: string): Uint8Array => new Uint8Array(Buffer.from(text))
const TOPIC = '/kestro/pair/c1'

beforeEach(() => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warn.mockRestore())
})

/** Collects what arrives on the topic, as text. */
function listen(waku: ReturnType<typeof createClient>, topic = TOPIC): string[] {
  const got: string[] = []
  waku.subscribe(topic, (payload) => got.push(Buffer.from(payload).toString()))
  return got
}

describe('two nodes at one relay', () => {
  it('exchange payloads, each on the topics it asked for', async () => {
    const {
      relays: [relay],
    } = await startNetwork()
    const [alice, bob] = [
      createClient({ peer: relay.address }),
      createClient({ peer: relay.address }),
    ]
    const [toAlice, toBob] = [listen(alice, '/kestro/pair/a'), listen(bob, '/kestro/pair/b')]
    await Promise.all([alice.connect(), bob.connect()])

    await alice.publish('/kestro/pair/b', bytes('hello'))
    await bob.publish('/kestro/pair/a', bytes('hello back'), { ephemeral: false, version: 1 })
    await bob.publish('/kestro/pair/c', bytes('nobody listens'))

    await vi.waitFor(() => expect([toAlice, toBob]).toEqual([['hello back'], ['hello']]))
  })

  it('come back after the relay was gone', async () => {
    const {
      relays: [relay],
    } = await startNetwork()
    const [alice, bob] = [
      createClient({ peer: relay.address }),
      createClient({ peer: relay.address }),
    ]
    const got = listen(bob)
    const health: boolean[] = []
    bob.onFilterHealth((healthy) => health.push(healthy))
    await Promise.all([alice.connect(), bob.connect()])
    expect(health).toEqual([false, true])

    await relay.stop()
    await vi.waitFor(() =>
      expect([alice.state, bob.state]).toEqual(['reconnecting', 'reconnecting']),
    )
    expect(health.at(-1)).toBe(false)
    await expect(alice.publish(TOPIC, bytes('lost'))).rejects.toThrow('ERR_WAKU_NOT_CONNECTED')
    await expect(bob.connect()).rejects.toThrow()
    expect(bob.state).toBe('closed')

    await relay.restart()
    await Promise.all([alice.connect(), bob.connect()])
    await alice.publish(TOPIC, bytes('again'))
    await vi.waitFor(() => expect(got).toEqual(['again']))
    expect(health.at(-1)).toBe(true)
  })
})

describe('several relays', () => {
  it('stand in for each other while messages go on', async () => {
    const {
      relays: [first, second],
    } = await startNetwork(2)
    const reportPeerFailure = vi.fn()
    const peers = async () => ({
      addresses: [first.address, second.address],
      preferred: first.peerId,
    })
    const bob = createClient({ peers, reportPeerFailure })
    const alice = createClient({ peer: second.address })
    const got = listen(bob)
    await Promise.all([alice.connect(), bob.connect()])
    await vi.waitFor(() => expect([first.clients, second.clients]).toEqual([1, 2]))
    await alice.publish(TOPIC, bytes('one'))
    await vi.waitFor(() => expect(got).toEqual(['one']))

    await first.stop()
    const recovered = vi.fn()
    bob.onRealtimeRecovered(recovered)
    await vi.waitFor(() => expect(recovered).toHaveBeenCalled())
    expect(bob.state).toBe('connected')
    expect(reportPeerFailure).toHaveBeenCalledExactlyOnceWith(first.peerId)
    await alice.publish(TOPIC, bytes('two'))
    await vi.waitFor(() => expect(got).toEqual(['one', 'two']))
  })

  it('are tried in turn when one refuses a message', async () => {
    const { relays, faults } = await startNetwork(2)
    faults.on({ push: true, times: 1 }, { code: 'ERR_RATE_LIMITED' })
    const reportPeerFailure = vi.fn()
    const peers = async () => ({ addresses: relays.map(({ address }) => address), preferred: '' })
    const waku = createClient({ peers, reportPeerFailure, mayFailOver: () => true })
    const got = listen(waku)
    await waku.connect()
    await vi.waitFor(() => expect(relays.map(({ clients }) => clients)).toEqual([1, 1]))

    await expect(waku.publish(TOPIC, bytes('refused'))).rejects.toMatchObject({
      code: 'ERR_RATE_LIMITED',
      operation: 'publish',
    })
    expect(reportPeerFailure).toHaveBeenCalledOnce()
    await waku.refreshIfLost('foreground')
    await waku.publish(TOPIC, bytes('taken'))
    await vi.waitFor(() => expect(got).toEqual(['taken']))
  })
})

/** One client that hears what it sends. */
async function setUp(options: Parameters<typeof createClient>[0] = {}) {
  const net = await startNetwork()
  const waku = createClient({ peer: net.services.relayPeer, ...options })
  const got = listen(waku)
  await waku.connect()
  return { net, waku, got }
}

it('subscribes anew at a relay that has forgotten', async () => {
  const { net, waku, got } = await setUp({ healthIntervalMs: 10 })
  const recovered = vi.fn()
  waku.onRealtimeRecovered(recovered)
  net.relays[0].forgetSubscriptions()
  await vi.waitFor(() => expect(recovered).toHaveBeenCalledOnce())
  await waku.publish(TOPIC, bytes('heard'))
  await vi.waitFor(() => expect(got).toEqual(['heard']))
})

it('sends requests of one MiB, and none that is a byte longer', async () => {
  const { waku, got } = await setUp()
  const most = (1 << 20) - 100 // the rest names the request, the topics and the time
  await waku.publish(TOPIC, new Uint8Array(most).fill(65))
  await vi.waitFor(() => expect(got[0]).toHaveLength(most))
  const longer = waku.publish(TOPIC, new Uint8Array(most + 1))
  await expect(longer).rejects.toThrow('ERR_WAKU_MESSAGE_SIZE')
  expect(waku.state).toBe('connected')
})

describe('a start', () => {
  const PEER = '16Uiu2HAmMGhfSTUzKbsjMWxc6T1X4wiTWSF1bEWSLjAukCm7KiHV'

  it.each([
    ['no relay', undefined, [], []],
    ['a web address', `/ip4/127.0.0.1/tcp/1/ws/p2p/${PEER}`, ['ERR_WAKU_TCP_PEER: configure'], []],
    ['a nameless relay', '/ip4/127.0.0.1/tcp/1', ['ERR_WAKU_TCP_PEER: configure'], []],
    ['nobody there', `/ip4/127.0.0.1/tcp/1/p2p/${PEER}`, [expect.any(String)], [[PEER]]],
  ])('fails with %s', async (_, peer, messages, reported) => {
    const reportPeerFailure = vi.fn()
    const waku = createClient({ peer, reportPeerFailure })
    const error = await waku.connect().catch((error) => error)
    expect(error).toBeInstanceOf(AggregateError)
    expect(error.errors.map(({ message }: Error) => message)).toEqual(messages)
    expect(reportPeerFailure.mock.calls).toEqual(reported)
    expect(waku.state).toBe('closed')
  })

  it('keeps the name of the installation, or fails', async () => {
    const {
      relays: [relay],
    } = await startNetwork()
    const secureStorage = memorySecrets()
    const name = 'desktop.waku.node-key.v1'
    const waku = createClient({ peer: relay.address, secureStorage })
    await waku.connect()
    const made = secureStorage.stored[name]
    expect(Buffer.from(made, 'base64').subarray(0, 4).toString('hex')).toBe('08021220')
    await waku.disconnect()
    await waku.connect()
    expect(secureStorage.stored[name]).toBe(made)
    await waku.disconnect()

    for (const damaged of ['', `${made}\n`, made.slice(0, -2)]) {
      secureStorage.stored[name] = damaged
      await expect(waku.connect()).rejects.toThrow('ERR_WAKU_NODE_KEY')
      expect(secureStorage.stored[name]).toBe(damaged)
    }
  })
})
