import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { giveTo, type OrdinaryUser } from './ordinary-user.ts'

export interface Desktop {
  readonly env: NodeJS.ProcessEnv
  close(): void
}

/** The keyring asks for a password in a window of its own where it finds no directory to keep. */
const UNLOCK = `mkdir -p "$HOME/.local/share/keyrings"
  printf virtual | gnome-keyring-daemon --daemonize --unlock --components=secrets`

/** A display with a window manager, a session bus and an unlocked keyring, until it is closed. */
export async function openVirtualDesktop(user: OrdinaryUser, home: string): Promise<Desktop> {
  const runtime = mkdtempSync(join(tmpdir(), 'quorl-desktop-'))
  giveTo(user, runtime)
  const services: ChildProcess[] = []
  const env: NodeJS.ProcessEnv = {
    PATH: process.env.PATH,
    LANG: 'C.UTF-8',
    HOME: home,
    XDG_RUNTIME_DIR: runtime,
    XDG_SESSION_TYPE: 'x11',
  }

  function serve(command: string, ...args: string[]): ChildProcess {
    const stdio = ['ignore', 'ignore', 'ignore', 'pipe'] as const
    const service = spawn(command, args, { env, cwd: runtime, stdio: [...stdio], ...user.ids })
    services.push(service)
    return service
  }

  /** What the service writes to its descriptor 3 once it listens. */
  async function address(service: ChildProcess): Promise<string> {
    const [line] = await once(service.stdio[3] as Readable, 'data')
    return String(line).trim()
  }

  function close(): void {
    for (const service of services.reverse()) service.kill()
    rmSync(runtime, { recursive: true, force: true, maxRetries: 5 })
  }

  try {
    const screen = ['-screen', '0', '1600x1000x24', '-nolisten', 'tcp']
    env.DISPLAY = `:${await address(serve('Xvfb', '-displayfd', '3', ...screen))}`
    env.DBUS_SESSION_BUS_ADDRESS = await address(
      serve('dbus-daemon', '--session', '--nofork', '--print-address=3'),
    )
    serve('openbox')
    await once(serve('sh', '-c', UNLOCK), 'exit')
  } catch (error) {
    close()
    throw error
  }
  return { env, close }
}
