import { utf8 } from '@quorl/app-core/lib'
import type { Libp2pOptions } from 'libp2p'
import { DesktopTransportError } from './errors.ts'

type MuxerFactory = NonNullable<Libp2pOptions['streamMuxers']>[number]

const HELLO = '/multistream/1.0.0'

/** Both sides begin a stream with these: the one that opens it asks, the other one agrees. */
export const namesFor = (protocol: string): Uint8Array[] =>
  [HELLO, protocol].map((name) => utf8(`${name}\n`))

/** Whoever does not know a protocol answers "na" to its name. */
export function assertAgreed(name: Uint8Array, answer: Uint8Array): void {
  if (Buffer.compare(name, answer) === 0) return
  throw new DesktopTransportError('ERR_WAKU_PROTOCOL', 'request')
}

/**
 * Hands out a stream without asking for its protocol, which takes a round trip, where it is opened with
 * `negotiateFully: false`: whoever opens it sends the names with the first request. The library
 * has that option, and asks all the same.
 */
export const withEarlyNames =
  (make: MuxerFactory): MuxerFactory =>
  (components) => {
    const factory = make(components)
    const createStreamMuxer: typeof factory.createStreamMuxer = (connection) => {
      const muxer = factory.createStreamMuxer(connection)
      const createStream = muxer.createStream.bind(muxer)
      muxer.createStream = async (options = {}) => {
        const stream = await createStream(options)
        const isEarly = 'negotiateFully' in options && options.negotiateFully === false
        if (isEarly && options.protocol) stream.protocol = options.protocol
        return stream
      }
      return muxer
    }
    return { protocol: factory.protocol, createStreamMuxer }
  }
