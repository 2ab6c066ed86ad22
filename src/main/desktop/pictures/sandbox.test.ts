import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test, vi } from 'vitest'
import { familyOf, isAlive } from '../../../../tools/bench/memory.ts'
import { maySandbox } from '../../../shell/engine/index.ts'
import { endlessDrawing } from './testing/drawings.ts'

const it = test.skipIf(!maySandbox())

/** Opens a picture, tells so, and then one without end. */
const PROGRAM = `
  import { avatarPreviewPng } from ${JSON.stringify(join(import.meta.dirname, 'index.ts'))}
  await avatarPreviewPng(Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>'))
  console.log('opened')
  await avatarPreviewPng(Buffer.from(${JSON.stringify(endlessDrawing().toString())}))`

/** Runs what follows where this script stands for `bwrap`. */
const behind = (script: string): string[] => [
  ...['bwrap', '--die-with-parent', '--dev-bind', '/', '/'],
  ...['--ro-bind', join(import.meta.dirname, 'testing', script), '/usr/bin/bwrap'],
]

it.each([
  ['in a sandbox', []],
  ['where Node does not run in one', behind('without-node.sh')],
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
    await vi.waitFor(() => expect(pids.filter(isAlive)).toEqual([]), 5000)
  },
  60_000,
)

it('opens nothing while the system has no process left for a sandbox', async () => {
  const [command = '', ...args] = [...behind('without-processes.sh'), process.execPath]
  const program = promisify(execFile)(command, [...args, '--input-type=module', '-e', PROGRAM])
  await expect(program).rejects.toMatchObject({
    stdout: '',
    stderr: expect.stringContaining('the trial of the sandbox was ended'),
  })
}, 60_000)

/** Has processes started with no file descriptor left, and then with some, the first and a later one. */
const WITHOUT_DESCRIPTORS = `
  import { closeSync, openSync } from 'node:fs'
  import { createProcesses } from ${JSON.stringify(join(import.meta.dirname, 'processes.ts'))}
  const file = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')
  const look = () =>
    createProcesses({ most: 1, least: 1, mostBytes: 150 * 1024 * 1024 })(
      { task: 'avatarPreview', mostMs: 5000 },
      file,
    ).then(({ width }) => width, ({ code }) => code)
  for (const start of ['first', 'later']) {
    const taken = []
    try {
      for (;;) taken.push(openSync('/dev/null'))
    } catch {}
    const without = await look()
    for (const each of taken) closeSync(each)
    console.log(start, without, await look())
  }`

it('goes on in a sandbox after a moment without a free file descriptor', async () => {
  const program = [process.execPath, '--input-type=module', '-e', WITHOUT_DESCRIPTORS]
  const said = await promisify(execFile)('prlimit', ['--nofile=100', ...program])
  expect(said).toEqual({ stdout: 'first EMFILE 512\nlater EMFILE 512\n', stderr: '' })
}, 60_000)
