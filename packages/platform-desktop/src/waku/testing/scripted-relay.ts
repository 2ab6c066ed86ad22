import { once } from 'node:events'
import { type AddressInfo, connect, createServer } from 'node:net'
import { pipeline } from 'node:stream/promises'
import { generateKeyPair } from '@libp2p/crypto/keys'
import { lpStream } from '@libp2p/utils'
import { onTestFinished } from 'vitest'
import { decode, encode } from '../../../../../dev-network/src/lib/protobuf.ts'
import * as wire from '../../../../../dev-network/src/relay/waku-frames.ts'
import { createWakuNode, MUXERS } from '../../../../../dev-network/src/relay/waku-node.ts'
import { eventually } from './clients.ts'

/** `nothing` closes the stream without an answer, `silent` leaves it open. */
export type Answer = (requestId?: string) => Uint8Array | 'nothing' | 'silent'

export const filterAnswer = (requestId: string | undefined, statusCode: number) =>
  encode(wire.FILTER_RESPONSE, { requestId, statusCode })

export const pushAnswer = (requestId: string | undefined, isSuccess?: boolean) =>
  encode(wire.PUSH_RPC, {
    requestId,
    response: isSuccess === undefined ? undefined : { isSuccess },
  })

export const pushOf = (text: string, pubsubTopic = wire.PUBSUB_TOPIC) =>
  encode(wire.MESSAGE_PUSH, {
    pubsubTopic,
    message: { contentTopic: 'a', payload: Buffer.from(text) },
  })

const PIECE = 7

/** Leads to the port, but holds every connection back until it is opened. The answers come in pieces. */
async function startGate(port: string) {
  const opened = Promise.withResolvers<void>()
  let answering = Promise.resolve()

  async function* inPieces(answers: AsyncIterable<Uint8Array>) {
    for await (const chunk of answers) {
      for (let at = 0; at < chunk.length; at += PIECE) {
        await answering
        yield chunk.subarray(at, at + PIECE)
      }
    }
  }

  const server = createServer(async (client) => {
    client.on('error', () => {})
    await opened.promise
    const relay = connect(Number(port), '127.0.0.1').on('error', () => client.destroy())
    client.pipe(relay)
    pipeline(relay, inPieces, client).catch(() => {}) // either side has hung up
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    opened.resolve()
    server.close()
  })
  const { port: ownPort } = server.address() as AddressInfo
  return {
    port: ownPort,
    reached: once(server, 'connection'),
    open: opened.resolve,
    /** From now until the function given back is called. */
    holdAnswers() {
      const { promise, resolve } = Promise.withResolvers<void>()
      answering = promise
      return resolve
    },
  }
}

/** A real libp2p node that says what the test tells it to, also what no sound relay would. */
export async function startScriptedRelay(muxer: keyof typeof MUXERS = 'yamux') {
  const node = await createWakuNode(0, await generateKeyPair('Ed25519'), [MUXERS[muxer]])
  onTestFinished(async () => node.stop())
  const address = String(node.getMultiaddrs()[0])
  const answers: Record<'filter' | 'push', Answer> = {
    filter: (requestId) => filterAnswer(requestId, 200),
    push: (requestId) => pushAnswer(requestId, true),
  }
  const asked: Record<'filter' | 'push', Uint8Array[]> = { filter: [], push: [] }

  for (const [kind, protocol] of [
    ['filter', wire.FILTER_SUBSCRIBE],
    ['push', wire.LIGHT_PUSH],
  ] as const) {
    await node.handle(protocol, async (stream) => {
      const frames = lpStream(stream)
      const request = (await frames.read()).subarray()
      asked[kind].push(request)
      const answer = answers[kind](decode({ requestId: [1, 'text'] }, request).requestId)
      if (answer === 'silent') return
      if (answer !== 'nothing') await frames.write(answer)
      await stream.close()
    })
  }

  async function openStream(protocol: string) {
    const connection = await eventually(() => {
      const [first] = node.getConnections()
      if (!first) throw new Error('nobody is connected')
      return first
    })
    return connection.newStream(protocol)
  }

  return {
    address,
    peerId: node.peerId.toString(),
    answers,
    filterRequests: () => asked.filter.map((bytes) => decode(wire.FILTER_REQUEST, bytes)),
    pushRequests: () => asked.push.map((bytes) => decode(wire.PUSH_RPC, bytes).request),
    clients: () => node.getConnections().length,
    takesNoPushes: () => node.unhandle(wire.LIGHT_PUSH),

    async askMetadata() {
      const frames = lpStream(await openStream(wire.METADATA))
      await frames.write(encode(wire.METADATA_RPC, { clusterId: wire.CLUSTER }))
      return decode(wire.METADATA_RPC, (await frames.read()).subarray())
    },

    /** Writes the frames on a push stream of their own, and waits until the client has ended it. */
    async push(...frames: Uint8Array[]): Promise<void> {
      try {
        const stream = await openStream(wire.FILTER_PUSH)
        const ended = new Promise((done) => stream.addEventListener('close', done))
        await lpStream(stream).writeV(frames)
        await stream.close()
        await ended
      } catch {
        // refused, which the test sees at the client
      }
    },

    /** Another address of the same relay, at which a dial hangs until the test opens it. */
    async gated() {
      const [, port] = /\/tcp\/(\d+)/.exec(address) ?? []
      const gate = await startGate(port)
      return { ...gate, address: address.replace(`/tcp/${port}`, `/tcp/${gate.port}`) }
    },
  }
}
