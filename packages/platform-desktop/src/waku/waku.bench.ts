/*
 * Compares the desktop client with bare libp2p streams, once for publishing a message and once for
 * receiving a burst. Each comparison pairs a `run` through the client with a `floor` that moves
 * the same payload over plain connections. Both ways of receiving are timed by a counter that
 * resolves after every `MANY` arrivals, so no arrival may be lost or added between rounds.
 */
import { randomBytes } from 'node:crypto'
import { generateKeyPair } from '@libp2p/crypto/keys'
import { lpStream } from '@libp2p/utils'
import { startServiceNetwork } from '@quorl/dev-network'
import { createWakuNode } from '../../../../dev-network/src/relay/waku-node.ts'
import { type BenchRow, compare } from '../../../../tools/bench/compare.ts'
import { createDesktopWaku } from './index.ts'
import { createNode, readFrames } from './node.ts'

const ECHO = '/bench/echo'
const FLOW = '/bench/flow'
const TOPIC = '/kestro/pair/bench'
const MANY = 100

/** Resolves whoever waits after every so many calls. */
function countTo(many: number) {
  let count = 0
  let reached = Promise.withResolvers<void>()
  return {
    add(): void {
      // With 100, calls 1 to 99 leave a remainder and return; call 100 resolves the waiters and
      // sets up a new promise for the next hundred. `next` must therefore be called before the
      // round begins.
      if (++count % many > 0) return
      reached.resolve()
      reached = Promise.withResolvers()
    },
    next: (): Promise<void> => reached.promise,
  }
}

/** Two nodes with nothing between them but libp2p. */
async function connectBare(onFrame: () => void) {
  const server = await createWakuNode(0, await generateKeyPair('Ed25519'))
  await server.handle(ECHO, async (stream) => {
    // Chunks go back as they came, length prefix included, so the client can read the echo as a
    // frame.
    for await (const chunk of stream) stream.send(chunk)
    await stream.close()
  })
  const client = await createNode(await generateKeyPair('Ed25519'))
  await client.handle(FLOW, async (stream) => {
    for await (const _ of readFrames(stream)) onFrame()
    await stream.close()
  })
  await client.start()
  const out = await client.dial(server.getMultiaddrs())
  await out.newStream(ECHO).then((stream) => stream.close()) // the server knows of it by now
  // The server's end of the one connection dialled above; frames to the client are sent over it.
  const [back] = server.getConnections()
  return { out, back }
}

export default async function bench(): Promise<BenchRow[]> {
  const payload = randomBytes(1000)
  const stored = new Map<string, string>()
  const net = await startServiceNetwork()
  const waku = createDesktopWaku({
    peer: net.services.relayPeer,
    secureStorage: {
      get: async (key) => stored.get(key) ?? null,
      set: async (key, value) => void stored.set(key, value),
    },
  })
  const got = countTo(MANY)
  // Subscribed before connecting, so the topic has been tried by the time `connect` resolves.
  waku.subscribe(TOPIC, got.add)
  await waku.connect()
  const gotBare = countTo(MANY)
  const { out, back } = await connectBare(gotBare.add)

  const publish = await compare({
    measured: 'publish 1 KB, beside a bare request on a stream of its own',
    noticed: 'typing and sending',
    target: 1.5,
    // Nobody here listens to this topic. On `TOPIC` these messages could come back and upset the
    // count of 100.
    run: () => waku.publish('/kestro/pair/nobody', payload),
    async floor() {
      const stream = await out.newStream(ECHO)
      const frames = lpStream(stream)
      await frames.write(payload)
      await frames.read()
      await stream.close()
    },
  })
  const receive = await compare({
    measured: `receive ${MANY} messages of 1 KB, beside bare frames`,
    noticed: 'lively chats',
    target: 1.5,
    async run() {
      const done = got.next()
      for (let i = 0; i < MANY; i++) net.relays[0]?.deliver({ contentTopic: TOPIC, payload })
      await done
    },
    async floor() {
      const done = gotBare.next()
      const stream = await back.newStream(FLOW) // one for each burst, as the relay opens them
      const frames = lpStream(stream)
      for (let i = 0; i < MANY; i++) await frames.write(payload)
      // Written is not yet received: the round ends when the client has counted the last frame.
      await Promise.all([stream.close(), done])
    },
  })
  return [publish, receive]
}
