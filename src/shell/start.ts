import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import type { Shell, ShellEvents, ShellOptions, WindowOptions } from './api.ts'
import { type Engine, launchEngine } from './engine/index.ts'
import { ShellError } from './errors.ts'
import { takeInstanceLock } from './instance-lock.ts'
import { createIpc } from './page/index.ts'
import { openPlatform } from './platform.ts'
import { createSession } from './session.ts'
import { ProgramWindow } from './window.ts'

const SHELL_VERSION = '1.0'

/**
 * Takes the profile's lock and starts the page's engine, which is then ready by the time that the
 * program wants its window. Nothing when another instance holds the lock: that one has received
 * this process's command line.
 */
export async function startShell(options: ShellOptions): Promise<Shell | undefined> {
  const events = new EventEmitter<ShellEvents>()
  const onSecond = (argv: readonly string[]) => events.emit('secondInstance', argv)
  const releaseLock = await takeInstanceLock(options.profile, onSecond)
  if (!releaseLock) return undefined

  const { profile, language, engineSwitches } = options
  const launch = () => launchEngine(join(profile, 'engine'), language, engineSwitches)
  let spare: Engine | undefined = launch()
  let last: Engine = spare
  let window: ProgramWindow | undefined
  let isEnding = false
  const versions = { shell: SHELL_VERSION, engine: '' }
  spare.browser.send('Browser.getVersion').then(
    ({ product }) => {
      versions.engine = product.replace(/^.*\//, '')
    },
    () => {}, // an engine that doesn't start fails its page's `load`
  )
  const platform = await openPlatform(options)
  const { ipc, ...hub } = createIpc()
  const { rules, session } = createSession()

  function createWindow(look: WindowOptions): ProgramWindow {
    if (window?.destroyed === false) {
      throw new ShellError('ERR_SHELL_WINDOW', 'there is a window already')
    }
    last = spare ?? launch()
    spare = undefined
    const { adoptWindow } = platform
    window = new ProgramWindow(look, {
      engine: last,
      adoptWindow,
      hub,
      rules,
      shellVersion: SHELL_VERSION,
    })
    window.once('closed', () => events.emit('allClosed'))
    return window
  }

  function quit(): void {
    if (isEnding) return
    const event = new Event('beforeQuit', { cancelable: true })
    events.emit('beforeQuit', event)
    if (event.defaultPrevented) return
    window?.close()
    if (window?.destroyed === false) return
    isEnding = true
    events.emit('willQuit')
    releaseLock?.()
    // The program is still starting, and would go on with that while the engine ends.
    if (!window) process.exit()
    void last.end().then(() => process.exit())
  }

  for (const signal of ['SIGHUP', 'SIGINT', 'SIGTERM'] as const) process.on(signal, quit)
  // Left behind without a window, it would keep the next session's from starting.
  void platform.ended.then(quit)

  return Object.assign(events, {
    ...platform,
    versions,
    ipc,
    session,
    createWindow,
    quit,
    exit: (code: number): never => process.exit(code),
  })
}
