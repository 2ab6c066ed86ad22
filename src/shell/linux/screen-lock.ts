import type { XEvent } from 'x11'
import { type Bus, type BusObject, DBUS } from './bus.ts'
import type { Display } from './display.ts'

/** What a window hears with its focus: the keyboard is taken, given back, or held by others. */
const [TAKEN, GIVEN_BACK, HELD] = [1, 2, 3]
/** Hotkeys and menus take it for less. */
const LOCK_MS = 1000
/** While the screen stays locked, its dialogs hand the keyboard on in less. */
const UNLOCK_MS = 200

/** With Wayland, a lock leaves X its keyboard: only these desktops tell of theirs. */
const DESKTOPS: readonly BusObject[] = [
  {
    name: 'org.gnome.Shell',
    path: '/org/gnome/ScreenSaver',
    interface: 'org.gnome.ScreenSaver',
  },
  {
    name: 'org.freedesktop.ScreenSaver',
    path: '/ScreenSaver',
    interface: 'org.freedesktop.ScreenSaver',
  },
]

/**
 * Whether the screen is locked: that leaves its windows as they are, and takes the keyboard. The
 * window has to hear of its focus.
 */
export function watchScreenLock(
  { x }: Display,
  bus: Bus,
  window: number,
  signal: AbortSignal,
  onChange: () => void,
): () => boolean {
  /** Who says that it is. */
  const lockers = new Set<string>()
  let settling: NodeJS.Timeout | undefined

  function settle(locker: string, isLocked: boolean): void {
    if (signal.aborted || lockers.has(locker) === isLocked) return
    if (isLocked) lockers.add(locker)
    else lockers.delete(locker)
    onChange()
  }

  function follow({ name, wid, mode }: XEvent): void {
    if (wid !== window || (name !== 'FocusIn' && name !== 'FocusOut')) return
    clearTimeout(settling)
    if (mode === TAKEN) settling = setTimeout(settle, LOCK_MS, 'keyboard', true)
    else if (mode === GIVEN_BACK) settling = setTimeout(settle, UNLOCK_MS, 'keyboard', false)
    else settle('keyboard', mode === HELD)
  }

  x.on('event', follow)
  for (const desktop of DESKTOPS) {
    bus.on(desktop, 'ActiveChanged', (isActive) => settle(desktop.name, isActive === true))
  }
  // Whoever has locked it may end without a word.
  bus.on(DBUS, 'NameOwnerChanged', (name) => settle(String(name), false))
  signal.addEventListener('abort', () => {
    x.off('event', follow)
    clearTimeout(settling)
  })
  return () => lockers.size > 0
}
