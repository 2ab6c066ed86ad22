import { DESKTOP_SHELL_TEXT, type UiLocale } from '@quorl/ui-shared/i18n'
import { useEffect, useMemo, useState } from 'react'
import type { WindowClient, WindowSnapshot } from '../../bridge/index.ts'
import type { TitleBarProps } from '../product-ui/index.ts'
import { workspaceWindowActions } from '../product-ui/index.ts'
import { follow } from '../state/index.ts'

/** The title bar of a page without a workspace. */
export function useLoginTitleBar(
  windowControls: WindowClient,
  platform: WindowSnapshot['platform'],
  locale: UiLocale,
): TitleBarProps {
  const [state, setState] = useState<WindowSnapshot>()
  useEffect(
    () =>
      follow(windowControls, setState, (error) => {
        const details = { code: 'ERR_WINDOW_SUBSCRIBE', message: String(error) }
        console.warn('[desktop-login] window_subscribe_failed', details)
      }),
    [windowControls],
  )
  const actions = useMemo(
    () =>
      workspaceWindowActions(windowControls, (code, operation) =>
        console.warn('[desktop-login] window_command_failed', { operation, code }),
      ),
    [windowControls],
  )
  return {
    state: state ?? { platform, maximized: false },
    controlsAvailable: state !== undefined,
    labels: DESKTOP_SHELL_TEXT[locale],
    actions,
  }
}
