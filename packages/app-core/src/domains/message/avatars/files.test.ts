import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { AppCoreError, sleep } from '../../../lib/index.ts'
import type { AvatarFileSystem } from './file-system.ts'
import { createAvatarFiles } from './files.ts'

const ACCOUNT = 'a'.repeat(32)
const refOf = (digit: string) => `avatar/${digit.repeat(64)}`
const fileOf = (digit: string) => `d/avatar-cache/${ACCOUNT}/${digit.repeat(64)}`

/** How each download goes, in their order; then all answer with a picture. */
type Answer = 'picture' | 'slow picture' | 'left alone' | 'junk' | 'silence' | 404

/** Contents by address; a folder's ends in a slash. */
function open(files: Map<string, string>, answers: Answer[] = []) {
  const inside = (uri: string) => [...files.keys()].filter((path) => path.startsWith(uri))
  const take = (uri: string) => files.get(uri) ?? expect.unreachable(uri)
  const fetched: string[] = []
  const fileSystem: AvatarFileSystem = {
    documentDirectory: 'd/',
    cacheDirectory: 'c/',
    async getInfoAsync(uri) {
      const isDirectory = uri.endsWith('/')
      return files.has(uri)
        ? { exists: true, isDirectory, size: take(uri).length }
        : { exists: false }
    },
    makeDirectoryAsync: async (uri) => void files.set(uri, ''),
    copyAsync: async ({ from, to }) => void files.set(to, take(from)),
    async moveAsync({ from, to }) {
      files.set(to, take(from))
      files.delete(from)
    },
    async deleteAsync(uri) {
      for (const path of inside(uri)) files.delete(path)
    },
    readDirectoryAsync: async (uri) => inside(uri).map((path) => path.slice(uri.length)),
    createDownloadResumable(url, uri) {
      const stopped = Promise.withResolvers<never>()
      return {
        async downloadAsync() {
          fetched.push(url)
          const answer = answers.shift() ?? 'picture'
          files.set(uri, `${answer}`)
          return answer === 'silence' ? stopped.promise : { status: answer === 404 ? answer : 200 }
        },
        cancelAsync: async () => stopped.reject(new Error('stopped')),
      }
    },
  }
  const avatars = createAvatarFiles({
    fileSystem,
    async measureImage(uri) {
      const file = take(uri)
      if (file === 'left alone') throw new AppCoreError('ERR_AVATAR_LEFT_ALONE', '')
      if (file === 'slow picture') await sleep(60_000)
      const side = file.endsWith('picture') ? 1 : 0
      return { width: side, height: side }
    },
    presignMedia: async (ref) => `https://objects/${ref}`,
  })
  return Object.assign(avatars, { fetched })
}

let files: Map<string, string>
beforeEach(() => {
  files = new Map()
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
})

it('fetches a picture once for all who wait, and never again', async () => {
  const { prepareAvatarFile, fetched } = open(files)
  const both = [1, 2].map(() => prepareAvatarFile(ACCOUNT, refOf('1')))
  expect(await Promise.all(both)).toEqual([fileOf('1'), fileOf('1')])
  await prepareAvatarFile(ACCOUNT.toUpperCase(), refOf('1'))
  expect(fetched).toHaveLength(1)
  await expect(prepareAvatarFile('../..', refOf('1'))).rejects.toThrow('ERR_AVATAR_KEY')
})

it('takes over the own picture as it was uploaded, unless that is damaged', async () => {
  files.set(`d/own-avatar/${ACCOUNT}/${'1'.repeat(64)}`, 'picture')
  files.set(`d/own-avatar/${ACCOUNT}/${'2'.repeat(64)}`, 'junk')
  const { prepareAvatarFile, fetched } = open(files)
  for (const digit of '12') await prepareAvatarFile(ACCOUNT, refOf(digit))
  expect(fetched).toEqual([`https://objects/${refOf('2')}`])
  expect([files.get(fileOf('1')), files.get(fileOf('2'))]).toEqual(['picture', 'picture'])
})

it.each<[string, Answer, Answer, number]>([
  ['ERR_AVATAR_TIMEOUT', 'silence', 'silence', 4 * 15_000 + 12_000],
  ['ERR_AVATAR_HTTP_404', 'silence', 404, 15_000 + 12_000],
  ['ERR_AVATAR_IMAGE', 404, 'junk', 12_000],
])('tries four times, and leaves nothing of what failed: %s', async (code, first, then, ms) => {
  const { prepareAvatarFile, fetched } = open(files, [first, then, then, then])
  const failed = vi.fn()
  prepareAvatarFile(ACCOUNT, refOf('1')).catch(failed)
  await vi.advanceTimersByTimeAsync(ms - 1)
  expect(failed).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(failed.mock.calls).toEqual([[expect.objectContaining({ code })]])
  expect(fetched).toHaveLength(4)
  expect([...files.keys()].filter((path) => !path.endsWith('/'))).toEqual([])
})

it('lets the pictures of a long list come one after the other', async () => {
  const { prepareAvatarFile, fetched } = open(files, Array<Answer>(8).fill('silence'))
  const list = Array.from({ length: 20 }, (_, index) => `avatar/${`${index}`.padStart(64, '0')}`)
  const all = Promise.all(list.map((ref) => prepareAvatarFile(ACCOUNT, ref)))
  await vi.advanceTimersByTimeAsync(14_999)
  expect(fetched).toHaveLength(8)
  await vi.advanceTimersByTimeAsync(1_001)
  expect(await all).toHaveLength(20)
})

it('lets no picture that is slow to open keep others from coming', async () => {
  const { prepareAvatarFile } = open(files, Array<Answer>(8).fill('slow picture'))
  const slow = [...'12345678'].map((digit) => prepareAvatarFile(ACCOUNT, refOf(digit)))
  expect(await prepareAvatarFile(ACCOUNT, refOf('9'))).toBe(fileOf('9'))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await Promise.all(slow)).toHaveLength(8)
})

it('does not fetch again what is left alone', async () => {
  const { prepareAvatarFile, fetched } = open(files, ['junk', 'left alone'])
  const failed = expect(prepareAvatarFile(ACCOUNT, refOf('1'))).rejects.toThrow('LEFT_ALONE')
  await vi.advanceTimersByTimeAsync(60_000)
  await failed
  expect(fetched).toHaveLength(2)
})

it('leaves no folder of an account that goes while a picture is on its way', async () => {
  const { prepareAvatarFile, removeAvatarAccountFiles } = open(files, ['silence'])
  const download = expect(prepareAvatarFile(ACCOUNT, refOf('1'))).rejects.toThrow('CANCELLED')
  await vi.advanceTimersByTimeAsync(1)
  await removeAvatarAccountFiles(ACCOUNT)
  await download
  await vi.advanceTimersByTimeAsync(60_000)
  expect([...files.keys()]).toEqual([])
})

it('clears away what nobody uses, and nothing else', async () => {
  const { prepareAvatarFile, pruneAvatarFiles } = open(files)
  for (const digit of '123') await prepareAvatarFile(ACCOUNT, refOf(digit))
  files.set(`${fileOf('1')}.tmp-7`, 'half').set(`d/avatar-cache/${ACCOUNT}/notes`, 'mine')
  await pruneAvatarFiles(ACCOUNT, [refOf('1'), 'builtin:clay-01'])
  const left = [...files.keys()].filter((path) => !path.endsWith('/'))
  expect(left).toEqual([fileOf('1'), `d/avatar-cache/${ACCOUNT}/notes`])
})
