// The members of a made-up group, with a stand-in for the panel that leads to them.
import { systemUiLocale, UI_LOCALES } from '@quorl/ui-shared/i18n'
import { WORKSPACE } from '../../../start/features.ts'
import { mountRenderer } from '../../../start/mount.tsx'
import { createStore, useController, useStore } from '../../../state/index.ts'
import { createFakeBridge } from '../../../testing/fake-bridge.ts'
import { type CreateWorkspacePart, DesktopWorkspace } from '../../../workspace/index.ts'
import {
  createJoinRequests,
  createModeration,
  GroupJoinRequestsDialog,
  GroupModerationDialog,
  membersText,
  WorkspaceGroupExit,
} from '../index.ts'

/**
 * 'roster' and 'add' are opened by the workspace's own parts. The other four are drawn by
 * `Screens`.
 */
type Screen = 'roster' | 'add' | 'requests' | 'moderation' | 'leave' | 'dissolve'

declare global {
  /** For whoever drives the page. */
  var panel: ReturnType<typeof createPanel>
}

function createPanel() {
  const view = createStore<{ readonly screen?: Screen }>({})
  const heard: string[] = []
  return {
    view,
    /** What the screens have said when they ended. */
    heard,
    // Does nothing until `panelPart` puts the real function in its place.
    openMembers: (_: 'roster' | 'add'): void => {},
    // Relies on `this`, so it has to be called as `panel.open(...)` and not as a detached
    // function.
    open(screen: Screen): void {
      if (screen === 'roster' || screen === 'add') this.openMembers(screen)
      else view.update({ screen })
    },
    // Makes a handler: `end('back')` does nothing yet, and calling its result notes 'back' and
    // clears the screen.
    end: (outcome: string) => () => {
      heard.push(outcome)
      view.update({ screen: undefined })
    },
  }
}

const ACCOUNT = 'did:vq:alice'
// Both globals have to be set before the code below, because `ports` reads `program` at once and
// the screens use `panel`.
globalThis.program = createFakeBridge({ account: ACCOUNT })
globalThis.panel = createPanel()

const locale = systemUiLocale(UI_LOCALES, navigator.language)
const session = { account: ACCOUNT, generation: 1 }
const ports = {
  open: program.bridge.desktopGroupManagement.members,
  scope: { session, conversationId: '2' },
  // Error codes land in the same list as the outcomes, in the order they occur.
  onError: (code: string) => void panel.heard.push(code),
}
const shared = { locale, returnFocus: '#panel button' }

function Requests() {
  // The dialog is opened while the controller is being made, so choosing the screen is enough to
  // show it.
  const control = useController(() => {
    const requests = createJoinRequests({ ...ports, fullText: membersText(locale).fullForRequest })
    requests.openDialog()
    return requests
  })
  return control && <GroupJoinRequestsDialog {...shared} control={control} />
}

function Moderation() {
  const control = useController(() => createModeration(ports))
  return (
    control && (
      <GroupModerationDialog
        {...shared}
        control={control}
        onBack={panel.end('back')}
        onClose={panel.end('close')}
      />
    )
  )
}

function Screens() {
  const { screen } = useStore(panel.view)
  if (screen === 'requests') return <Requests />
  if (screen === 'moderation') return <Moderation />
  // Covers the start and the time after `end`, when no screen is set, as well as the two that the
  // workspace opens.
  if (screen !== 'leave' && screen !== 'dissolve') return null
  return (
    <WorkspaceGroupExit
      {...ports}
      {...shared}
      kind={screen}
      onCancel={panel.end('cancel')}
      onExited={panel.end('exited')}
    />
  )
}

const panelPart: CreateWorkspacePart = (workspace) => {
  // The parts are looked through at each call and not when this one is made. Those without
  // `groupMembers` are skipped.
  panel.openMembers = (entry) => {
    for (const { groupMembers } of workspace.parts) groupMembers?.open(entry)
  }
  // Places `Screens` in the workspace as an overlay, where it stays empty until the panel names a
  // screen.
  return { overlays: { 'group-exit': Screens } }
}

// `panelPart` is added after the usual parts, which all stay in use.
mountRenderer(
  <DesktopWorkspace
    bridge={program.bridge}
    session={session}
    platform="linux"
    locale={locale}
    make={{ ...WORKSPACE, parts: [...WORKSPACE.parts, panelPart] }}
  />,
)
