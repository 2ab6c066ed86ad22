/*
 * Keeps one subscriber per peer name for a single relay and answers the filter requests that
 * change its topics. Requests and deliveries meet in the same map: `answer` finds or creates the
 * entry and edits its topic set, while `deliver` offers a message to the entries, which pass over
 * topics they do not have.
 */
import { groupOf } from '../lib/addresses.ts'
import { encode, type Values } from '../lib/protobuf.ts'
import { createSubscriber, type Subscriber } from './subscriber.ts'
import {
  type FILTER_REQUEST,
  FILTER_RESPONSE,
  PUBSUB_TOPIC,
  type WakuMessage,
} from './waku-frames.ts'
import type { Connection } from './waku-node.ts'

const PING = 0
const SUBSCRIBE = 1
const UNSUBSCRIBE = 2
const UNSUBSCRIBE_ALL = 3

/** Who gets which topics at one relay. `isLost` decides for one member of a group. */
export function createSubscriptions(isLost: (account: string, topic: string) => boolean) {
  const subscribers = new Map<string, Subscriber>()

  /**
   * A client that was stopped hard comes back under the same name while its old connection still
   * looks alive: the newest connection is the one that counts.
   */
  function subscriberOn(connection: Connection): Subscriber {
    const peer = connection.remotePeer.toString()
    const known = subscribers.get(peer)
    if (known?.connection === connection) return known
    // A late request on the older connection is applied to the newer one's subscriber instead of
    // replacing it.
    if (known && known.connection.timeline.open > connection.timeline.open) return known
    const subscriber = createSubscriber(connection)
    subscribers.set(peer, subscriber)
    connection.addEventListener('close', () => {
      // A replaced connection may close long after its successor came, and must not take the
      // successor's entry with it.
      if (subscribers.get(peer) === subscriber) subscribers.delete(peer)
    })
    return subscriber
  }

  function apply({ type = PING, ...request }: Values<typeof FILTER_REQUEST>, topics: Set<string>) {
    const { pubsubTopic, contentTopics = [] } = request
    // A request without a type counts as a ping. 404 tells the client that it has no topics here
    // and has to subscribe again.
    if (type === PING) return topics.size > 0 ? 200 : 404
    // Stands before the check of the topics, because this request needs to name none.
    if (type === UNSUBSCRIBE_ALL) {
      topics.clear()
      return 200
    }
    if (pubsubTopic !== PUBSUB_TOPIC || contentTopics.length === 0) return 400
    if (type !== SUBSCRIBE && type !== UNSUBSCRIBE) return 400
    for (const topic of contentTopics) {
      if (type === SUBSCRIBE) topics.add(topic)
      else topics.delete(topic)
    }
    return 200
  }

  return {
    async answer(request: Values<typeof FILTER_REQUEST>, connection: Connection) {
      const statusCode = apply(request, subscriberOn(connection).topics)
      const statusDesc = { 200: 'OK', 400: 'BAD_REQUEST', 404: 'NOT_FOUND' }[statusCode]
      return encode(FILTER_RESPONSE, { requestId: request.requestId, statusCode, statusDesc })
    },

    deliver(message: WakuMessage): void {
      const { contentTopic = '' } = message
      for (const subscriber of subscribers.values()) {
        // Only a group topic can be lost for one member. On other topics, or for a client without
        // an inbox, `account` is falsy and the message goes on.
        const account = groupOf(contentTopic) && subscriber.account()
        if (!account || !isLost(account, contentTopic)) subscriber.deliver(message)
      }
    },

    hears: (topic: string): boolean =>
      [...subscribers.values()].some(({ topics }) => topics.has(topic)),

    forget(): void {
      for (const { topics } of subscribers.values()) topics.clear()
    },
  }
}
