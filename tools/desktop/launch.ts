import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { giveTo, type OrdinaryUser, ordinaryUser } from './ordinary-user.ts'
import { type Desktop, openVirtualDesktop } from './virtual-desktop.ts'

export interface RunOptions {
  args?: readonly string[]
  env?: NodeJS.ProcessEnv
  stdio?: StdioOptions
}

export interface Launcher {
  /** A directory that the programs may write to. */
  readonly home: string
  /** Where they keep their profiles, for no keyring opens what that of another desktop has sealed. */
  readonly profiles: string
  readonly env: NodeJS.ProcessEnv
  /** Whether its display is one that nobody sees. */
  readonly isVirtual: boolean
  /** How many pixels of a virtual display a page's pixel takes up. */
  readonly scale: number
  /** Where the programs find this file or folder. */
  readable(path: string): string
  /** Runs any command on this desktop, as the user that the programs run as. */
  run(command: string, options?: RunOptions): ChildProcess
  /** Runs a built folder's `main.mjs`. */
  launch(folder: string, options?: RunOptions): ChildProcess
  close(): void
}

const stateIn = (home: string): string => join(home, '.local/state/quorl')

function createLauncher(
  user: OrdinaryUser,
  home: string,
  desktop: Desktop,
  profiles = stateIn(home),
): Launcher {
  const copies = mkdtempSync(join(tmpdir(), 'quorl-programs-'))
  giveTo(user, copies)

  /** What root owns may lie where the ordinary user cannot look. */
  function readable(path: string): string {
    if (!user.ids) return resolve(path)
    const copy = join(copies, resolve(path).replaceAll('/', '-'))
    cpSync(path, copy, { recursive: true, force: false })
    return copy
  }

  function run(command: string, { args = [], env = {}, stdio = 'pipe' }: RunOptions = {}) {
    return spawn(command, args, {
      cwd: home,
      env: { ...desktop.env, ...env },
      stdio,
      ...user.ids,
    })
  }

  function close(): void {
    process.off('exit', close)
    desktop.close()
    rmSync(copies, { recursive: true, force: true })
  }
  process.on('exit', close)

  return {
    home,
    profiles,
    env: desktop.env,
    isVirtual: desktop.env !== process.env,
    scale: desktop.scale ?? 1,
    readable,
    run,
    launch(folder, options = {}) {
      const main = join(readable(folder), 'main.mjs')
      const args = [main, ...(options.args ?? [])]
      return run(readable(process.execPath), { ...options, args })
    },
    close,
  }
}

/** For a person: on the display that is there, else on a virtual one with a keyring of its own. */
export async function openLauncher(): Promise<Launcher> {
  const user = ordinaryUser()
  if (user.ids === undefined && process.env.DISPLAY) {
    return createLauncher(user, user.home, { env: process.env, close() {} })
  }
  const scale = Number(process.env.QUORL_SCALE ?? 1)
  const data = join(stateIn(user.home), 'virtual')
  const desktop = await openVirtualDesktop(user, user.home, scale, data)
  // The program finds one that runs already through this directory, so every start has the same.
  const runtime = join(user.home, '.quorl-runtime')
  mkdirSync(runtime, { recursive: true, mode: 0o700 })
  giveTo(user, runtime)
  const { LANG = desktop.env.LANG } = process.env
  const env = { ...desktop.env, LANG, XDG_RUNTIME_DIR: runtime }
  return createLauncher(user, user.home, { ...desktop, env }, data)
}

/** Whatever was started in this directory, and what that has started: it could still write there. */
function endProcessesIn(directory: string): void {
  for (const pid of readdirSync('/proc').map(Number).filter(Number.isInteger)) {
    try {
      if (readlinkSync(`/proc/${pid}/cwd`) === directory) process.kill(pid, 'SIGKILL')
    } catch {
      // It has ended, or is somebody else's.
    }
  }
}

/** For tests: a display and a home of their own, so that nothing of one run is there in the next. */
export async function openTestLauncher(scale?: number): Promise<Launcher> {
  const user = ordinaryUser()
  const home = mkdtempSync(join(tmpdir(), 'quorl-home-'))
  giveTo(user, home)
  const launcher = createLauncher(user, home, await openVirtualDesktop(user, home, scale))
  return {
    ...launcher,
    close() {
      endProcessesIn(home)
      launcher.close()
      rmSync(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
