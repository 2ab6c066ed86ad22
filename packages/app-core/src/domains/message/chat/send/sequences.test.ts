/*
 * Checks that message numbers are neither repeated nor given out unsaved, also after storage
 * errors and restarts. A second counter over the same storage plays the restart, since it has to
 * read the last number again.
 */
import { expect, it, vi } from 'vitest'
import { createMessageDeps } from '../dependencies.ts'
import { memoryStorage } from '../session/testing/storage.ts'
import { createSequences } from './sequences.ts'

function sequencesOver(storage = memoryStorage()) {
  const deps = createMessageDeps()
  deps.configureMessageDeps(storage)
  return { ...createSequences(deps), storage }
}

const BUSY = new Error('the disk is busy')

it('counts from 1 for each sender, and goes on after a restart', async () => {
  const { nextSeq, storage } = sequencesOver()
  expect(await Promise.all(['a', 'a', 'b', 'a'].map(nextSeq))).toEqual([1, 2, 1, 3])
  expect(await sequencesOver(storage).nextSeq('a')).toBe(4)
})

it('gives no number while it does not know the last one: peers would drop the message', async () => {
  const { nextSeq, storage } = sequencesOver()
  // Put straight into the storage, so the counter has not cached it and must read it. The key has
  // to match the one that `keyOf` builds.
  storage.kvTexts.set('chat.seq.v1.a', '41')
  vi.spyOn(storage.kv, 'get').mockRejectedValueOnce(BUSY)
  await expect(nextSeq('a')).rejects.toThrow(BUSY.message)
  expect(await nextSeq('a')).toBe(42)
})

it('gives no number that it could not store, and tries twice', async () => {
  const { nextSeq, storage } = sequencesOver()
  const set = vi.spyOn(storage.kv, 'set').mockRejectedValueOnce(BUSY)
  expect(await nextSeq('a')).toBe(1)
  // Two errors use up the first try and its only repeat. The failed number is not cached, so the
  // next call gives 2 and not 3.
  set.mockRejectedValueOnce(BUSY).mockRejectedValueOnce(BUSY)
  await expect(nextSeq('a')).rejects.toThrow(BUSY.message)
  expect(await nextSeq('a')).toBe(2)
  expect(await sequencesOver(storage).nextSeq('a')).toBe(3)
})

it('goes on behind a message that was sent after the copy of its disk was made', async () => {
  const { nextSeq, noteSent, storage } = sequencesOver()
  // Served in this order: 1 is given, 40 moves the counter up, and 7 is ignored because it is
  // lower.
  await Promise.all([nextSeq('a'), noteSent('a', 40), noteSent('a', 7)])
  expect(await sequencesOver(storage).nextSeq('a')).toBe(41)
})

it('cannot be brought near the last number by a made-up message', async () => {
  const { nextSeq, noteSent } = sequencesOver()
  await noteSent('a', Number.MAX_SAFE_INTEGER)
  // One note moves the counter by 100,000 at most, here from 0 to 100,000, and the next number
  // follows.
  expect(await nextSeq('a')).toBe(100_001)
})
