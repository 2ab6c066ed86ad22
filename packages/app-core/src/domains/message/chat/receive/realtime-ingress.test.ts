/*
 * Checks that work for live messages is shared while some of it is still under way. Ports that
 * return promises settled by the test keep a pull or a receipt open while more messages arrive.
 * The number of calls then tells how much was shared, and the last arguments tell what a shared
 * receipt covers.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createRealtimeIngress } from './realtime-ingress.ts'
import { aliceAndBob, quiet } from './testing/scenes.ts'

beforeEach(quiet)

it('pulls once for all gaps that show meanwhile', async () => {
  const { bob, a, b } = await aliceAndBob()
  const pulls: (() => void)[] = []
  const pullPeer = vi.fn(() => new Promise<void>((end) => pulls.push(end)))
  const { onIncoming } = createRealtimeIngress({ ...b.ingressPorts, pullPeer })
  await a.send(bob, 'lost')
  const sent = [await a.send(bob, '1'), await a.send(bob, '2'), await a.send(bob, '3')]

  const first = onIncoming(sent[0])
  await vi.waitFor(() => expect(pulls).toHaveLength(1))
  // These two return while the first pull is still open: each only marks in `gapPulls` that
  // another is wanted. One more pull answers both, so three gaps cost two pulls.
  await Promise.all(sent.slice(1).map((payload) => onIncoming(payload)))
  pulls[0]()
  await vi.waitFor(() => expect(pulls).toHaveLength(2))
  pulls[1]()
  await first
  expect(pullPeer).toHaveBeenCalledTimes(2)
})

it('takes a call that two notices brought once', async () => {
  const { bob, a, b } = await aliceAndBob()
  const ring = await a.send(bob, 'ring', { messageType: 18 })
  const merge = vi.spyOn(b.host, 'mergeDecrypted')
  // The second call finds the promise of the first under the same ref and gets that one.
  const calls = [b.ingestPushedCall(ring, 'ref'), b.ingestPushedCall(ring, 'ref')]
  expect(await Promise.all(calls)).toEqual([true, true])
  expect(merge).toHaveBeenCalledOnce()
})

it('confirms together what arrives while a confirmation is on its way', async () => {
  const { bob, a, b } = await aliceAndBob()
  const ends: (() => void)[] = []
  const sendReceipt = vi.fn(() => new Promise<void>((end) => ends.push(end)))
  const { onIncoming } = createRealtimeIngress({ ...b.ingressPorts, sendReceipt })
  for (const text of '123') await onIncoming(await a.send(bob, text))
  // The receipt for 1 is still open, so 2 and 3 wait; the next one names only 3, the highest of
  // the device.
  expect(ends).toHaveLength(1)
  ends[0]()
  await vi.waitFor(() => expect(ends).toHaveLength(2))
  const deviceHex = a.deps.selfDevKeys.deviceId
  expect(sendReceipt).toHaveBeenLastCalledWith(
    expect.anything(),
    [{ deviceHex, seq: 3 }],
    'delivered',
  )
})
