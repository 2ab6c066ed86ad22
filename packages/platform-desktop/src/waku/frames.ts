/*
 * Defines the protobuf messages exchanged with relays, along with the protocol names and the size
 * limit. Small field codecs are combined into records, which nest into the request, answer and
 * push frames. The numbers are protobuf field numbers, so changing one breaks the exchange with
 * relays.
 */
import { utf8 } from '@quorl/app-core/lib'
import {
  bool,
  bytes,
  type Field,
  nested,
  recordCodec,
  repeated,
  uint,
  Writer,
} from '@quorl/app-core/lib/proto'

export const CLUSTER = 57180
export const SHARD = 0
export const PUBSUB_TOPIC = `/waku/2/rs/${CLUSTER}/${SHARD}`
/**
 * 1,048,576 bytes, used both for outgoing publishes and for incoming frames.
 */
export const MAX_FRAME = 1 << 20

export const METADATA = '/vac/waku/metadata/1.0.0'
export const LIGHT_PUSH = '/vac/waku/lightpush/2.0.0-beta1'
export const FILTER_SUBSCRIBE = '/vac/waku/filter-subscribe/2.0.0-beta1'
export const FILTER_PUSH = '/vac/waku/filter-push/2.0.0-beta1'

export const FILTER = { ping: 0, subscribe: 1, unsubscribe: 2 } as const

const decoder = new TextDecoder()
const textOf = (encoded: Uint8Array): string => decoder.decode(encoded)

const text = (number: number): Field<string> => ({
  number,
  write(out, value) {
    if (value) out.bytes(number, utf8(value))
  },
  read: (input) => textOf(input.view()),
  empty: () => '',
})

/** Zigzag numbers that are never negative: twice their value. */
const sint64 = (number: number): Field<number> => ({
  number,
  // Zigzag maps 5 to 10 and would map -5 to 9, so doubling is right only from zero up.
  write: (out, value) => void out.varint(number, value * 2),
  read: (input) => input.uint() / 2,
  empty: () => 0,
})

const wakuMessage = recordCodec(
  { payload: bytes(1), contentTopic: text(2) },
  /** The time is in nanoseconds, of which a number holds all but the last digits. */
  { version: uint(3), timestamp: sint64(10), ephemeral: bool(31) },
)

const pushRequest = recordCodec({ pubsubTopic: text(1) }, { message: nested(2, wakuMessage) })
const pushResponse = recordCodec({ isSuccess: bool(1), info: text(2) }, {})

/**
 * One codec serves both directions: a publish fills `request`, the relay's answer fills
 * `response`.
 */
export const pushRpc = recordCodec(
  { requestId: text(1) },
  { request: nested(2, pushRequest), response: nested(3, pushResponse) },
)

export const filterRequest = recordCodec(
  {
    requestId: text(1),
    type: uint(2),
    pubsubTopic: text(10),
    contentTopics: repeated(11, { encode: utf8, decode: textOf }),
  },
  {},
)

export const filterResponse = recordCodec(
  { requestId: text(1), statusCode: uint(10), statusDesc: text(11) },
  {},
)

/**
 * The message is field 1 and the topic field 2, the reverse of `pushRequest`.
 */
export const messagePush = recordCodec(
  { pubsubTopic: text(2) },
  { message: nested(1, wakuMessage) },
)

export const METADATA_ANSWER = new Writer().varint(1, CLUSTER).varint(2, SHARD).finish()
