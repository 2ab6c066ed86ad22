// The page over a made-up program, for looking at it: `node src/renderer/testing/shots.ts FOLDER`.
import { systemUiLocale, UI_LOCALES } from '@quorl/ui-shared/i18n'
import { DesktopApplication } from '../start/desktop-application.tsx'
import { mountRenderer } from '../start/mount.tsx'
import { createFakeBridge } from './fake-bridge.ts'

declare global {
  /** For whoever drives the page. */
  var program: ReturnType<typeof createFakeBridge>
}

const account = new URLSearchParams(location.search).get('account')
globalThis.program = createFakeBridge({ account })

mountRenderer(
  <DesktopApplication
    bridge={program.bridge}
    platform="linux"
    systemLocale={systemUiLocale(UI_LOCALES, navigator.language)}
  />,
)
