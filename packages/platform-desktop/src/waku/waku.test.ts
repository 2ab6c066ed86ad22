/*
 * Runs whole clients against relays from `startNetwork`, and judges them by what arrives, by their
 * state and by their health. Most tests subscribe first, connect, then stop relays or make them
 * refuse or forget, and look for recovery. Relays and clients settle in their own time, so such
 * checks are wrapped in `eventually`. `connect` is called again by the tests wherever a connection
 * is down, since the client doesn't do that by itself.
 */
import { utf8 } from '@quorl/app-core/lib'
import { describe, expect, it, vi } from 'vitest'
import { createClient, eventually, memorySecrets, startNetwork } from './testing/clients.ts'

const TOPIC = '/kestro/pair/c1'

/** Collects what arrives on the topic, as text. */
function listen(waku: ReturnType<typeof createClient>, topic = TOPIC): string[] {
  const got: string[] = []
  // The listener is never removed, so it also shows whether a subscription outlives a lost
  // connection.
  waku.subscribe(topic, (payload) => got.push(Buffer.from(payload).toString()))
  return got
}

async function twoNodes() {
  const [relay] = (await startNetwork()).relays
  const peer = relay.address
  return { relay, alice: createClient({ peer }), bob: createClient({ peer }) }
}

describe('two nodes at one relay', () => {
  it('exchange payloads, each on the topics it asked for', async () => {
    const { alice, bob } = await twoNodes()
    const [toAlice, toBob] = [listen(alice, '/kestro/pair/a'), listen(bob, '/kestro/pair/b')]
    await Promise.all([alice.connect(), bob.connect()])

    await alice.publish('/kestro/pair/b', utf8('hello'))
    await bob.publish('/kestro/pair/a', utf8('hello back'), { ephemeral: false, version: 1 })
    // Must appear in neither list, which is why the lists are compared whole.
    await bob.publish('/kestro/pair/c', utf8('nobody listens'))

    await eventually(() => expect([toAlice, toBob]).toEqual([['hello back'], ['hello']]))
  })

  it('come back after the relay was gone', async () => {
    const { relay, alice, bob } = await twoNodes()
    const got = listen(bob)
    const health: boolean[] = []
    bob.onFilterHealth((healthy) => health.push(healthy))
    await Promise.all([alice.connect(), bob.connect()])
    expect(health).toEqual([false, true])

    await relay.stop()
    await eventually(() =>
      expect([alice.state, bob.state]).toEqual(['reconnecting', 'reconnecting']),
    )
    expect(health.at(-1)).toBe(false)
    // Refused at once and not kept for later: after the restart, Bob receives only `again`.
    await expect(alice.publish(TOPIC, utf8('lost'))).rejects.toThrow('ERR_WAKU_NOT_CONNECTED')
    // The relay is still stopped, so the attempt fails and leaves the state `closed`. His topic
    // stays, and the next `connect` subscribes it anew.
    await expect(bob.connect()).rejects.toThrow()
    expect(bob.state).toBe('closed')

    await relay.restart()
    await Promise.all([alice.connect(), bob.connect()])
    await alice.publish(TOPIC, utf8('again'))
    await eventually(() => expect(got).toEqual(['again']))
    expect(health.at(-1)).toBe(true)
  })
})

describe('several relays', () => {
  it('stand in for each other, and serve again once all were gone and one is back', async () => {
    const { relays } = await startNetwork(2)
    const reportPeerFailure = vi.fn()
    const peers = async () => ({ addresses: relays.map(({ address }) => address), preferred: '' })
    const [alice, bob] = [createClient({ peers }), createClient({ peers, reportPeerFailure })]
    const got = listen(bob)
    const health: boolean[] = []
    bob.onFilterHealth((healthy) => health.push(healthy))
    await Promise.all([alice.connect(), bob.connect()])
    // Waits until both clients are connected to both relays, so that each has one in reserve.
    await eventually(() => expect(relays.map(({ clients }) => clients)).toEqual([2, 2]))
    await alice.publish(TOPIC, utf8('one'))
    // Whichever answered first is Bob's: only it gets through to him.
    for (const [index, relay] of relays.entries()) {
      relay.deliver({ contentTopic: TOPIC, payload: utf8(`${index}`) })
    }
    await eventually(() => expect(got).toHaveLength(2))
    // Bob has `one` and then the index of his relay. If `got` is `['one', '1']`, the order is
    // reversed and `his` is `relays[1]`.
    const [his, other] = got[1] === '0' ? relays : relays.toReversed()

    await his.stop()
    // Health dips while the topic is subscribed at the other relay, then returns. The state stays
    // `connected`, and nobody had to call `connect`.
    await eventually(() => expect(health).toEqual([false, true, false, true]))
    expect(bob.state).toBe('connected')
    expect(reportPeerFailure).toHaveBeenCalledExactlyOnceWith(his.peerId)
    // Alice may have relied on the stopped relay too, and a failed publish isn't repeated for her,
    // so the test repeats it.
    await eventually(() => alice.publish(TOPIC, utf8('two')))
    await eventually(() => expect(got.slice(2)).toEqual(['two']))

    await other.stop()
    await eventually(() => expect([alice.state, bob.state]).not.toContain('connected'))
    await his.restart()
    await Promise.all([alice.connect(), bob.connect()])
    await alice.publish(TOPIC, utf8('three'))
    await eventually(() => expect(got.slice(2)).toEqual(['two', 'three']))
  })

  it('take turns, there and back, while they refuse messages', async () => {
    const { relays, faults } = await startNetwork(2)
    const reportPeerFailure = vi.fn()
    const peers = async () => ({ addresses: relays.map(({ address }) => address), preferred: '' })
    const waku = createClient({ peers, reportPeerFailure, mayFailOver: () => true })
    const got = listen(waku)
    await waku.connect()
    await eventually(() => expect(relays.map(({ clients }) => clients)).toEqual([1, 1]))
    await waku.publish('/kestro/pair/nobody', utf8('both dials have ended by now'))

    // Three turns for two relays: the first moves to the other one, the second back, and the third
    // shows that a relay which refused before can be left and used again.
    for (const turn of [1, 2, 3]) {
      // Only one push is refused, so the second publish of each turn goes through.
      faults.on({ push: true, times: 1 }, { code: 'ERR_RATE_LIMITED' })
      await expect(waku.publish(TOPIC, utf8('refused'))).rejects.toMatchObject({
        code: 'ERR_RATE_LIMITED',
        operation: 'publish',
      })
      expect(reportPeerFailure).toHaveBeenCalledTimes(turn)
      // Waits for the subscription to be restored, or the next message could pass before anyone
      // listens.
      await waku.refreshIfLost('foreground')
      await waku.publish(TOPIC, utf8(`${turn}`))
      await eventually(() => expect(got).toHaveLength(turn))
    }
    expect(got).toEqual(['1', '2', '3'])
  })
})

/** One client that hears what it sends. */
async function setUp(options: Parameters<typeof createClient>[0] = {}) {
  const net = await startNetwork()
  // The options come last, so a test can replace the relay as well.
  const waku = createClient({ peer: net.services.relayPeer, ...options })
  const got = listen(waku)
  await waku.connect()
  return { net, waku, got }
}

it('subscribes anew at a relay that has forgotten', async () => {
  const { net, waku, got } = await setUp({ healthIntervalMs: 10 })
  // Registered after connecting, so the first subscription isn't counted and the single call
  // stands for the recovery.
  const recovered = vi.fn()
  waku.onRealtimeRecovered(recovered)
  net.relays[0].forgetSubscriptions()
  await eventually(() => expect(recovered).toHaveBeenCalledOnce())
  await waku.publish(TOPIC, utf8('heard'))
  await eventually(() => expect(got).toEqual(['heard']))
})

it('sends requests of one MiB, and none that is a byte longer', async () => {
  const { waku, got } = await setUp()
  // 1,048,576 - 100 = 1,048,476 bytes of payload. The topic is part of the rest, so the 100 goes
  // with the length of `TOPIC`.
  const most = (1 << 20) - 100 // the rest names the request, the topics and the time
  // Each byte 65 is the letter A, so the received text has as many characters as the payload has
  // bytes.
  await waku.publish(TOPIC, new Uint8Array(most).fill(65))
  await eventually(() => expect(got[0]).toHaveLength(most))
  const longer = waku.publish(TOPIC, new Uint8Array(most + 1))
  await expect(longer).rejects.toThrow('ERR_WAKU_MESSAGE_SIZE')
  // A message that is too long is the sender's mistake and must not cost the connection.
  expect(waku.state).toBe('connected')
})

describe('a start', () => {
  const PEER = '16Uiu2HAmMGhfSTUzKbsjMWxc6T1X4wiTWSF1bEWSLjAukCm7KiHV'

  // After the name come the relay's address, the messages of the collected errors and the reported
  // peers. An address that can't be used is not blamed on a peer; only the well-formed one, where
  // the dial itself fails, is reported.
  it.each([
    ['no relay', undefined, [], []],
    ['a web address', `/ip4/127.0.0.1/tcp/1/ws/p2p/${PEER}`, ['ERR_WAKU_TCP_PEER: configure'], []],
    ['a nameless relay', '/ip4/127.0.0.1/tcp/1', ['ERR_WAKU_TCP_PEER: configure'], []],
    ['nobody there', `/ip4/127.0.0.1/tcp/1/p2p/${PEER}`, [expect.any(String)], [[PEER]]],
  ])('fails with %s', async (_, peer, messages, reported) => {
    const reportPeerFailure = vi.fn()
    const waku = createClient({ peer, reportPeerFailure })
    // Turns the failure into a value to look into. Should `connect` succeed, this is `undefined`
    // and the next check fails.
    const error = await waku.connect().catch((error) => error)
    expect(error).toBeInstanceOf(AggregateError)
    expect(error.errors.map(({ message }: Error) => message)).toEqual(messages)
    expect(reportPeerFailure.mock.calls).toEqual(reported)
    expect(waku.state).toBe('closed')
  })

  it('keeps the name of the installation, or fails', async () => {
    const [relay] = (await startNetwork()).relays
    const secureStorage = memorySecrets()
    const name = 'desktop.waku.node-key.v1'
    const waku = createClient({ peer: relay.address, secureStorage })
    await waku.connect()
    const made = secureStorage.stored[name]
    expect(Buffer.from(made, 'base64').subarray(0, 4).toString('hex')).toBe('08021220')
    // Without this, the next `connect` would find the connection standing and never come to the
    // stored key.
    await waku.disconnect()
    await waku.connect()
    expect(secureStorage.stored[name]).toBe(made)
    await waku.disconnect()

    // Node's base64 decoder skips a trailing newline, so the second value would decode to the very
    // same key. It is refused all the same: the stored text has to match exactly.
    for (const damaged of ['', `${made}\n`, made.slice(0, -2)]) {
      secureStorage.stored[name] = damaged
      await expect(waku.connect()).rejects.toThrow('ERR_WAKU_NODE_KEY')
      // The damaged value is left as it was, since a new key in its place would silently change
      // the name of the installation.
      expect(secureStorage.stored[name]).toBe(damaged)
    }
  })
})
