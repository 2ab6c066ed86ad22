/*
 * Starts a development network with a fixed clock and talks to its relay through real clients. The
 * tests compare three things: what a push answers, what reaches the subscribers and what the store
 * keeps in its logs. A client's `push` gives undefined when the message was accepted and the error
 * code when it was refused. Faults are set with a limited number of uses, so later pushes in the
 * same test run normally.
 */
import { generateKeyPair } from '@libp2p/crypto/keys'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { PushAction } from '../faults.ts'
import { groupAddress, inboxTopic } from '../lib/addresses.ts'
import { didBytes, didText, fromHex } from '../lib/bytes.ts'
import { encode } from '../lib/protobuf.ts'
import { startServiceNetwork } from '../network.ts'
import { decodeRelayMessage, RELAY_MESSAGE } from '../store/relay-message.ts'
import { textMessage } from '../testing/relay-message.ts'
import { connectWaku } from '../testing/waku-client.ts'
import type { WakuMessage } from './waku-frames.ts'
import type { MUXERS, PrivateKey } from './waku-node.ts'

/** A busy machine may take its time; a test that passes never waits for it. */
const PATIENCE = { timeout: 4000 }

/**
 * Account ids are 16 bytes; bob's did is `did:vq:` followed by b0 sixteen times.
 */
const alice = fromHex('a1'.repeat(16))
const bob = fromHex('b0'.repeat(16))

const textTo = (receiver: Uint8Array, seq: number) => textMessage(alice, receiver, seq)

/**
 * Clean-up runs in reverse order of registration, so the clients close before the network they are
 * connected to.
 */
async function network() {
  const net = await startServiceNetwork({ now: () => 5000 })
  onTestFinished(net.close)
  const join = async (
    onMessage?: (message: WakuMessage) => void,
    key?: PrivateKey,
    muxer?: keyof typeof MUXERS,
  ) => {
    const client = await connectWaku(net.services.relayPeer, onMessage, key, muxer)
    onTestFinished(client.close)
    return client
  }
  return { net, join }
}

it('brings a message to the receiver and to the own other devices, stamped', async () => {
  const { join } = await network()
  const got: WakuMessage[] = []
  const phone = await join((message) => got.push(message))
  const sender = await join()
  await phone.subscribe(inboxTopic(alice))
  await phone.subscribe(inboxTopic(bob))

  expect(await sender.push(inboxTopic(bob), textTo(bob, 1))).toBeUndefined()

  await vi.waitFor(() => expect(got).toHaveLength(2), PATIENCE)
  // One push makes two deliveries, first to the receiver's topic and then to the sender's own. The
  // phone listens to both, so it sees their order too.
  expect(got.map(({ contentTopic }) => contentTopic)).toEqual([inboxTopic(bob), inboxTopic(alice)])
  expect(decodeRelayMessage(got[0]?.payload ?? bob)).toMatchObject({
    receiver: new Uint8Array(bob),
    serverTimestamp: 5000n,
    messageStored: true,
  })
})

it('refuses what is no message to the owner of the topic, and keeps nothing of it', async () => {
  const { net, join } = await network()
  const sender = await join()

  // The text names alice as its receiver but is pushed to bob's inbox.
  expect(await sender.push(inboxTopic(bob), textTo(alice, 1))).toBe('ERR_BAD_REQUEST')
  // The length of field 1 is cut off after its first byte, so this cannot be decoded at all.
  expect(await sender.push(inboxTopic(bob), fromHex('0aff'))).toBe('ERR_BAD_REQUEST')
  for (const outOfRange of [
    { hlc: { physicalTime: -1n } },
    { hlc: { logicalCounter: 65_536 } },
    { messageId: { senderDeviceId: new Uint8Array(17) } },
    { messageId: { senderSeq: -1n } },
    { messageId: { groupId: bob } },
  ]) {
    // Protobuf encodings that are joined end to end read as one message in which the later value
    // of a field counts. Each case thus spoils one value of a text that is otherwise accepted.
    const payload = Buffer.concat([textTo(bob, 1), encode(RELAY_MESSAGE, outOfRange)])
    expect(await sender.push(inboxTopic(bob), payload)).toBe('ERR_BAD_REQUEST')
  }
  expect(net.state.logs.size).toBe(0)
})

it("asks the receiver's privacy record, unless a test wants no such thing", async () => {
  const { net, join } = await network()
  const account = net.state.accounts.get(net.phone.createAccount().did)
  const [did = ''] = net.state.accounts.keys()
  const receiver = didBytes(did)
  const sender = await join()
  // Without a privacy record a stranger is refused, which makes the two ways in below visible: the
  // fault and the relation.
  if (account) account.privacy = undefined

  expect(await sender.push(inboxTopic(receiver), textTo(receiver, 1))).toBe('ERR_CALL_NOT_ALLOWED')
  expect(net.state.logs.size).toBe(0)
  net.faults.on({ push: true, times: 1 }, 'admit')
  // This push uses up the fault, so the one after it can only pass because of the relation set in
  // between.
  expect(await sender.push(inboxTopic(receiver), textTo(receiver, 1))).toBeUndefined()
  account?.edges.set(didText(alice), { state: 'RELATION_STATE_SINGLE' })
  expect(await sender.push(inboxTopic(receiver), textTo(receiver, 2))).toBeUndefined()
})

it('passes pairing messages on unread and unkept', async () => {
  const { net, join } = await network()
  const got: WakuMessage[] = []
  const desktop = await join((message) => got.push(message))
  await desktop.subscribe('/kestro/pair/c1')

  // The payload is no relay message; on an inbox topic it would be refused.
  await (await join()).push('/kestro/pair/c1', Buffer.from('{}'))

  await vi.waitFor(() => expect(got).toHaveLength(1), PATIENCE)
  expect(net.state.logs.size).toBe(0)
})

it('forgets what a client subscribed once a newer connection of it arrives', async () => {
  const { join } = await network()
  // The same key gives the same peer name, so the relay takes both connections for one client.
  const key = await generateKeyPair('Ed25519')
  const got: WakuMessage[] = []
  const before = await join(undefined, key)
  await before.subscribe('/kestro/pair/c1')
  expect(await before.ping()).toBe(200)

  const after = await join((message) => got.push(message), key)
  // The newer connection starts with no topics, although the older one is still open and had
  // subscribed.
  expect(await after.ping()).toBe(404)
  await after.subscribe('/kestro/pair/c1')
  // Closed only after the newer one has subscribed: the late close must not remove the newer
  // subscription, and the message arriving below shows that it did not.
  await before.close()
  await after.push('/kestro/pair/c1', Buffer.from('{}'))
  await vi.waitFor(() => expect(got).toHaveLength(1), PATIENCE)
})

it('forgets all subscriptions where a test wants it, and says so at the next ping', async () => {
  const { net, join } = await network()
  const client = await join()
  await client.subscribe(inboxTopic(bob))
  net.relays[0].forgetSubscriptions()
  // The connection stayed open all along, so this answer is how the client learns of the loss.
  expect(await client.ping()).toBe(404)
})

// `kept` is the number of logs in the store after the faulty push. Both cuts look the same to the
// client, but one comes before the intake and leaves 0, the other after it and leaves 1.
it.each<[PushAction, outcome: string, kept: number]>([
  [{ code: 'ERR_RATE_LIMITED' }, 'ERR_RATE_LIMITED', 0],
  ['cut', 'broken', 0],
  ['cut-after-applying', 'broken', 1],
])('meets a push with the fault %j', async (action, outcome, kept) => {
  const { net, join } = await network()
  const sender = await join()
  net.faults.on({ push: true, account: didText(alice), times: 1 }, action)

  expect(await sender.push(inboxTopic(bob), textTo(bob, 1)).catch(() => 'broken')).toBe(outcome)
  expect(net.state.logs.size).toBe(kept)
  // The client tries the same message again with the same number. It is accepted even where the
  // first attempt was already kept, as a retry after a lost answer needs.
  expect(await sender.push(inboxTopic(bob), textTo(bob, 1))).toBeUndefined()
})

it.each(['yamux', 'mplex'] as const)(
  'takes and delivers many messages in a moment, each on a stream of its own: %s',
  async (muxer) => {
    const { join } = await network()
    let arrived = () => {}
    const client = await join(() => arrived(), undefined, muxer)
    await client.subscribe(inboxTopic(bob))

    for (let seq = 1; seq <= 40; seq++) {
      // Made before the push, because the delivery may arrive before the push is answered.
      const next = new Promise<void>((resolve) => {
        arrived = resolve
      })
      // Each round opens one stream for the push and one for the delivery, so 40 quick rounds go
      // well past five streams a second.
      await Promise.all([client.push(inboxTopic(bob), textTo(bob, seq)), next])
    }
    expect(await client.ping()).toBe(200)
  },
)

it('goes down and comes back at its old address', async () => {
  const { net, join } = await network()
  const [relay] = net.relays
  await relay?.stop()
  await expect(join()).rejects.toThrow()
  await relay?.restart()
  // A new client has no topics, so 404 is the normal answer here and shows that the relay can be
  // reached again.
  expect(await (await join()).ping()).toBe(404)
})

it('loses, doubles and reorders deliveries when asked to', async () => {
  const { net, join } = await network()
  const seen: (bigint | undefined)[] = []
  const phone = await join(({ payload = bob }) =>
    seen.push(decodeRelayMessage(payload).messageId?.senderSeq),
  )
  await phone.subscribe(inboxTopic(bob))
  const account = `did:vq:${'b0'.repeat(16)}`
  // The faults are used up in the order they were set: 1 is dropped, 2 is doubled, 3 and 4 are
  // held back, and 5 passes them and lets them go. That gives 2, 2, 5, 3, 4.
  const lost = net.faults.on({ deliver: true, account, times: 1 }, 'drop')
  net.faults.on({ deliver: true, account, times: 1 }, 'double')
  net.faults.on({ deliver: true, account, times: 2 }, 'behind')

  // Each push waits for the answer to the one before, so the numbers meet the faults in a known
  // order.
  for (const seq of [1, 2, 3, 4, 5]) await phone.push(inboxTopic(bob), textTo(bob, seq))

  await vi.waitFor(() => expect(seen).toEqual([2n, 2n, 5n, 3n, 4n]), PATIENCE)
  expect(lost.hits).toBe(1)
})

it('keeps a message of a group from one member, and refuses what nobody has signed', async () => {
  const { net, join } = await network()
  const group = 'c0'.repeat(16)
  const address = groupAddress(fromHex(group))
  const write = (seq: number) =>
    sender.push(inboxTopic(address), textMessage(new Uint8Array(), address, seq, address))
  const got: [string, number][] = []
  const listen = async (name: string, account: Uint8Array) => {
    const client = await join(({ payload = account }) => {
      got.push([name, Number(decodeRelayMessage(payload).messageId?.senderSeq)])
    })
    for (const topic of [account, address]) await client.subscribe(inboxTopic(topic))
  }
  const sender = await join()
  await listen('alice', alice)
  await listen('bob', bob)
  // Names both group and member, so only alice misses the first message while bob still gets it.
  const lost = net.faults.on({ deliver: true, group, account: didText(alice), times: 1 }, 'drop')
  for (const seq of [1, 2]) expect(await write(seq)).toBeUndefined()
  const refused = net.faults.on({ push: true, group, times: 1 }, { code: 'ERR_BUSY' })
  expect(await write(3)).toBe('ERR_BUSY')

  // Three arrive in all: 1 and 2 at bob, 2 at alice. Number 3 was refused at the push and reaches
  // nobody.
  await vi.waitFor(() => expect(got).toHaveLength(3), PATIENCE)
  expect(got.filter(([name]) => name === 'alice')).toEqual([['alice', 2]])
  expect([lost.hits, refused.hits]).toEqual([1, 1])
})
