import { execFileSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { createProcesses } from './processes.ts'
import { drawing } from './testing/drawings.ts'

it('goes on in the same process after a file that is no picture', async () => {
  const open = createProcesses({ most: 1, least: 1, mostBytes: 150 * 1024 * 1024 })
  const look = (file: Buffer) => open({ task: 'avatarPreview', mostMs: 1000 }, file)
  const processes = () => execFileSync('pgrep', ['-P', `${process.pid}`]).toString()

  expect(await look(drawing(''))).toMatchObject({ width: 512, height: 256 })
  const before = processes()
  expect(await look(Buffer.from('hello'))).toBeUndefined()
  expect(await look(drawing(''))).toMatchObject({ width: 512 })
  expect(processes()).toBe(before)
})
