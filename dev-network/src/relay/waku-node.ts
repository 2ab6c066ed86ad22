/*
 * Builds libp2p nodes that listen on the loopback address and puts request and answer protocols on
 * them. `serve` reads one length-prefixed frame, decodes it by the schema, and then writes the
 * bytes the handler returns or acts out its silence or break.
 */
import { identify } from '@libp2p/identify'
import { mplex } from '@libp2p/mplex'
import { noise } from '@libp2p/noise'
import { ping } from '@libp2p/ping'
import { tcp } from '@libp2p/tcp'
import { lpStream } from '@libp2p/utils'
import { yamux } from '@libp2p/yamux'
import { createLibp2p, type Libp2p, type Libp2pOptions } from 'libp2p'
import { decode, type Schema, type Values } from '../lib/protobuf.ts'
import { MAX_FRAME } from './waku-frames.ts'

export type PrivateKey = Libp2pOptions['privateKey']
export type Connection = ReturnType<Libp2p['getConnections']>[number]

/** `silent` leaves the request open without an answer, `cut` breaks it. */
export type Reply = Uint8Array | 'silent' | 'cut'

/**
 * Also the limit for new connections per second from one host: clients on this machine share one
 * address, so a low limit would turn them away.
 */
const MOST_CONNECTIONS = 1000
const MOST_REQUESTS = 1024

/** How a client may share its connection. The library hangs up at five requests a second. */
export const MUXERS = { yamux: yamux(), mplex: mplex({ disconnectThreshold: MOST_REQUESTS }) }

export const createWakuNode = (
  port: number,
  privateKey: PrivateKey,
  streamMuxers = Object.values(MUXERS),
): Promise<Libp2p> =>
  createLibp2p({
    privateKey,
    addresses: { listen: [`/ip4/127.0.0.1/tcp/${port}`] },
    transports: [tcp()],
    connectionEncrypters: [noise()],
    streamMuxers,
    connectionManager: {
      maxConnections: MOST_CONNECTIONS,
      inboundConnectionThreshold: MOST_CONNECTIONS,
    },
    nodeInfo: { userAgent: 'quorl-dev-relay' },
    services: { identify: identify(), ping: ping() },
  })

/** One request and one answer, each pair on a stream of its own. */
export const serve = <S extends Schema>(
  node: Libp2p,
  protocol: string,
  request: S,
  reply: (request: Values<S>, connection: Connection) => Promise<Reply>,
): Promise<void> =>
  node.handle(
    protocol,
    async (stream, connection) => {
      const frames = lpStream(stream, { maxDataLength: MAX_FRAME })
      try {
        const bytes = await reply(decode(request, (await frames.read()).subarray()), connection)
        // The stream is neither answered nor closed, so it goes on counting towards
        // `MOST_REQUESTS` while the client waits.
        if (bytes === 'silent') return
        // Caught just below, where the abort resets this one stream and leaves the connection up.
        // A frame that is too long or cannot be decoded ends the same way.
        if (bytes === 'cut') throw new Error('the connection is to break here')
        await frames.write(bytes)
        await stream.close()
      } catch (error) {
        stream.abort(error instanceof Error ? error : new Error(String(error)))
      }
    },
    { maxInboundStreams: MOST_REQUESTS },
  )
