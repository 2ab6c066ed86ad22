/*
 * Checks the avatar media against a local cache and transfers that exist only in memory. Each test
 * opens its own instance, drives it through upload, retry or clearing, and looks at what a watcher
 * or a snapshot would show. Two of them depend on order: a retry is counted under fake timers, and
 * a read is held open while the picture is cleared.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createAvatarMedia } from './media.ts'

const ALICE = 'a'.repeat(32)
/** Of the two letters "AB". */
const REF = 'avatar/38164fbd17603d73f696b8b4d72664d735bb6a7c88577687fd2ae33fd6964153'

function open() {
  const own = new Map<string, string>()
  // Left pending, so that a test decides when the read of the last picture ends.
  const last = Promise.withResolvers<{ key: string; uri: string } | null>()
  const downloadToFile = vi.fn(async (_: string, uri: string): Promise<string | undefined> => uri)
  const uploadFileRaw = vi.fn(async () => {})
  const media = createAvatarMedia({
    fileSystem: { cacheDirectory: 'c/', readAsStringAsync: async () => 'QUI=' },
    localCache: {
      readOwnAvatar: async (_, ref) => own.get(ref) ?? null,
      async saveOwnAvatar(did, ref) {
        own.set(ref, `d/own-avatar/${did}/file`)
        return own.get(ref) ?? null
      },
      rememberOwnAvatar: async () => {},
      readLastOwnAvatar: () => last.promise,
      forgetLastOwnAvatar: async () => {},
      removeOwnAvatarCache: async () => own.clear(),
    },
    presignMedia: async (ref, method) => `${method} ${ref}`,
    uploadFileRaw,
    downloadToFile,
  })
  return { ...media, downloadToFile, uploadFileRaw, last }
}

it('names a picture by its bytes, and keeps the own one until the account goes', async () => {
  const media = open()
  const shown: (string | null)[] = []
  media.subscribeAvatar(REF, undefined, () => shown.push(media.readAvatarSnapshot(REF)))
  expect(await media.uploadAvatar('c/picked', ALICE)).toBe(REF)
  expect(media.uploadFileRaw).toHaveBeenCalledWith(`put ${REF}`, 'c/picked')
  await media.clearOwnAvatarDisplay(`did:vq:${ALICE}`, true)
  // The upload shows the saved copy, not the picked file. Clearing finds it by the account's
  // folder in its path, though the account came with a prefix. The watcher gave no owner, so the
  // fallback's own notice does not reach it.
  expect(shown).toEqual([`d/own-avatar/${ALICE}/file`, null])
})

it.each([
  ['of an owner', ALICE, 4],
  ['of somebody else', undefined, 1],
])('tries for a picture %s as long as that makes sense', async (_, owner, tries) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const media = open()
  media.downloadToFile.mockResolvedValue(undefined)
  media.scheduleAvatarResolution(REF, owner)
  // Joins the attempt already on its way, so it adds no download. For an owner three more follow,
  // after 1, 3 and 8 seconds: four within the minute.
  expect(await media.resolveAvatarUri(REF)).toBeNull()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(media.downloadToFile).toHaveBeenCalledTimes(tries)
})

it('shows no earlier picture that was cleared while it was being read', async () => {
  const media = open()
  const loading = media.loadOwnFallback(ALICE)
  await media.clearOwnAvatarDisplay(ALICE)
  media.last.resolve({ key: REF, uri: 'd/last' })
  await loading
  expect(media.readAvatarSnapshot(undefined, ALICE)).toBeNull()
  // The clearing voided only the read that was running; a new one may fill the fallback.
  await media.loadOwnFallback(ALICE)
  expect(media.readAvatarSnapshot(REF, ALICE)).toBe('d/last')
  expect(media.readAvatarSnapshot(REF, ALICE, true)).toBeNull()
})
