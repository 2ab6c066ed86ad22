/*
 * Lays a dialog over the welcome page and sends the user's confirmation through the accounts
 * client of the session. A failed confirmation is logged and can be tried again. After a
 * successful one nothing here takes the dialog away: that is left to whoever shows the page.
 */
import { loginText, type UiLocale } from '@quorl/ui-shared/i18n'
import { useRef } from 'react'
import type { AccountsClient } from '../../bridge/accounts/index.ts'
import type { DesktopSession, WindowClient, WindowSnapshot } from '../../bridge/index.ts'
import { LoginFailureDialog } from './login-failure-dialog.tsx'
import { useLoginTitleBar } from './use-login-title-bar.ts'
import { WelcomePage } from './welcome-page.tsx'

interface DeviceRemovedPageProps {
  session: DesktopSession
  /** Gives the client of a session. A program that keeps no accounts has none. */
  accounts?: (session: DesktopSession) => AccountsClient
  windowControls: WindowClient
  platform: WindowSnapshot['platform']
  locale: UiLocale
}

/** Says that the account has let this device go. Once the user has read it, the program leads on. */
export function DeviceRemovedPage({
  session,
  accounts,
  windowControls,
  platform,
  locale,
}: DeviceRemovedPageProps) {
  const labels = loginText(locale)
  // A ref and not state, because a second press must see it at once, before any render. It goes
  // back to false only after a failure; after success it stays true, and further presses do
  // nothing.
  const isPending = useRef(false)

  async function confirm(): Promise<void> {
    if (isPending.current) return
    isPending.current = true
    const failure = await confirmRemoval(accounts?.(session))
    if (!failure) return // the next screen is on its way
    console.warn('[desktop-accounts] device_removed_confirm_failed', failure)
    isPending.current = false
  }

  return (
    <>
      <WelcomePage
        titleBar={useLoginTitleBar(windowControls, platform, locale)}
        locale={locale}
        selectedTheme="login"
        copy={labels.welcome}
        getStartedLabel={labels.text.getStarted}
        languageLabel={labels.languageLabel}
      />
      <LoginFailureDialog
        testId="account-device-removed"
        title={labels.removed.title}
        message={labels.removed.message}
        confirm={labels.removed.confirm}
        locale={locale}
        stays
        onDismiss={confirm}
      />
    </>
  )
}

/**
 * Gives undefined for success, otherwise what to log. An error thrown by the call becomes a value
 * too: if it got out, confirm would stop before it resets isPending, and no later press would
 * count.
 */
async function confirmRemoval(client?: AccountsClient) {
  if (!client) return { code: 'ERR_CAPABILITY_UNAVAILABLE' }
  try {
    // Made anew for each call, so a press after a failure is a request of its own.
    const requestId = crypto.randomUUID()
    const result = await client.execute({ requestId, command: { action: 'confirm' } })
    return result.ok ? undefined : { code: result.error.code }
  } catch (error) {
    return { message: String(error) }
  }
}
