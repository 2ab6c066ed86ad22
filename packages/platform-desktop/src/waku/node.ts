/*
 * Builds the libp2p node and carries the two kinds of traffic on its streams: incoming push frames
 * through `readFrames`, and single requests through `exchange`. Frames are length-prefixed and
 * limited to `MAX_FRAME` both ways. The node is returned unstarted, so that the caller can add
 * handlers first.
 */
import { identify } from '@libp2p/identify'
import { mplex } from '@libp2p/mplex'
import { noise } from '@libp2p/noise'
import { ping } from '@libp2p/ping'
import { tcp } from '@libp2p/tcp'
import { LengthPrefixedDecoder, lpStream } from '@libp2p/utils'
import { yamux } from '@libp2p/yamux'
import { messageOf } from '@quorl/app-core/lib'
import { createLibp2p, type Libp2p, type Libp2pOptions } from 'libp2p'
import { assertAgreed, namesFor, withEarlyNames } from './early-names.ts'
import { DesktopTransportError } from './errors.ts'
import { MAX_FRAME, METADATA, METADATA_ANSWER } from './frames.ts'

export type Connection = ReturnType<Libp2p['getConnections']>[number]
export type Stream = Awaited<ReturnType<Connection['newStream']>>

export const DIAL_MS = 12_000
const MAX_CONNECTIONS = 4
/** Publishes run side by side, each on a stream of its own. */
const MAX_STREAMS = 1000
/** Relays push each message on a stream of its own, and the library hangs up at five a second. */
const NEW_STREAMS_PER_SECOND = 1000

/** A node that dials relays and never listens. */
export async function createNode(privateKey: Libp2pOptions['privateKey']): Promise<Libp2p> {
  const node = await createLibp2p({
    start: false,
    privateKey,
    transports: [tcp()],
    streamMuxers: [yamux(), mplex({ disconnectThreshold: NEW_STREAMS_PER_SECOND })].map(
      withEarlyNames,
    ),
    connectionEncrypters: [noise()],
    connectionManager: {
      maxConnections: MAX_CONNECTIONS,
      dialTimeout: DIAL_MS,
      addressDialTimeout: DIAL_MS,
    },
    nodeInfo: { userAgent: 'quorl-desktop' },
    services: { identify: identify(), ping: ping() },
  })
  // Every question gets the same answer; its content is read but not looked at.
  await node.handle(METADATA, async (stream) => {
    const frames = lpStream(stream, { maxDataLength: MAX_FRAME })
    await frames.read()
    await frames.write(METADATA_ANSWER)
    await stream.close()
  })
  return node
}

export async function* readFrames(stream: Stream): AsyncGenerator<Uint8Array> {
  // One decoder serves the whole stream, because a chunk may end inside a frame or hold several.
  // It keeps the remainder for the next chunk.
  const decoder = new LengthPrefixedDecoder({ maxDataLength: MAX_FRAME })
  for await (const chunk of stream) {
    for (const frame of decoder.decode(chunk)) yield frame.subarray()
  }
}

/**
 * Not awaited by `exchange`, so a slow close does not delay an answer that has already arrived.
 */
function closeStream(stream: Stream, signal: AbortSignal): void {
  stream.close({ signal }).catch((error) => {
    stream.abort(error)
    console.warn('[desktop-waku] stream_close_failed', { message: messageOf(error) })
  })
}

/** One question and its answer, on a stream of their own. */
export async function exchange(
  connection: Connection,
  protocol: string,
  request: Uint8Array,
  signal: AbortSignal,
): Promise<Uint8Array> {
  let stream: Stream | undefined
  try {
    stream = await connection.newStream(protocol, {
      signal,
      maxOutboundStreams: MAX_STREAMS,
      negotiateFully: false,
    })
    const frames = lpStream(stream, { maxDataLength: MAX_FRAME })
    const names = namesFor(protocol)
    // The names and the request leave in one write, without waiting for the relay to agree first,
    // which saves a round trip.
    await frames.writeV([...names, request], { signal })
    // The relay's replies to both names come before its answer, in the same order. Reading the
    // answer first would take a name for it.
    for (const name of names) assertAgreed(name, (await frames.read({ signal })).subarray())
    // `slice` yields one plain `Uint8Array` from what may be a list of pieces.
    const answer = (await frames.read({ signal })).slice()
    closeStream(stream, signal)
    return answer
  } catch (cause) {
    const error = explain(cause, protocol, signal)
    console.warn('[desktop-waku] request_failed', { protocol, message: messageOf(error) })
    // There is no stream yet if opening it was what failed.
    stream?.abort(error)
    throw error
  }
}

function explain(cause: unknown, protocol: string, signal: AbortSignal): Error {
  // Checked first, because an abort can surface as various errors. A timeout also ends up here,
  // since the caller's signal includes one.
  if (signal.aborted) return new DesktopTransportError('ERR_WAKU_CANCELLED', 'request', { cause })
  if (!(cause instanceof Error)) return new Error(String(cause))
  // The stream ended before a whole frame had come, as when a relay closes without answering.
  if (cause.name !== 'UnexpectedEOFError') return cause
  return new DesktopTransportError('ERR_WAKU_EMPTY_RESPONSE', protocol, { cause })
}
