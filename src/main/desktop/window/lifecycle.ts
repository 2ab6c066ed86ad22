import type { ShellWindow } from '../../../shell/index.ts'
import { DesktopSessionError } from '../session-error.ts'

export type WindowLifecycle = ReturnType<typeof createWindowLifecycle>

/** The one main window, from its making to the end of the program, whoever asks for it. */
export function createWindowLifecycle(create: () => ShellWindow) {
  let current: ShellWindow | undefined
  let isLost = false
  let hasTray = () => false
  let isQuitting = false

  function ensure(): ShellWindow {
    if (isQuitting) throw new DesktopSessionError('ERR_DESKTOP_STOPPED')
    if (current && !current.destroyed) return current
    const window = create()
    current = window
    isLost = false
    window.page.on('gone', () => {
      isLost = current === window
    })
    return window
  }

  return {
    ensure,

    /** None before the first one and after the last. */
    get window(): ShellWindow | undefined {
      return current?.destroyed ? undefined : current
    },

    /** Asked at each closing, for the desktop's panel may end before the program does. */
    setTray(isShown: () => boolean): void {
      hasTray = isShown
    },

    get closeBehavior() {
      return hasTray() ? 'hide-to-tray' : 'minimize'
    },

    activate(): void {
      if (isQuitting) return
      // Whoever wants it back after a crash would otherwise get the same dead page.
      if (isLost) current?.destroy()
      const window = ensure()
      if (window.minimized) window.restore()
      window.show()
      window.focus()
    },

    close(event: Event): void {
      // Without its page, it would come back as empty as it is.
      if (isQuitting || isLost) return
      event.preventDefault()
      if (!current || current.destroyed) return
      if (hasTray()) current.hide()
      else current.minimize()
    },

    /** From now on closing the window closes it, and no other is made. */
    beginQuit(): void {
      isQuitting = true
    },

    dispose(): void {
      isQuitting = true
      if (current && !current.destroyed) current.destroy()
      current = undefined
    },
  }
}
