import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { createClient } from 'x11'
import { giveTo, type OrdinaryUser } from './ordinary-user.ts'

/** Two of the names that every display knows by the same number. */
const [RESOURCE_MANAGER, STRING] = [23, 31]

export interface Desktop {
  readonly env: NodeJS.ProcessEnv
  /** How many pixels of its screen a page's pixel takes up, where that is known. */
  readonly scale?: number
  close(): void
}

/** The keyring asks for a password in a window of its own where it finds no directory to keep. */
const UNLOCK = `mkdir -p "$XDG_DATA_HOME/keyrings"
  printf virtual | gnome-keyring-daemon --daemonize --unlock --components=secrets >/dev/null`

/** Programs of a whole desktop, which mount folders that outlive it. */
const MOUNTING = ['org.freedesktop.portal.Documents', 'org.gtk.vfs.Daemon']

/** Keeps the bus of this runtime directory from starting them. It reads only what its user owns. */
function refuseMounts(user: OrdinaryUser, runtime: string): void {
  for (const folder of ['dbus-1', 'dbus-1/services']) {
    mkdirSync(join(runtime, folder))
    giveTo(user, join(runtime, folder))
  }
  for (const name of MOUNTING) {
    const service = `[D-BUS Service]\nName=${name}\nExec=/bin/false\n`
    writeFileSync(join(runtime, 'dbus-1/services', `${name}.service`), service)
  }
}

/** What a person chooses in the desktop's settings: how many pixels a length of one takes up. */
async function setScale(display: string, scale: number): Promise<void> {
  const { client, screen } = await new Promise<Parameters<Parameters<typeof createClient>[1]>[1]>(
    (resolve, reject) =>
      createClient({ display }, (error, opened) => (error ? reject(error) : resolve(opened))),
  )
  const resources = Buffer.from(`Xft.dpi:\t${96 * scale}\n`)
  client.ChangeProperty(0, screen[0].root, RESOURCE_MANAGER, STRING, 8, resources)
  await new Promise((done) => client.GetGeometry(screen[0].root, done)) // it has been taken by now
  client.terminate()
}

/**
 * A display with a window manager, a session bus and an unlocked keyring, until it is closed. The
 * keyring lies in `data`: its password is known, while that of the user's own is not.
 */
export async function openVirtualDesktop(
  user: OrdinaryUser,
  home: string,
  scale = 1,
  data = join(home, '.local/share'),
): Promise<Desktop> {
  const runtime = mkdtempSync(join(tmpdir(), 'quorl-desktop-'))
  giveTo(user, runtime)
  refuseMounts(user, runtime)
  const services: ChildProcess[] = []
  const env: NodeJS.ProcessEnv = {
    PATH: process.env.PATH,
    LANG: 'C.UTF-8',
    HOME: home,
    TMPDIR: runtime,
    XDG_RUNTIME_DIR: runtime,
    XDG_SESSION_TYPE: 'x11',
  }

  function serve(command: string, ...args: string[]) {
    const service = spawn(command, args, {
      env: { ...env, XDG_DATA_HOME: data },
      cwd: runtime,
      stdio: ['ignore', 'pipe', 'ignore'],
      ...user.ids,
    })
    services.push(service)
    return service
  }

  /** Starts a service that prints a line once it is ready, and gives that line. */
  function start(command: string, ...args: string[]): Promise<string> {
    const service = serve(command, ...args)
    return new Promise((resolve, reject) => {
      createInterface(service.stdout).once('line', resolve)
      service.once('error', reject)
      service.once('exit', (code) => reject(new Error(`${command} ended with ${code}.`)))
    })
  }

  function close(): void {
    for (const service of services.reverse()) {
      // Given any time, the bus makes its directory anew once that is removed.
      service.kill(service.spawnfile === 'dbus-daemon' ? 'SIGKILL' : 'SIGTERM')
    }
    rmSync(runtime, { recursive: true, force: true, maxRetries: 5 })
  }

  try {
    const [width, height] = [1600, 1000].map((length) => Math.round(length * scale))
    const screen = ['-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-noreset']
    env.DISPLAY = `:${await start('Xvfb', '-displayfd', '1', ...screen)}`
    await setScale(env.DISPLAY, scale)
    const bus = ['--session', '--nofork', `--address=unix:path=${runtime}/bus`, '--print-address']
    env.DBUS_SESSION_BUS_ADDRESS = await start('dbus-daemon', ...bus)
    // A window that appears while its manager still starts may never be taken in hand.
    await Promise.all([
      start('openbox', '--startup', 'echo ready'),
      once(serve('sh', '-c', UNLOCK), 'exit'),
    ])
  } catch (error) {
    close()
    throw error
  }
  return { env, scale, close }
}
