/*
 * Holds the names, limits and message layouts that a relay and its clients must share. Each schema
 * gives a field its number on the wire and its kind, with 'many' for a repeated one, and `Values`
 * derives the TypeScript type from it.
 */
import type { Schema, Values } from '../lib/protobuf.ts'

export const CLUSTER = 57180
export const SHARD = 0
/**
 * Comes out as /waku/2/rs/57180/0, and requests are compared with exactly this text.
 */
export const PUBSUB_TOPIC = `/waku/2/rs/${CLUSTER}/${SHARD}`
/**
 * 1,048,576 bytes, the longest request frame that `serve` reads.
 */
export const MAX_FRAME = 1 << 20

export const METADATA = '/vac/waku/metadata/1.0.0'
export const LIGHT_PUSH = '/vac/waku/lightpush/2.0.0-beta1'
export const FILTER_SUBSCRIBE = '/vac/waku/filter-subscribe/2.0.0-beta1'
export const FILTER_PUSH = '/vac/waku/filter-push/2.0.0-beta1'

/** The timestamp is a zigzag number, which is passed on as it came. */
export const WAKU_MESSAGE = {
  payload: [1, 'bytes'],
  contentTopic: [2, 'text'],
  version: [3, 'number'],
  timestamp: [10, 'long'],
  meta: [11, 'bytes'],
  ephemeral: [31, 'flag'],
} as const satisfies Schema

export type WakuMessage = Values<typeof WAKU_MESSAGE>

/**
 * One layout for both directions: the answer fills `response` and repeats the `requestId` of the
 * request.
 */
export const PUSH_RPC = {
  requestId: [1, 'text'],
  request: [2, { pubsubTopic: [1, 'text'], message: [2, WAKU_MESSAGE] }],
  response: [3, { isSuccess: [1, 'flag'], info: [2, 'text'] }],
} as const satisfies Schema

export const FILTER_REQUEST = {
  requestId: [1, 'text'],
  type: [2, 'number'],
  pubsubTopic: [10, 'text'],
  contentTopics: [11, 'text', 'many'],
} as const satisfies Schema

export const FILTER_RESPONSE = {
  requestId: [1, 'text'],
  statusCode: [10, 'number'],
  statusDesc: [11, 'text'],
} as const satisfies Schema

export const MESSAGE_PUSH = {
  message: [1, WAKU_MESSAGE],
  pubsubTopic: [2, 'text'],
} as const satisfies Schema

export const METADATA_RPC = {
  clusterId: [1, 'number'],
  shards: [2, 'number', 'many'],
} as const satisfies Schema
