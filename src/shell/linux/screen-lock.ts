import type { XEvent } from 'x11'
import type { Display } from './display.ts'

/** How a window hears that the keyboard is taken from it, and that it gets the focus without one. */
const TAKEN = [1, 3]
/** Hotkeys and menus take it for less. */
const LOCK_MS = 1000

/**
 * Whether the screen is locked: that leaves its windows as they are, and takes the keyboard. The
 * window has to hear of its focus.
 */
export function watchScreenLock(
  { x }: Display,
  window: number,
  signal: AbortSignal,
  onChange: () => void,
): () => boolean {
  let isLocked = false
  let locking: NodeJS.Timeout | undefined

  function settle(value: boolean): void {
    if (value === isLocked) return
    isLocked = value
    onChange()
  }

  function follow({ name, wid, mode }: XEvent): void {
    if (wid !== window || (name !== 'FocusIn' && name !== 'FocusOut')) return
    clearTimeout(locking)
    if (TAKEN.includes(mode)) locking = setTimeout(settle, LOCK_MS, true)
    else settle(false)
  }

  x.on('event', follow)
  signal.addEventListener('abort', () => {
    x.off('event', follow)
    clearTimeout(locking)
  })
  return () => isLocked
}
