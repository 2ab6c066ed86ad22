/*
 * Keeps a title bar in step with the window's own state. The effect subscribes through
 * followWindow and each snapshot lands in the hook's state, while the commands from windowActions
 * go straight to the client. A successful command changes nothing here by itself: the bar shows
 * its result when the next snapshot arrives.
 */
import { DESKTOP_SHELL_TEXT, type UiLocale } from '@quorl/ui-shared/i18n'
import { useEffect, useMemo, useState } from 'react'
import type { BridgeResult, WindowClient, WindowSnapshot } from '../bridge/index.ts'
import type { TitleBarProps, WindowActions } from './product-ui/index.ts'

/** Tells the window's state, now and after every change. */
function followWindow(client: WindowClient, receive: (state: WindowSnapshot) => void): () => void {
  // The stop function arrives later than the caller may leave, so this flag holds back states in
  // the meantime.
  let closed = false
  let release = () => {}
  client
    .subscribe((state) => closed || receive(state))
    .then(
      (stop) => {
        release = stop
        // The caller left before there was anything to release, so the subscription ends here
        // instead.
        if (closed) stop()
      },
      (error) => {
        const details = { code: 'ERR_WINDOW_SUBSCRIBE', message: String(error) }
        console.warn('[desktop-login] window_subscribe_failed', details)
      },
    )
  return () => {
    closed = true
    release()
  }
}

function windowActions(client: WindowClient): WindowActions {
  async function run(operation: string, result: Promise<BridgeResult>): Promise<void> {
    const answer = await result
    if (answer.ok) return
    const { code } = answer.error
    console.warn('[desktop-login] window_command_failed', { operation, code })
  }
  return {
    onMinimize: () => void run('minimize', client.minimize()),
    onMaximizedChange: (value) => void run('setMaximized', client.setMaximized(value)),
    onClose: () => void run('closeWindow', client.closeWindow()),
  }
}

/** The title bar of a page without a workspace. */
export function useLoginTitleBar(
  windowControls: WindowClient,
  platform: WindowSnapshot['platform'],
  locale: UiLocale,
): TitleBarProps {
  const [state, setState] = useState<WindowSnapshot>()
  useEffect(() => followWindow(windowControls, setState), [windowControls])
  const actions = useMemo(() => windowActions(windowControls), [windowControls])
  // Before the first snapshot the bar counts as not maximized and its controls are unavailable.
  return {
    state: state ?? { platform, maximized: false },
    controlsAvailable: state !== undefined,
    labels: DESKTOP_SHELL_TEXT[locale],
    actions,
  }
}
