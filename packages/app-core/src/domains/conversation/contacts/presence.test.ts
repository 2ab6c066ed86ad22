/*
 * Drives the presence cache with faked time and faked store answers. Time decides whether a peer
 * is asked about again, so the tests step the clock to the edges of the freshness window and count
 * requests, version changes and callbacks.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { BatchPresenceUnavailable, type PresenceView } from '../../../gateways/index.ts'
import { didKey } from '../../../lib/index.ts'
import { createPeerPresence } from './presence.ts'

const [ANNE, BOB] = ['0a', '0b'].map((byte) => `did:vq:${byte.repeat(16)}`)
const online: PresenceView = { coarseSeen: 'online', visible: true }

// The faked clock must be in place before presenceOf runs, because that picks up Date.now at the
// call. The returned function is the cleanup after a test.
beforeEach(() => {
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

function presenceOf() {
  const batchGetPresence = vi.fn(async (_base: string, dids: readonly string[]) => {
    return new Map(dids.map((did) => [didKey(did), online]))
  })
  const getPresence = vi.fn(async () => online)
  const presence = createPeerPresence({
    batchGetPresence,
    getPresence,
    resolveStoreForDid: async () => 'store',
    serverTimeNow: Date.now,
  })
  return { ...presence, batchGetPresence, getPresence }
}

it('asks about many at once, and not again while the answer is fresh', async () => {
  const { loadPresenceMany, presenceSnapshot, getVersion, batchGetPresence } = presenceOf()
  // The blank and the repeated DID are left out, so four entries make two questions. One batch
  // raises the version once.
  expect(await loadPresenceMany([ANNE, BOB, '', ANNE])).toBe(2)
  expect([presenceSnapshot(ANNE), getVersion()]).toEqual([{ coarse: 'online', visible: true }, 1])
  // At 24,999 ms the answer is still fresh; one more makes 25,000, which is no longer below the
  // limit.
  vi.advanceTimersByTime(24_999)
  expect(await loadPresenceMany([ANNE, BOB])).toBe(0)
  vi.advanceTimersByTime(1)
  expect(await loadPresenceMany([ANNE])).toBe(1)
  // The answer now lies an hour in the future. Freshness uses the absolute distance, so it counts
  // as old instead of staying fresh for that hour.
  vi.setSystemTime(Date.now() - 3_600_000) // the clock was wrong, and is put right
  expect(await loadPresenceMany([ANNE])).toBe(1)
  expect(batchGetPresence.mock.calls).toEqual([
    ['store', [ANNE, BOB]],
    ['store', [ANNE]],
    ['store', [ANNE]],
  ])
})

it('asks an old store about each, and keeps what it knew where nobody answers', async () => {
  const { loadPresenceMany, presenceSnapshot, getVersion, ...ports } = presenceOf()
  ports.batchGetPresence.mockRejectedValue(new BatchPresenceUnavailable())
  await loadPresenceMany([ANNE])
  ports.getPresence.mockRejectedValue(new Error('offline'))
  vi.advanceTimersByTime(25_000)
  // The count is of peers asked about, not of answers. Without an answer neither the entry nor the
  // version changes.
  expect(await loadPresenceMany([ANNE, BOB])).toBe(2)
  expect([ANNE, BOB].map((did) => presenceSnapshot(did)?.coarse)).toEqual(['online', undefined])
  expect(getVersion()).toBe(1)
})

it('shows nobody what was told to another', async () => {
  const { setPresenceViewer, loadPresenceMany, presenceSnapshot, batchGetPresence } = presenceOf()
  const late = Promise.withResolvers<Map<string, PresenceView>>()
  batchGetPresence.mockReturnValueOnce(late.promise)
  const loaded = loadPresenceMany([ANNE])
  // The switch comes while the request is out. Its answer goes into the map of the earlier viewer,
  // which is no longer read.
  setPresenceViewer('next')
  late.resolve(new Map([[didKey(ANNE), online]]))
  await loaded
  expect(presenceSnapshot(ANNE)).toBeUndefined()
})

it('follows one that is looked at, until nobody looks', async () => {
  const { observePresence, getPresence } = presenceOf()
  const changed = vi.fn()
  const stop = observePresence(ANNE, changed)
  // Reads fall at 0, 30 and 60 seconds, and each finds the last answer past its 25 seconds.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([getPresence.mock.calls.length, changed.mock.calls.length]).toEqual([3, 3])
  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(getPresence).toHaveBeenCalledTimes(3)
})
