/*
 * Starts the renderer: it takes the bridge and the platform, throws a code if either is unusable,
 * and mounts the application. The checks run before the mount, so a failure renders nothing.
 */
import { systemUiLocale, UI_LOCALES } from '@quorl/ui-shared/i18n'
import { desktopGlobals, type WindowSnapshot } from '../../bridge/index.ts'
import { DesktopApplication } from './desktop-application.tsx'
import { mountRenderer } from './mount.tsx'

const isPlatform = (name: string): name is WindowSnapshot['platform'] =>
  ['win32', 'darwin', 'linux'].includes(name)

const bridge = desktopGlobals()
if (!bridge) throw new Error('ERR_DESKTOP_PRELOAD_UNAVAILABLE')
const { platform } = bridge.desktopRuntime
if (!isPlatform(platform)) throw new Error('ERR_DESKTOP_PLATFORM')

// The first preferred language counts; navigator.language steps in when that list is empty.
mountRenderer(
  <DesktopApplication
    bridge={bridge}
    platform={platform}
    systemLocale={systemUiLocale(UI_LOCALES, navigator.languages[0] ?? navigator.language)}
  />,
)
