import { EventEmitter } from 'node:events'
import type { ShellOptions } from '../api.ts'
import type { Platform } from '../platform.ts'
import { type Bus, sessionBus, systemBus } from './bus.ts'
import { clipboard } from './clipboard.ts'
import { createDialogs, type DialogParent } from './dialogs.ts'
import { openDisplay } from './display.ts'
import { managedWindowOf } from './managed-windows.ts'
import { createNotifications } from './notifications.ts'
import { followSystemProxy } from './proxy.ts'
import { openSafeStorage } from './safe-storage.ts'
import { createSystem } from './system.ts'
import { createTray } from './tray.ts'
import { adoptWindow } from './window.ts'

export { createDialogs }

const LOGIN = {
  name: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
}
const LAUNCHER = { path: '/', interface: 'com.canonical.Unity.LauncherEntry' }
/** Desktops whose launchers show counts take this name. */
const LAUNCHER_NAME = 'com.canonical.Unity'

function watchPower(bus: Bus) {
  const power = new EventEmitter<{ suspend: []; resume: [] }>()
  bus.on(LOGIN, 'PrepareForSleep', (goes) => power.emit(goes ? 'suspend' : 'resume'))
  return power
}

/** Linux with X11: the window through the X server, the services through D-Bus. */
export async function openLinux(program: ShellOptions): Promise<Platform> {
  const [display, bus, system] = await Promise.all([openDisplay(), sessionBus(), systemBus()])
  const [notifications, hasLauncher] = await Promise.all([
    createNotifications(bus, program),
    bus.watch(LAUNCHER_NAME),
  ])
  const { safe, settled } = openSafeStorage(bus, program)
  let window: DialogParent | undefined

  return {
    // A display that outlives its session gets a new bus with the next one.
    ended: Promise.race([display.ended, new Promise<void>(bus.onEnd)]),
    ready: Promise.all([settled, followSystemProxy()]).then(() => {}),
    clipboard,
    dialogs: createDialogs(program.name, () => window),
    notifications,
    power: watchPower(system),
    safe,
    system: createSystem(bus, program),
    createTray: (options) => createTray(sessionBus, program, options),
    setBadge(count) {
      const properties = [
        ['count', ['x', count]],
        ['count-visible', ['b', count > 0]],
      ]
      bus.emit(LAUNCHER, 'Update', 'sa{sv}', `application://${program.id}.desktop`, properties)
      return hasLauncher()
    },
    async adoptWindow(adoption) {
      const native = await adoptWindow(display, bus, program, adoption)
      window = {
        id: native.id,
        async lead(pid, signal) {
          const own = Number(native.id)
          const [active] = await display.read(display.root, '_NET_ACTIVE_WINDOW')
          if (active !== own) return // out of sight, it would take the dialog along
          const dialog = await managedWindowOf(display, pid, signal)
          display.write(dialog, 'WM_TRANSIENT_FOR', 'WINDOW', [own])
        },
      }
      adoption.signal.addEventListener('abort', () => {
        window = undefined
      })
      return native
    },
  }
}
