/*
 * Tests both ends of the pairing channel over an in-memory transport: how often a grant is sent,
 * and what the receiver hears and closes. The fake line hands a payload straight to the listener
 * of its topic and logs connects, disconnects and publications, so an empty log proves that the
 * connection was left alone.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { utf8 } from '../../../lib/index.ts'
import {
  type PairChannelMessage,
  PairReceiver,
  type PairTransport,
  publishPairChannel,
} from './index.ts'

const message: PairChannelMessage = { channelId: 'c1', d1EphPub: 'aa', ciphertext: 'bb' }

/** Delivers at once, and notes what happens to the connection. */
function transport(connected: Promise<void> = Promise.resolve()) {
  // Holds one listener for each topic; a second subscription to the same topic replaces the first.
  const listeners = new Map<string, (payload: Uint8Array) => void>()
  const log: string[] = []
  const line: PairTransport = {
    async connect() {
      // A test can hold this promise back to keep the connection in the making.
      await connected
      log.push('connected')
    },
    async disconnect() {
      log.push('disconnected')
    },
    async publish(topic, payload, { ephemeral }) {
      log.push(`${topic} ${ephemeral}`)
      listeners.get(topic)?.(payload)
    },
    subscribe(topic, listener) {
      listeners.set(topic, listener)
      return () => void listeners.delete(topic)
    },
  }
  return { line, log, listeners }
}

describe('a grant on its way', () => {
  it('goes out six times, the last time after 13 seconds', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { line, log } = transport()
    await publishPairChannel(line, async () => true, message)
    expect(log).toEqual(['/kestro/pair/c1 true'])
    // Sends fall at 0, 1500, 3500, 6000 and 9000 ms, which makes five; the sixth is due at 13,000,
    // one millisecond later.
    await vi.advanceTimersByTimeAsync(12_999)
    expect(log).toHaveLength(5)
    await vi.advanceTimersByTimeAsync(100_000)
    expect(log).toHaveLength(6)
  })

  it('does not go out without a connection', async () => {
    const { line, log } = transport()
    // Both failures come before the first publication, so no repeats are scheduled either.
    await expect(publishPairChannel(undefined, async () => true, message)).rejects.toThrow('未启动')
    await expect(publishPairChannel(line, async () => false, message)).rejects.toThrow('较慢')
    expect(log).toEqual([])
  })
})

describe('the receiver of a grant', () => {
  const receiverOn = (shared: PairTransport | null, own: PairTransport) =>
    new PairReceiver({ sharedTransport: async () => shared, temporaryTransport: () => own })

  it('hears its own channel only, and leaves a borrowed connection alone', async () => {
    const { line, log, listeners } = transport()
    const receiver = receiverOn(line, transport().line)
    const heard: PairChannelMessage[] = []
    expect(() => receiver.listen('c1', () => {})).toThrow('未 open')
    await receiver.open()
    receiver.listen('c0', (grant) => heard.push(grant))
    receiver.listen('c1', (grant) => heard.push(grant))

    // All of these arrive on the topic of c1, so the message for c0 is dropped because of the
    // channel id inside it, not because of its topic. The others lack fields or are no record at
    // all.
    for (const payload of [message, { ...message, channelId: 'c0' }, { channelId: 'c1' }, null]) {
      listeners.get('/kestro/pair/c1')?.(utf8(JSON.stringify(payload)))
    }
    listeners.get('/kestro/pair/c1')?.(utf8('{'))
    expect(heard).toEqual([message])

    await receiver.close()
    expect(log).toEqual([])
    await expect(receiver.open()).rejects.toThrow('已关闭')
  })

  it('takes down its own connection, even one that comes about after it was closed', async () => {
    const connecting = Promise.withResolvers<void>()
    const { line, log } = transport(connecting.promise)
    const receiver = receiverOn(null, line)
    const opening = receiver.open()
    // One turn lets the receiver get past the shared transport and begin to connect. Closed any
    // earlier, it would never make a connection of its own and the log would stay empty.
    await Promise.resolve()
    const closing = receiver.close()
    connecting.resolve()
    await Promise.all([opening, closing])
    expect(log).toEqual(['connected', 'disconnected'])
  })
})
