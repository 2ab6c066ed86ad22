import type { UiLocale } from '@quorl/ui-shared/i18n'
import { mountRenderer } from '../start/mount.tsx'
import { DesktopWorkspace, type WorkspaceMake } from '../workspace/index.ts'
import { createFakeBridge } from './fake-bridge.ts'

const ACCOUNT = 'did:vq:alice'

/** Draws the workspace of a made-up program, in which somebody is signed in. */
export function mountWorkspace(make: WorkspaceMake, locale: UiLocale = 'zh-Hans'): void {
  globalThis.program = createFakeBridge({ account: ACCOUNT })
  mountRenderer(
    <DesktopWorkspace
      bridge={program.bridge}
      session={{ account: ACCOUNT, generation: 1 }}
      platform="linux"
      locale={locale}
      make={make}
    />,
  )
}
