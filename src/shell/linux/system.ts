import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { networkInterfaces } from 'node:os'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { ShellOptions, System } from '../api.ts'
import { ShellError } from '../errors.ts'
import { appLinks } from './app-links.ts'
import type { Bus } from './bus.ts'
import { proxyFor } from './proxy.ts'

const FILE_MANAGER = {
  name: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  interface: 'org.freedesktop.FileManager1',
}

/** Some desktops keep the opener running until what it opened is closed again. */
const OPENED_MS = 3000

async function open(target: string): Promise<void> {
  const opener = spawn('xdg-open', [target], { detached: true, stdio: 'ignore' })
  opener.unref()
  const failed = new ShellError('ERR_SHELL_OPEN', 'no program of the system opens it')
  const exit = once(opener, 'exit').catch(() => [1])
  const [code] = await Promise.race([exit, wait(OPENED_MS, [0], { ref: false })])
  if (code !== 0) throw failed
}

export function createSystem(bus: Bus, program: ShellOptions): System {
  return {
    isOnline: () =>
      Object.values(networkInterfaces()).some((all) => all?.some(({ internal }) => !internal)),
    openPath: open,
    openUrl: open,
    async reveal(path) {
      try {
        await bus.call(FILE_MANAGER, 'ShowItems', 'ass', [pathToFileURL(path).href], '')
      } catch {
        await open(dirname(path))
      }
    },
    proxyFor,
    ...appLinks(program),
  }
}
