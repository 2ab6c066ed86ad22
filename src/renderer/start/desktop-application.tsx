/*
 * Picks the one screen that the window shows from the identity that the binding reports. The
 * effect subscribes once the page is mounted, each report replaces the state, and the branches are
 * then tried in order: no identity yet, a removed device, a signed-in account, and the login page
 * for what remains.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useEffect, useState } from 'react'
import type { ApplicationIdentity, DesktopGlobals, WindowSnapshot } from '../../bridge/index.ts'
import { DeviceRemovedPage, LoginApplication, WaitingPage } from '../login/index.ts'
import { DesktopWorkspace } from '../workspace/index.ts'
import { bindApplication } from './application-binding.ts'
import { WORKSPACE } from './features.ts'

interface DesktopApplicationProps {
  bridge: DesktopGlobals
  platform: WindowSnapshot['platform']
  systemLocale: UiLocale
}

/** The page's root: one screen, by who is signed in. */
export function DesktopApplication({ bridge, platform, systemLocale }: DesktopApplicationProps) {
  const { desktopApp, desktopWindow } = bridge
  const [identity, setIdentity] = useState<ApplicationIdentity>()
  // What bindApplication returns is the effect's cleanup, so an unmount or another desktopApp ends
  // the old subscription before a new one begins.
  useEffect(() => bindApplication(desktopApp, setIdentity), [desktopApp])

  // Comes back later too: after an invalidation or a failed read the binding reports nothing, and
  // this takes the workspace down.
  if (!identity) {
    return <WaitingPage windowControls={desktopWindow} platform={platform} locale={systemLocale} />
  }
  const { session, status } = identity
  if (status === 'device-removed') {
    return (
      <DeviceRemovedPage
        key={session.generation}
        session={session}
        accounts={bridge.desktopAccounts}
        windowControls={desktopWindow}
        platform={platform}
        locale={systemLocale}
      />
    )
  }
  // An authenticated status with a null account falls through to the login page.
  if (status === 'authenticated' && session.account !== null) {
    return (
      <DesktopWorkspace
        // Another account, or the same one signed in anew, starts with fresh controllers.
        key={`${session.generation}:${session.account}`}
        bridge={bridge}
        session={session}
        platform={platform}
        locale={systemLocale}
        make={WORKSPACE}
      />
    )
  }
  return (
    <LoginApplication
      systemLocale={systemLocale}
      platform={platform}
      pairLoginApi={bridge.desktopPairLogin}
      externalLoginApi={bridge.desktopExternalLogin}
      windowControls={desktopWindow}
    />
  )
}
