import { expect, it, onTestFinished, vi } from 'vitest'
import { type AvatarDisplayRow, createAvatarDisplayCache } from './display-cache.ts'

const ACCOUNT = 'a'.repeat(32)
const BOB = { kind: 'user', id: 'b'.repeat(32) } as const
const KEY = `user:${BOB.id}`
const [OLD, NEW, NEWEST] = [...'123'].map((digit) => `avatar/${digit.repeat(64)}`)

/** An account that shows these pictures. Files come when the test gives them. */
function open(...shown: AvatarDisplayRow[]) {
  const rows = new Map(shown.map((row) => [`${row.kind}:${row.id}`, row]))
  const downloads = new Map<string, PromiseWithResolvers<string>>()
  const asked: string[] = []
  const files = {
    readAvatarFile: vi.fn(async (_: string, ref: string): Promise<string | null> => `file:${ref}`),
    prepareAvatarFile(_: string, ref: string) {
      const download = Promise.withResolvers<string>()
      asked.push(ref)
      downloads.set(ref, download)
      return download.promise
    },
    removeAvatarFile: vi.fn(async () => {}),
    pruneAvatarFiles: vi.fn(async () => {}),
    cancelAvatarDownloads: vi.fn(),
  }
  const cache = createAvatarDisplayCache(files)
  const repository = {
    load: async () => [...rows.values()],
    async save(row: AvatarDisplayRow, valid: () => boolean) {
      if (valid()) rows.set(`${row.kind}:${row.id}`, row)
      return valid()
    },
    usesRef: async (ref: string) => [...rows.values()].some((row) => row.ref === ref),
  }
  const settle = () => new Promise(setImmediate)

  return {
    ...cache,
    files,
    asked,
    load: () => cache.load(ACCOUNT, repository),
    watch: (ref: string, token = cache.contextToken() ?? {}) => cache.watch(BOB, ref, token),
    shown: () => [cache.displayedRef(KEY), cache.displayedUri(KEY)],

    async arrive(ref: string): Promise<void> {
      await settle()
      downloads.get(ref)?.resolve(`file:${ref}`)
      await settle()
    },
    async fail(ref: string): Promise<void> {
      await settle()
      downloads.get(ref)?.reject(new Error('offline'))
      await settle()
    },
  }
}

it('keeps a picture until the next one is here, and tries again when the network is back', async () => {
  const cache = open({ ...BOB, ref: OLD, uri: 'file:moved' })
  await cache.load()
  cache.watch(NEW)
  await cache.fail(NEW)
  expect(cache.shown()).toEqual([OLD, `file:${OLD}`])

  cache.retryVisible()
  await cache.arrive(NEW)
  expect(cache.shown()).toEqual([NEW, `file:${NEW}`])
  expect(cache.files.removeAvatarFile.mock.calls).toEqual([[ACCOUNT, OLD]])
})

it('tries a picture again later by itself, but not without end', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const cache = open()
  await cache.load()
  cache.watch(NEW)
  for (let tries = 1; tries < 5; tries++) {
    await cache.fail(NEW)
    vi.advanceTimersByTime(15 * 60_000)
  }
  expect(cache.asked).toEqual([NEW, NEW, NEW])
})

it('shows what was asked for last, and keeps no file of what was not', async () => {
  const cache = open()
  await cache.load()
  cache.watch(NEW)?.()
  cache.watch(NEWEST)
  await cache.arrive(NEW)
  expect(cache.shown()).toEqual([null, null])
  await cache.arrive(NEWEST)
  expect(cache.shown()).toEqual([NEWEST, `file:${NEWEST}`])
  expect(cache.files.removeAvatarFile).toHaveBeenCalledWith(ACCOUNT, NEW)
  expect(cache.files.removeAvatarFile).not.toHaveBeenCalledWith(ACCOUNT, NEWEST)
})

it('shows no stored picture whose file is gone, and fetches it for whoever looks', async () => {
  const cache = open({ ...BOB, ref: OLD, uri: '' })
  cache.files.readAvatarFile.mockResolvedValue(null)
  await cache.load()
  expect(cache.shown()).toEqual([null, null])
  cache.watch(OLD)
  await cache.arrive(OLD)
  expect(cache.shown()).toEqual([OLD, `file:${OLD}`])
})

it('takes nothing for an account that was left meanwhile', async () => {
  const cache = open()
  await cache.load()
  const former = cache.contextToken() ?? {}
  cache.watch(NEW)
  await new Promise(setImmediate) // until it is on its way
  cache.reset()
  await cache.arrive(NEW)
  expect(cache.files.cancelAvatarDownloads).toHaveBeenCalledWith(ACCOUNT)
  await cache.load()
  expect(cache.shown()).toEqual([null, null])
  expect(cache.watch(NEW, former)).toBeUndefined()
})
