/*
 * Draws a title bar that follows the window's state, with a spinner below it. The bar's labels are
 * in WORKSPACE_LOCALE rather than in the system's language, and the given platform serves until
 * the first window snapshot arrives.
 */
import { Spinner } from '@quorl/ui-shared/components'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import type { DesktopGlobals, DesktopSession, WindowSnapshot } from '../bridge/index.ts'
import { TitleBar } from './product-ui/index.ts'
import { useLoginTitleBar } from './use-login-title-bar.ts'
import { WORKSPACE_LOCALE } from './workspace-locale.ts'

interface DesktopWorkspaceProps {
  bridge: DesktopGlobals
  session: DesktopSession
  platform: WindowSnapshot['platform']
  /** For the parts that follow the system's language. */
  locale: UiLocale
}

export function DesktopWorkspace({ bridge, platform }: DesktopWorkspaceProps) {
  return (
    <>
      <TitleBar {...useLoginTitleBar(bridge.desktopWindow, platform, WORKSPACE_LOCALE)} />
      <Spinner />
    </>
  )
}
