import type { ErrorCode } from '@quorl/app-core/lib'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createDecoder } from './decoder.ts'

/** Ends every picture, in the quick processes as in the patient one. */
const open = vi.hoisted(() => vi.fn(async () => undefined))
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
