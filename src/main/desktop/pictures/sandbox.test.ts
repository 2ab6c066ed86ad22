import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { familyOf } from '../../../../tools/bench/memory.ts'
import { endlessDrawing } from './testing/drawings.ts'

/** Opens a picture, tells so, and then one without end. */
const PROGRAM = `
  import { avatarPreviewPng } from ${JSON.stringify(join(import.meta.dirname, 'index.ts'))}
  await avatarPreviewPng(Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'))
  console.log('opened')
  await avatarPreviewPng(Buffer.from(${JSON.stringify(endlessDrawing().toString())}))`

it.each([
  ['in a sandbox', []],
  [
    'where the system refuses it',
    [
      'bwrap',
      '--die-with-parent',
      '--dev-bind',
      '/',
      '/',
      '--ro-bind',
      '/bin/false',
      '/usr/bin/bwrap',
    ],
  ],
])(
  'opens pictures in a process that knows nothing and ends with the program, %s',
  async (_, refusing) => {
    const [command = '', ...args] = [...refusing, process.execPath]
    const program = spawn(command, [...args, '--input-type=module', '-e', PROGRAM], {
      env: { ...process.env, SECRET: 'hello' },
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    onTestFinished(() => void program.kill('SIGKILL'))
    await once(program.stdout, 'data')

    const pids = [...familyOf(program.pid ?? 0)]
    const decoder = pids.at(-1)
    expect(readFileSync(`/proc/${decoder}/cmdline`, 'utf8')).toContain('decoder-process')
    expect(readFileSync(`/proc/${decoder}/environ`, 'utf8')).not.toContain('SECRET')
    if (refusing.length === 0) {
      expect(existsSync(`/proc/${decoder}/root/usr`)).toBe(true)
      // The program may lie in somebody's home, of which nothing else is there.
      for (const hidden of ['/etc/passwd', join(import.meta.dirname, '../../../../package.json')]) {
        expect(existsSync(hidden), hidden).toBe(true)
        expect(existsSync(`/proc/${decoder}/root${hidden}`), hidden).toBe(false)
      }
      expect(readlinkSync(`/proc/${decoder}/ns/net`)).not.toBe(readlinkSync('/proc/self/ns/net'))
    }

    program.kill('SIGKILL')
    await vi.waitFor(
      () => expect(pids.filter((pid) => existsSync(`/proc/${pid}`))).toEqual([]),
      5000,
    )
  },
  60_000,
)
