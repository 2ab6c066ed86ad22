import { expect, it, onTestFinished, vi } from 'vitest'
import { createJobQueue } from './job-queue.ts'

it.each([
  ['ran long', 0, 1200, '[db-slow] run=1200ms wait=0ms owner=peer'],
  ['waited long', 3100, 1, '[db-slow] run=1ms wait=3100ms owner=peer'],
  ['did neither', 2000, 900, undefined],
])('tells of a job that %s', async (_, wait, run, warning) => {
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout'] })
  const warnings = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => {
    vi.useRealTimers()
    warnings.mockRestore()
  })
  const dbWrite = createJobQueue()
  const lasting = (ms: number) => () => new Promise<void>((resolve) => setTimeout(resolve, ms))

  const jobs = [dbWrite(lasting(wait)), dbWrite(lasting(run), 'did:vq:a11ce')]
  await vi.advanceTimersByTimeAsync(wait + run)
  await Promise.all(jobs)
  const told = warnings.mock.calls.flat().filter((text) => text.endsWith('peer'))
  expect(told).toEqual(warning ? [warning] : [])
})
