/*
 * Drives the transport over fake connections that log each step with the number of their
 * connection, so a test can compare the exact order of requests. `setUp` also hands out the events
 * of each connection, with which a test plays the relay: it delivers messages or reports a loss. A
 * step ends at once unless `hold` or `fail` was called for it beforehand. Subscribing runs in a
 * queue, so tests use `vi.waitFor` on the log where no promise they hold covers that work.
 */
import { messageOf } from '@quorl/app-core/lib'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { createWakuTransport, type WakuConnectionEvents } from './transport.ts'

type Step = 'start' | 'stop' | 'publish' | 'subscribe' | 'unsubscribe'

/** Connections that note what is asked of them; the test says which steps fail or wait. */
function setUp() {
  const log: string[] = []
  const events: WakuConnectionEvents[] = []
  const answers = new Map<string, () => Promise<void>>()
  const transport = createWakuTransport((own) => {
    // `push` returns the new length, so the connection logged as 1 has its events at `events[0]`.
    const id = events.push(own)
    const note = (step: Step) => async (topic?: unknown, _?: unknown, more?: unknown) => {
      // `start` is given a signal and `stop` nothing, so both are noted by their bare names, the
      // other steps with their topic. `hold` and `fail` must be given this same text, such as
      // `subscribe b`.
      const what = typeof topic === 'string' ? `${step} ${topic}` : step
      log.push(`${id} ${what}`)
      if (more) log.push(JSON.stringify(more))
      await answers.get(what)?.()
    }
    return {
      start: note('start'),
      stop: note('stop'),
      publish: note('publish'),
      // The flag becomes part of the text: `subscribe a` when the topic may switch, `subscribe a
      // here` when it may not.
      subscribe: (topic, maySwitch) => note('subscribe')(maySwitch ? topic : `${topic} here`),
      unsubscribe: note('unsubscribe'),
    }
  })

  /** Makes this step wait; the test lets it end. */
  function hold(step: string): PromiseWithResolvers<void> {
    const held = Promise.withResolvers<void>()
    answers.set(step, () => {
      // Removed before it is used, so that only the next such step is affected. A retry, or the
      // same step on a later connection, goes through.
      answers.delete(step)
      return held.promise
    })
    return held
  }
  // The promise is rejected before the step asks for it, so the step must follow soon, before the
  // microtasks run dry, or Node reports an unhandled rejection.
  const fail = (step: string) => hold(step).reject(new Error('ERR_RELAY'))
  return { transport, log, events, hold, fail }
}

const PAYLOAD = new Uint8Array([1])
const ignore = () => {}

function useFakeTimers(): void {
  vi.useFakeTimers()
  // Runs after a failed test too, so that later tests don't inherit a clock that stands still.
  onTestFinished(() => void vi.useRealTimers())
}

describe('topics', () => {
  it('are subscribed once for all their listeners, as soon as there is a connection', async () => {
    const { transport, log } = setUp()
    const recovered = vi.fn()
    transport.onRealtimeRecovered(recovered)
    const leave = [transport.subscribe('a', ignore), transport.subscribe('a', ignore)]
    expect(log).toEqual([])

    // The second call joins the attempt under way, and the one after it finds the state
    // `connected` and returns.
    await Promise.all([transport.connect(), transport.connect()])
    await transport.connect()
    expect(log).toEqual(['1 start', '1 subscribe a'])
    expect(recovered).toHaveBeenCalledOnce()

    // Leaving twice must not count for the other listener: the topic keeps one until `leave[1]`,
    // and only that one unsubscribes.
    leave[0]()
    leave[0]()
    leave[1]()
    await vi.waitFor(() => expect(log.slice(2)).toEqual(['1 unsubscribe a']))
  })

  it('stay subscribed for those who come back at once', async () => {
    const { transport, log } = setUp()
    const leave = transport.subscribe('a', ignore)
    await transport.connect()
    // This queues an unsubscribe, but by the time it runs the topic has listeners again and
    // nothing is sent. The confirmation was dropped on leaving, hence the second `subscribe a`.
    leave()
    transport.subscribe('a', ignore)
    await vi.waitFor(() => expect(log).toEqual(['1 start', '1 subscribe a', '1 subscribe a']))
  })

  it('bring each listener bytes of its own, past one that fails', async () => {
    const { transport, events } = setUp()
    const got: Uint8Array[] = []
    transport.subscribe('a', (payload) => {
      payload.fill(9)
      throw new Error('ERR_LISTENER')
    })
    const leave = transport.subscribe('a', (payload) => got.push(payload))
    await transport.connect()
    // The first listener overwrites its bytes with 9 and throws. The second still gets 1, since
    // each callback is given a fresh copy.
    events[0].message('a', Buffer.from(PAYLOAD))
    events[0].message('b', PAYLOAD)
    leave()
    events[0].message('a', PAYLOAD)
    expect(got).toEqual([new Uint8Array([1])])
  })

  it('need a name', () => {
    expect(() => setUp().transport.subscribe('', ignore)).toThrow('ERR_WAKU_TOPIC: subscribe')
  })
})

describe('health', () => {
  it('is good while every topic is confirmed', async () => {
    const { transport, events, hold } = setUp()
    const health: boolean[] = []
    transport.onFilterHealth((healthy) => health.push(healthy))
    await transport.connect()
    expect(health).toEqual([false])

    const leave = transport.subscribe('a', ignore)
    await vi.waitFor(() => expect(health).toEqual([false, true]))
    const answer = hold('subscribe b')
    transport.subscribe('b', ignore)
    // Checked without waiting: two topics with one confirmed is unhealthy from the moment of
    // subscribing.
    expect(health.at(-1)).toBe(false)
    answer.resolve()
    await vi.waitFor(() => expect(health.at(-1)).toBe(true))
    leave()
    expect(health).toHaveLength(4)

    // The first loss turns health from true to false. The second changes nothing, yet is told as
    // well, because a connection that is down is reported even when health was already false.
    events[0].lost(true, false)
    events[0].lost(true, false)
    expect(health.slice(4)).toEqual([false, false])
    expect(transport.state).toBe('reconnecting')
  })
})

describe('after a loss of the subscriptions', () => {
  // A loss at the same relay leaves the topics free to switch. After a move to another relay they
  // must stay there, which the log shows as `here`.
  it.each([
    ['the same relay', false, ['1 subscribe a', '1 subscribe b']],
    ['another relay', true, ['1 subscribe a here', '1 subscribe b here']],
  ])('all are made anew: %s', async (_, switchedPeer, expected) => {
    const { transport, log, events } = setUp()
    transport.subscribe('a', ignore)
    transport.subscribe('b', ignore)
    await transport.connect()
    log.length = 0
    events[0].lost(false, switchedPeer)
    await vi.waitFor(() => expect(log).toEqual(expected))
    expect(transport.state).toBe('connected')
  })

  it('a change of relays on the way takes one more round', async () => {
    const { transport, log, events, hold } = setUp()
    transport.subscribe('a', ignore)
    transport.subscribe('b', ignore)
    await transport.connect()
    log.length = 0
    const answer = hold('subscribe b')
    const refresh = transport.refreshSubscriptions('foreground')
    await vi.waitFor(() => expect(log).toHaveLength(2))
    events[0].lost(false, true)
    expect(transport.refreshSubscriptions('foreground')).toBe(refresh)
    answer.resolve()
    await refresh
    // The loss cleared the confirmation of `a`, while `b` was answered after it and counts as
    // confirmed. The extra round therefore asks for `a` alone, and without leave to switch.
    expect(log).toEqual(['1 subscribe a', '1 subscribe b', '1 subscribe a here'])
  })

  it('nothing is done until it is needed, and a failure is told', async () => {
    const { transport, log, events, fail } = setUp()
    transport.subscribe('a', ignore)
    await transport.connect()
    log.length = 0
    let needed = false
    transport.setRealtimeNeeded(() => needed)
    // The loss is remembered though nothing is done about it, so a later `refreshIfLost` still
    // finds work.
    events[0].lost(false, false)
    await transport.refreshIfLost('foreground')
    expect(log).toEqual([])

    needed = true
    fail('subscribe a')
    await expect(transport.refreshIfLost('foreground')).rejects.toThrow('ERR_WAKU_REFRESH')
    // The failed refresh left the loss standing, so this call tries again and succeeds. The next
    // one finds nothing lost, which makes two requests in all.
    await transport.refreshIfLost('foreground')
    await transport.refreshIfLost('foreground')
    expect(log).toEqual(['1 subscribe a', '1 subscribe a'])
  })
})

describe('connections', () => {
  it('follow each other: the old one has stopped before the next one starts', async () => {
    const { transport, log, events, hold } = setUp()
    transport.subscribe('a', ignore)
    await transport.connect()
    events[0].lost(true, false)
    const stopped = hold('stop')
    const connected = transport.connect()
    expect(transport.state).toBe('reconnecting')
    await vi.waitFor(() => expect(log.at(-1)).toBe('1 stop'))
    stopped.resolve()
    await connected
    expect(log.slice(2)).toEqual(['1 stop', '2 start', '2 subscribe a'])

    // A late event of the replaced connection must not touch the state of the one that now stands.
    events[0].lost(true, false)
    expect(transport.state).toBe('connected')
  })

  it('that fail to start are stopped', async () => {
    const { transport, log, fail } = setUp()
    fail('start')
    await expect(transport.connect()).rejects.toThrow('ERR_RELAY')
    expect([transport.state, log]).toEqual(['closed', ['1 start', '1 stop']])
  })

  it('end with everything that was subscribed', async () => {
    const { transport, log, events, hold } = setUp()
    const got = vi.fn()
    const leave = transport.subscribe('a', got)
    // Never resolved: only the abort by `disconnect` ends this start. The second connection isn't
    // held, as the answer is used up.
    hold('start')
    const connecting = transport.connect()
    await vi.waitFor(() => expect(log).toEqual(['1 start']))
    await transport.disconnect()
    await expect(connecting).rejects.toThrow('ERR_WAKU_CANCELLED: connect')
    expect(transport.state).toBe('closed')

    await transport.connect()
    events[1].message('a', PAYLOAD)
    // The topic went with `disconnect`, so leaving now must not send an unsubscribe on the new
    // connection.
    leave()
    expect(log).toEqual(['1 start', '1 stop', '2 start'])
    expect(got).not.toHaveBeenCalled()
  })

  it('that hang are given up, and the next one does not wait for what they left undone', async () => {
    useFakeTimers()
    const { transport, log, hold } = setUp()
    transport.subscribe('a', ignore)
    hold('subscribe a')
    const reconnected = new Promise<void>((done) => {
      // Called once on registration, while still `idle`, hence the check. The call that counts
      // comes from the timeout and connects again from inside the listener.
      transport.onFilterHealth(() => {
        if (transport.state === 'reconnecting') done(transport.connect())
      })
    })
    // Both must run together: under fake timers the hanging subscribe ends only when the clock is
    // moved by the default limit of 15 seconds.
    await Promise.all([transport.connect(), vi.advanceTimersByTimeAsync(15_000)])
    await reconnected
    expect(transport.state).toBe('connected')
    expect(log).toEqual(['1 start', '1 subscribe a', '1 stop', '2 start', '2 subscribe a'])
  })
})

describe('publishing', () => {
  it('passes on what it was given at the time', async () => {
    const { transport, log } = setUp()
    await expect(transport.publish('a', PAYLOAD)).rejects.toThrow('ERR_WAKU_NOT_CONNECTED')
    await transport.connect()
    await transport.publish('a', PAYLOAD)
    // The highest version accepted. The defaults are written after the given options, so the keys
    // keep the caller's order here: `version` comes first in the JSON.
    await transport.publish('a', PAYLOAD, { version: 0xffff_ffff, ephemeral: false })
    expect(log.slice(1)).toEqual([
      '1 publish a',
      '{"ephemeral":true,"version":0}',
      '1 publish a',
      '{"version":4294967295,"ephemeral":false}',
    ])
  })

  // The limits from outside: 2 ** 32 is one above the highest version. Each is refused before the
  // connection is asked, so the log holds only the start.
  it.each([
    ['no topic', '', PAYLOAD, 0],
    ['no payload', 'a', new Uint8Array(), 0],
    ['too high a version', 'a', PAYLOAD, 2 ** 32],
    ['half a version', 'a', PAYLOAD, 0.5],
  ])('refuses %s', async (_, topic, payload, version) => {
    const { transport, log } = setUp()
    await transport.connect()
    await expect(transport.publish(topic, payload, { version })).rejects.toThrow('ERR_WAKU_MESSAGE')
    expect(log).toEqual(['1 start'])
  })

  it('does not count where the connection was replaced meanwhile', async () => {
    const { transport, events, hold } = setUp()
    await transport.connect()
    const answer = hold('publish a')
    const published = transport.publish('a', PAYLOAD)
    events[0].lost(true, false)
    // Aborts the old connection before it returns, so the relay's answer on the next line comes
    // too late, although it is a success.
    const connected = transport.connect()
    answer.resolve()
    await expect(published).rejects.toThrow('ERR_WAKU_CANCELLED: publish')
    await connected
  })

  it('gives up a relay that never answers', async () => {
    useFakeTimers()
    const { transport, log, hold } = setUp()
    await transport.connect()
    hold('publish a')
    // The handler is attached at once, because the rejection happens while the clock is being
    // moved and would otherwise be unhandled.
    const failure = transport.publish('a', PAYLOAD).catch(messageOf)
    await vi.advanceTimersByTimeAsync(14_999)
    expect(transport.state).toBe('connected')
    await vi.advanceTimersByTimeAsync(1)
    expect(await failure).toBe('ERR_WAKU_TIMEOUT: publish')
    expect([transport.state, log.at(-1)]).toEqual(['reconnecting', '1 stop'])
  })
})
