/*
 * Drives the ingress of call events with a map for a disk, a clock set by hand and a consumer that
 * records what it gets. Passing the same map to a second start plays a restart: the ends of calls
 * come back from it, while memory begins empty. The answers of accept are checked along with what
 * reached the consumer, since an event may be let in and still wait.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ALICE, BOB } from '../message/testing/account.ts'
import { createCallEventIngressModule } from './event-ingress.ts'
import { createCallTerminalStoreModule } from './terminal-store.ts'
import { event, missed } from './testing/events.ts'

// With void the hook returns nothing; vitest would call a returned function, such as the spy, as a
// cleanup.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))

async function start(disk = new Map<string, unknown>()) {
  const clock = { now: 0 }
  const serverTimeNow = () => clock.now
  const kvSet = vi.fn(async (key: string, value: unknown) => void disk.set(key, value))
  const terminals = createCallTerminalStoreModule({
    kvGet: async (key) => disk.get(key),
    kvSet,
    serverTimeNow,
  })
  const ingress = createCallEventIngressModule({ terminals, linkCallRef() {}, serverTimeNow })
  await ingress.activateAccount(ALICE)
  const consume = vi.fn(async (_: unknown) => {})
  return Object.assign(ingress, { clock, consume, disk, kvSet })
}

it('lets each event in once, and none of others or that makes no sense', async () => {
  const { accept, bind, consume, deactivate } = await start()
  await bind({ consume })
  const hangup = event('a', 'call.hangup', { terminal: missed() })
  // The second call finds the first under way, waits for its outcome and then counts as a
  // duplicate.
  expect(await Promise.all([accept(hangup), accept(hangup)])).toEqual(['delivered', 'duplicate'])
  // The same reference from another peer is a different event, as the peer is part of the key.
  const sameRef = event('a', 'call.hangup', { terminal: missed(), peerDid: ALICE })
  const outcomes = [
    await accept(hangup),
    await accept(sameRef),
    await accept({ ...hangup, ref: 'b', accountDid: BOB }),
    await accept(event('c', 'call.hangup', { terminal: missed({ endedAtMs: 0n }) })),
    await accept(event('d', 'call.group_rekey', { generation: 1 })),
    await accept(event('d', 'call.group_rekey', { generation: 2 })),
  ]
  expect(outcomes.join()).toBe('duplicate,delivered,foreign,suppressed,delivered,delivered')
  // The first hangup, the one of the other peer and both rekeys, which share a reference but
  // differ in generation.
  expect(consume).toHaveBeenCalledTimes(4)
  deactivate()
  expect(await accept(event('e', 'call.hangup'))).toBe('foreign')
})

it('lets no invitation ring after its call, also across a restart, until two minutes later', async () => {
  const before = await start()
  // The object carries its own consume, so it can serve as the consumer too.
  await before.bind(before)
  await before.accept(event('a', 'call.cancel'))
  const { accept, bind, consume, clock } = await start(before.disk)
  await bind({ consume })
  // The call ended at 0, so this is the last moment at which its end still holds; one millisecond
  // more lets the invitation through.
  clock.now = 120_000
  expect(await accept(event('b', 'call.invite'))).toBe('suppressed')
  // An invite id of 16 bytes marks a meeting that begins anew, which the earlier end does not hold
  // back.
  const inviteWindow = { inviteId: new Uint8Array(16) } as never
  expect(await accept(event('c', 'call.group_invite', { inviteWindow }))).toBe('delivered')
  clock.now++
  expect(await accept(event('d', 'call.invite'))).toBe('delivered')
})

it.each(['the disk is full', 'nobody could take it'])('takes an event again if %s', async (why) => {
  const { accept, bind, consume, kvSet } = await start()
  await bind({ consume })
  // The hangup is first noted on the disk and then consumed, so these are the two steps that can
  // fail.
  const failing = why === 'the disk is full' ? kvSet : consume
  failing.mockRejectedValueOnce(new Error('ERR_ONCE'))
  const hangup = event('a', 'call.hangup')
  await expect(accept(hangup)).rejects.toThrow('ERR_ONCE')
  // Delivered and not duplicate: a failed event gives up its key.
  expect(await accept(hangup)).toBe('delivered')
})

it('keeps events in their order until somebody takes them, but not for ever', async () => {
  const { accept, bind, consume, clock, holds } = await start()
  const ringing = (ref: string) => event(ref, 'call.ringing', { receivedAt: clock.now })
  expect(await accept(ringing('old'))).toBe('buffered')
  // The event received at 0 is now older than the 120_000 that are allowed, and the next accept
  // clears it away.
  clock.now = 120_001
  for (const ref of 'abc') await accept(ringing(ref))
  expect([holds('old'), holds('b'), holds('')]).toEqual([false, true, false])
  // The consumer takes a, fails on b and takes c. One failure does not stop the events behind it.
  consume.mockImplementationOnce(async () => {}).mockRejectedValueOnce(new Error('ERR_ONCE'))
  await expect(bind({ consume })).rejects.toThrow('ERR_ONCE')
  // Just b has gone back to the buffer, so the second binding hands over b alone, which makes
  // abcb.
  await bind({ consume })
  const refs = consume.mock.calls.map(([each]) => (each as { ref: string }).ref)
  expect(refs.join('')).toBe('abcb')
})
