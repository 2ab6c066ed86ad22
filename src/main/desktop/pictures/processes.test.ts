import { execFileSync, spawn } from 'node:child_process'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createProcesses } from './processes.ts'
import { MOST_START_MS, startAlone } from './sandbox.ts'
import { drawing } from './testing/drawings.ts'

vi.mock(import('./sandbox.ts'), { spy: true })

function openOne() {
  const open = createProcesses({ most: 1, least: 1, mostBytes: 150 * 1024 * 1024 })
  return (file: Buffer) => open({ task: 'avatarPreview', mostMs: 1000 }, file)
}

it('goes on in the same process after a file that is no picture', async () => {
  const look = openOne()
  const processes = () => execFileSync('pgrep', ['-P', `${process.pid}`]).toString()

  expect(await look(drawing(''))).toMatchObject({ width: 512, height: 256 })
  const before = processes()
  expect(await look(Buffer.from('hello'))).toBeUndefined()
  expect(await look(drawing(''))).toMatchObject({ width: 512 })
  expect(processes()).toBe(before)
})

it('starts another process where one hangs before it is ready', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  vi.mocked(startAlone).mockImplementationOnce(async () =>
    spawn('sleep', ['1000'], { stdio: ['pipe', 'pipe', 'ignore'] }),
  )
  const look = openOne()

  const [first, second] = [look(drawing('')), look(drawing(''))]
  const refused = expect(first).rejects.toThrow('the process has ended')
  await vi.advanceTimersByTimeAsync(MOST_START_MS)
  await refused
  expect(await second).toMatchObject({ width: 512 })
})
