/*
 * Wraps a shell window so that it can be read, followed and driven. No state is kept here: each
 * snapshot is built from the window's properties at that moment, with the close behaviour asked
 * for anew. Reading or driving a window that is destroyed fails with ERR_WINDOW_CLOSED, while its
 * late events are passed over in silence.
 */
import type { WindowRequest, WindowSnapshot } from '../../bridge/index.ts'
import type { ShellWindow, WindowEvents } from '../../shell/index.ts'
import { DesktopSessionError } from '../desktop/session-error.ts'

export type WindowController = ReturnType<typeof createProductWindow>

/**
 * A change whose event is not in this list is not told to subscribers until another event comes.
 */
const CHANGES = [
  'maximize',
  'unmaximize',
  'enterFullScreen',
  'leaveFullScreen',
  'focus',
  'blur',
  'show',
  'hide',
  'minimize',
  'restore',
] as const satisfies readonly (keyof WindowEvents)[]

/** The window as the page and the services behind it see and drive it. */
export function createProductWindow(
  window: ShellWindow,
  platform: WindowSnapshot['platform'],
  closeBehavior: () => WindowSnapshot['closeBehavior'],
) {
  function assertOpen(): void {
    if (window.destroyed) throw new DesktopSessionError('ERR_WINDOW_CLOSED')
  }

  function getSnapshot(): WindowSnapshot {
    assertOpen()
    const { maximized, fullScreen, focused, visible, minimized } = window
    return {
      platform,
      maximized,
      fullScreen,
      focused,
      visible,
      minimized,
      closeBehavior: closeBehavior(),
    }
  }

  return {
    getSnapshot,

    /** Tells how the window is now, and whenever that changes. */
    subscribe(listener: (snapshot: WindowSnapshot) => void): () => void {
      // Comes before the handlers are added: if the window is gone this throws, and there is
      // nothing to take off again.
      listener(getSnapshot())
      const tell = () => {
        // Without this check getSnapshot would throw into whoever emits the event.
        if (!window.destroyed) listener(getSnapshot())
      }
      for (const change of CHANGES) window.on(change, tell)
      return () => {
        for (const change of CHANGES) window.off(change, tell)
      }
    },

    execute(request: WindowRequest): void {
      assertOpen()
      const { operation } = request
      if (operation === 'minimize') window.minimize()
      else if (operation === 'closeWindow') window.close()
      else if (operation === 'setFullScreen') window.setFullScreen(request.value)
      else if (operation === 'setMaximized' && request.value) window.maximize()
      else if (operation === 'setMaximized') window.unmaximize()
    },
  }
}
