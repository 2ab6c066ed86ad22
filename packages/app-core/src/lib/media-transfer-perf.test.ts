/*
 * Runs one successful and one failing stage against spied console methods, then compares whole log
 * entries, so that an extra field with a value would show.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { startMediaTransferPerf } from './media-transfer-perf.ts'

it('times the stages of a transfer, and logs no address', () => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Runs after a failed assertion too, so the silenced console does not leak into other tests.
  onTestFinished(() => void vi.restoreAllMocks())
  const perf = startMediaTransferPerf('video', 'send', 9)
  // The address ends at the closing parenthesis, which has to survive the replacement.
  const failure = Object.assign(new Error('PUT (https://a.example/?key=1) failed'), { status: 500 })

  expect(perf.measure('seal', 9, 0, () => 'sealed')).toBe('sealed')
  const failing = () =>
    perf.measure('upload', 9, 1, () => {
      throw failure
    })
  expect(failing).toThrow(failure)

  const label = '[BUG-410][video-perf]'
  const trace = { traceId: expect.any(Number), flow: 'send' }
  const part = { ...trace, ms: expect.any(Number), bytes: 9 }
  expect(log.mock.calls).toEqual([
    [label, { ...trace, stage: 'start', expectedBytes: 9 }],
    [label, { ...part, stage: 'seal', chunkIndex: 0 }],
  ])
  const told = { failed: true, status: 500, message: 'PUT ([url]) failed' }
  // `code` is undefined in this entry, which `toEqual` treats as absent.
  expect(warn.mock.calls).toEqual([[label, { ...part, stage: 'upload', chunkIndex: 1, ...told }]])
})
