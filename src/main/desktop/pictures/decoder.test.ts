import type { ErrorCode } from '@quorl/app-core/lib'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createDecoder } from './decoder.ts'
import { avatarForPage, measureAvatar } from './index.ts'
import type { createProcesses } from './processes.ts'

/** Ends every picture, in the quick processes as in the patient one. */
const open = vi.hoisted(() => vi.fn<ReturnType<typeof createProcesses>>(async () => undefined))
vi.mock('./processes.ts', () => ({ createProcesses: () => open }))

it.each<[string, ErrorCode | undefined, number[]]>([
  [
    'by itself, which has another chance later, but not without end',
    'ERR_LEFT_ALONE',
    [1, 1, 2, 2, 3, 3],
  ],
  ['because the user has chosen it, which can be tried at any time', undefined, [1, 2, 3, 4, 5, 6]],
])('ends a picture that has come %s', async (_, leftAloneCode, expected) => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  open.mockClear()
  const options = { code: 'ERR_AVATAR_IMAGE', mostAtOnce: 1, mostMs: [1, 2] } as const
  const decode = createDecoder({ ...options, leftAloneCode })

  const tries: number[] = []
  for (const minutes of [0, 1, 10, 1, 10, 1000]) {
    vi.advanceTimersByTime(minutes * 60_000)
    const opening = decode(Buffer.from('endless'), { task: 'avatarPreview' })
    await expect(opening).rejects.toThrow(/^ERR_(AVATAR_IMAGE|LEFT_ALONE)$/)
    tries.push(open.mock.calls.length / 2)
  }
  expect(tries).toEqual(expected)
})

it('lets nobody else wait for new pictures of groups, of which one stranger can make many', async () => {
  open.mockImplementation(async (_, file) =>
    file.length === 0
      ? new Promise(() => {})
      : { width: 3, height: 2, picture: file, isDrawn: false },
  )
  for (let group = 0; group < 9; group++) void measureAvatar(Buffer.alloc(0), 'group')
  const photo = Buffer.from('photo')
  expect(await measureAvatar(photo, 'user')).toEqual({ width: 3, height: 2 })
  expect(await avatarForPage(photo, 'group')).toMatchObject({ body: photo })
})
