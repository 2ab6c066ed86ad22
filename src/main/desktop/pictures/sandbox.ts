import { type ChildProcessByStdio, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { extname, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'

/** Beside this file, in the sources as in the built program. */
const CODE = join(import.meta.dirname, `decoder-process${extname(import.meta.filename)}`)

/** All that it sees of the disk. */
const SEEN = [
  ...['/usr', '/lib', '/lib64', '/etc/fonts', '/var/cache/fontconfig'],
  process.execPath,
  import.meta.dirname,
  join(createRequire(import.meta.url).resolve('sharp'), '../../..'),
]
const SANDBOX = [
  ...['--unshare-all', '--die-with-parent', '--new-session', '--proc', '/proc', '--dev', '/dev'],
  ...SEEN.flatMap((path) => ['--ro-bind-try', path, path]),
]

/** What a picture has taken up goes back to the system, but for a little that the next one needs. */
const FRUGAL = {
  MALLOC_ARENA_MAX: '1',
  MALLOC_MMAP_THRESHOLD_: `${8 * 1024 * 1024}`,
  MALLOC_TRIM_THRESHOLD_: `${16 * 1024 * 1024}`,
}

/** Of the program's own, only where Node may have its libraries. */
const env = { ...FRUGAL, LD_LIBRARY_PATH: process.env.LD_LIBRARY_PATH }

/** A start takes a moment, and a few seconds on the busiest computer. */
export const MOST_START_MS = 60_000

let sandbox: Promise<readonly string[]> | undefined

/**
 * Some systems have no `bwrap`, or let nobody use it, and some Nodes miss their libraries in it. Fails
 * where it cannot tell for now.
 */
async function findSandbox(): Promise<readonly string[]> {
  const trial = spawn('/usr/bin/bwrap', [...SANDBOX, process.execPath, '--version'], {
    env,
    stdio: ['ignore', 'ignore', 'pipe'],
    timeout: MOST_START_MS,
    killSignal: 'SIGKILL',
  })
  let said = ''
  trial.stderr?.on('data', (part) => {
    said += part
  })
  const [code] = await once(trial, 'close').catch((error) => {
    if (error.code === 'ENOENT' || error.code === 'EACCES') return [127]
    throw error
  })
  if (code === 0) return ['/usr/bin/bwrap', ...SANDBOX]
  // A signal has ended `bwrap`, or Node in it, which it tells by a code above 128. Only its words tell that
  // the system has no process left for them.
  if (code === null || code > 128 || said.includes('temporarily unavailable')) {
    throw new Error('the trial of the sandbox was ended')
  }
  console.warn('[desktop-pictures] sandbox_refused')
  return ['/usr/bin/setpriv', '--pdeathsig', 'KILL']
}

/**
 * Starts a process that has no key, no network and none of the program's secrets, and ends with the
 * program, however that ends.
 */
export async function startAlone(
  mostBytes: number,
): Promise<ChildProcessByStdio<Writable, Readable, null>> {
  // Asked once, before there is a picture: none may choose the answer.
  sandbox ??= findSandbox().catch((error) => {
    sandbox = undefined // the next process asks again; this one must not do without
    throw error
  })
  const [command = '', ...args] = await sandbox
  const child = spawn(command, [...args, process.execPath, '--expose-gc', CODE, `${mostBytes}`], {
    cwd: '/',
    env,
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  await once(child, 'spawn') // it may have no streams where that fails
  return child
}
