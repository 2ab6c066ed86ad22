import { execFile } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { SchemeHandler, Session, Shell, ShellEvents, ShellOptions } from './api.ts'
import { ENGINE, type Engine, launchEngine } from './engine/index.ts'
import { ShellError } from './errors.ts'
import { takeInstanceLock } from './instance-lock.ts'
import { createIpc, type RequestRules } from './page/index.ts'
import { openPlatform } from './platform.ts'
import { ProgramWindow } from './window.ts'

const SHELL_VERSION = '1.0'

async function engineVersion(): Promise<string> {
  const { stdout } = await promisify(execFile)(ENGINE, ['--version'])
  return /[\d.]+/.exec(stdout)?.[0] ?? 'unknown'
}

function createSession() {
  const schemes = new Map<string, SchemeHandler>()
  let filter: RequestRules['filter'] = () => false
  const rules: RequestRules = { filter: (request) => filter(request), schemes }
  const session: Omit<Session, 'fetch'> = {
    handleScheme(scheme, handler) {
      schemes.set(scheme, handler)
      return () => schemes.delete(scheme)
    },
    setFilter(next) {
      filter = next
    },
  }
  return { rules, session }
}

/**
 * Takes the profile's lock and starts the page's engine, which is ready long before the program.
 * Nothing when another instance holds the lock: it has received this process's command line.
 */
export async function startShell(options: ShellOptions): Promise<Shell | undefined> {
  const events = new EventEmitter<ShellEvents>()
  const release = await takeInstanceLock(options.profile, (argv) =>
    events.emit('secondInstance', argv),
  )
  if (!release) return undefined

  const launch = () => launchEngine({ directory: join(options.profile, 'engine'), switches: [] })
  let waiting: Engine | undefined = launch()
  let window: ProgramWindow | undefined
  const [platform, version] = await Promise.all([openPlatform(options), engineVersion()])
  const hub = createIpc()
  const { rules, session } = createSession()

  async function end(): Promise<void> {
    release?.()
    await waiting?.end()
    platform.close()
    process.exit()
  }

  const shell: Shell = Object.assign(events, {
    ...platform,
    versions: { shell: SHELL_VERSION, engine: version },
    ready: Promise.resolve(),
    ipc: hub.ipc,
    session: session as Session,
    createWindow(look: Parameters<Shell['createWindow']>[0]) {
      if (window?.destroyed === false) {
        throw new ShellError('ERR_SHELL_WINDOW', 'There is a window already.')
      }
      const engine = waiting ?? launch()
      waiting = undefined
      const ports = { engine, adopt: platform.adoptWindow, hub, rules, shellVersion: SHELL_VERSION }
      window = new ProgramWindow(look, ports)
      window.once('closed', () => events.emit('allClosed'))
      return window
    },
    quit() {
      const event = new Event('beforeQuit', { cancelable: true })
      events.emit('beforeQuit', event)
      if (event.defaultPrevented) return
      window?.close()
      if (window?.destroyed === false) return
      events.emit('willQuit')
      void end()
    },
    exit: (code: number) => process.exit(code),
  })
  return shell
}
