/*
 * Runs the handling of pending sources over in-memory ports, and the bookkeeping of sends by
 * itself. The source tests follow a file in, through the check for room, the copy and its
 * measurement, and then out to the cache. The send test takes one task from begin through stop to
 * finish, since that order decides when the same message may start again.
 */
import { expect, it, vi } from 'vitest'
import { createMediaSendTasks, createPendingSources } from './index.ts'

const MIB = 1024 * 1024

/**
 * The ports come back beside the functions built on them, so a test can ask the mocks about their
 * calls. `sizeNow` is what the copy measures once it has been made.
 */
function sources(sizeNow = 20 * MIB) {
  const ports = {
    assertTransferSpace: vi.fn(async () => {}),
    retainPendingSources: async (_owner: string, uris: readonly string[]) => [...uris],
    removePendingSources: vi.fn(async () => {}),
    pendingSourceSize: async () => sizeNow,
    isPendingSource: (uri: string) => uri.startsWith('pending/'),
    cacheSentVideo: async () => 'video',
    cacheSentFile: async () => 'file',
    readCachedImage: (_: string, { sha256 }: { sha256: string }) =>
      sha256 === 'there' ? 'image' : undefined,
  }
  return { ...ports, ...createPendingSources(ports) }
}

it('keeps a file that is to be sent, unless it has changed or there is no room', async () => {
  const { retainPendingFile, assertTransferSpace } = sources()
  expect(await retainPendingFile('me', 'pending/a', 20 * MIB)).toEqual(['pending/a'])
  // The copy takes 20 MiB, two sealed pieces take 2 × (8 MiB + 16 bytes) and the reserve 8 MiB,
  // which makes 44 MiB and 32 bytes.
  expect(assertTransferSpace).toHaveBeenCalledWith(44 * MIB + 32, 'retain_file_source')

  const grown = sources(20 * MIB + 1)
  const refused = grown.retainPendingFile('me', 'pending/a', 20 * MIB)
  await expect(refused).rejects.toMatchObject({ code: 'ERR_MEDIA_SOURCE_CHANGED' })
  expect(grown.removePendingSources).toHaveBeenCalledWith(['pending/a'])
})

it('moves to the cache what it can, and keeps the rest where it is', async () => {
  vi.spyOn(console, 'warn').mockReturnValueOnce()
  const image = (sha256: string) => ({
    mime: 'image/png',
    ref: { sha256, ck: '', nonce: '', size: 1 },
  })
  const uris = ['pending/a', 'pending/b', 'elsewhere', 'pending/c']
  // Items pair with URIs by index. The second picture isn't in the cache, so its URI stays and the
  // one silenced warning is used up; 'elsewhere' isn't pending and returns before any lookup,
  // though its picture is missing too.
  const items = [image('there'), image('missing'), image('missing'), { mime: 'video/mp4' }]
  expect(await sources().archivePendingSources(uris, 'me', items)).toEqual([
    'image',
    'pending/b',
    'elsewhere',
    'video',
  ])
})

it('lets a message be sent again only once its last send has wound down', async () => {
  const { beginFileSend, stopFileSend, stopConversationFileSends } = createMediaSendTasks()
  const task = beginFileSend('me', 'chat', 'm1')
  const other = beginFileSend('me', 'other', 'm1')
  const ended = vi.fn()
  const stopped = stopFileSend('me', 'chat', 'm1').then(ended)
  expect(() => beginFileSend('me', 'chat', 'm1')).toThrow('ERR_MEDIA_ALREADY_SENDING')
  // Gives `ended` a turn to run: without it the count of 0 would hold even if the stop had settled
  // too early.
  await Promise.resolve()
  expect([task.signal.aborted, ended.mock.calls.length]).toEqual([true, 0])

  task.finish()
  await stopped
  const next = beginFileSend('me', 'chat', 'm1')
  task.finish() // once more, and too late for the next one
  stopConversationFileSends('me', 'chat')
  // That `next` could still be stopped shows that the late `finish` left its entry alone: an entry
  // goes only when it holds the very task that finishes.
  expect([next.signal.aborted, other.signal.aborted]).toEqual([true, false])
  await stopFileSend('me', 'chat', 'none')
})
