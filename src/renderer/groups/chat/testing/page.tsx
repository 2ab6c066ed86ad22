// The chats of a made-up group, with a stand-in for the panel that leads to what was shared there.
import { WORKSPACE } from '../../../start/features.ts'
import { mountRenderer } from '../../../start/mount.tsx'
import { createFakeBridge } from '../../../testing/fake-bridge.ts'
import { type CreateWorkspacePart, DesktopWorkspace } from '../../../workspace/index.ts'

const ACCOUNT = 'did:vq:alice'
// Has to be set before mounting, because the workspace below reads its bridge from this global.
globalThis.program = createFakeBridge({ account: ACCOUNT })

/**
 * Only 'ar' in the account parameter switches to Arabic; anything else, or nothing, means English.
 */
const locale = new URLSearchParams(location.search).get('account') === 'ar' ? 'ar' : 'en'

/**
 * The button's data-group-info-row value matches the selector to which the media dialog returns
 * the focus. Removing an author merely shows a notice here.
 */
const panel: CreateWorkspacePart = (workspace) => ({
  manageAuthor: (senderKey) => workspace.onNotice(`remove ${senderKey}`),
  details: ({ children }) => (
    <>
      {children}
      <button
        type="button"
        data-group-info-row="media"
        style={{ position: 'fixed', insetBlockStart: 60, insetInlineEnd: 80 }}
        onClick={() => {
          // Any part may offer openGroupMedia; those without it are skipped.
          for (const part of workspace.parts) part.openGroupMedia?.()
        }}
      >
        Shared
      </button>
    </>
  ),
})

mountRenderer(
  <DesktopWorkspace
    bridge={program.bridge}
    session={{ account: ACCOUNT, generation: 1 }}
    platform="linux"
    locale={locale}
    make={{ ...WORKSPACE, parts: [...WORKSPACE.parts, panel] }}
  />,
)
