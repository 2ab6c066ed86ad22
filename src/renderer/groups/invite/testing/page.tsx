// The ways into made-up groups, with a stand-in for the panel that leads to the invitation.
import { systemUiLocale, UI_LOCALES } from '@quorl/ui-shared/i18n'
import { WORKSPACE } from '../../../start/features.ts'
import { mountRenderer } from '../../../start/mount.tsx'
import { createFakeBridge } from '../../../testing/fake-bridge.ts'
import { type CreateWorkspacePart, DesktopWorkspace } from '../../../workspace/index.ts'

/**
 * The fake bridge and the session below are both given this account, so that they agree on who is
 * signed in.
 */
const ACCOUNT = 'did:vq:alice'
// Set before the mount, because the tree below reads `program.bridge` from the global.
globalThis.program = createFakeBridge({ account: ACCOUNT })

const panel: CreateWorkspacePart = (workspace) => ({
  // Keeps the children and lays the button over the page at a fixed place.
  details: ({ children }) => (
    <>
      {children}
      <button
        type="button"
        data-group-info-row="invite"
        style={{ position: 'fixed', insetBlockStart: 60, insetInlineEnd: 80 }}
        onClick={() => {
          // The parts are gone through at each press; those without a `groupInvite` are skipped.
          for (const part of workspace.parts) part.groupInvite?.open()
        }}
      >
        Invite
      </button>
    </>
  ),
})

mountRenderer(
  <DesktopWorkspace
    bridge={program.bridge}
    session={{ account: ACCOUNT, generation: 1 }}
    platform="linux"
    locale={systemUiLocale(UI_LOCALES, navigator.language)}
    make={{ ...WORKSPACE, parts: [...WORKSPACE.parts, panel] }}
  />,
)
