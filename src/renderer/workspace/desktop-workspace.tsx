/*
 * Opens a workspace for the signed-in account and draws its frame. DesktopWorkspace holds the
 * workspace and WorkspaceScreen follows its view store, filling the shell with the tabs, details
 * and overlays that the parts contribute. Until the window's state is known there is only a title
 * bar with a spinner, or a message if following the window failed.
 */
import { EmptyHint, Spinner } from '@quorl/ui-shared/components'
import { DESKTOP_SHELL_TEXT, text, type UiLocale } from '@quorl/ui-shared/i18n'
import { Fragment } from 'react'
import type { DesktopGlobals, DesktopSession, WindowSnapshot } from '../../bridge/index.ts'
import {
  InFront,
  inOrder,
  TitleBar,
  Toast,
  WORKSPACE_LOCALE,
  wrapped,
} from '../product-ui/index.ts'
import { useController, useStore } from '../state/index.ts'
import { DesktopShell } from './desktop-shell.tsx'
import {
  type OpenWorkspace,
  OVERLAYS,
  openWorkspace,
  type WorkspaceMake,
} from './open-workspace.ts'
import { unreadTotal } from './workspace-view.ts'
import './desktop-workspace.css'

interface DesktopWorkspaceProps {
  bridge: DesktopGlobals
  session: DesktopSession
  platform: WindowSnapshot['platform']
  /** For the parts that follow the system's language. */
  locale: UiLocale
  /**
   * Supplies the message bodies and the thread openers that the chat place looks up by
   * conversation kind.
   */
  make: WorkspaceMake
}

/** What the window shows while an account is signed in. */
export function DesktopWorkspace({ platform, ...ports }: DesktopWorkspaceProps) {
  // There may be no workspace yet, and then nothing is drawn. The platform is kept out of the
  // ports, as only the screen needs it.
  const workspace = useController(() => openWorkspace(ports))
  return workspace && <WorkspaceScreen workspace={workspace} platform={platform} />
}

interface WorkspaceScreenProps extends Pick<DesktopWorkspaceProps, 'platform'> {
  workspace: OpenWorkspace
}

/** The frame. What stands in it is the parts' concern. */
function WorkspaceScreen({ workspace, platform }: WorkspaceScreenProps) {
  const { bridge, parts } = workspace
  const view = useStore(workspace.view)
  const { window, toast, tab } = view
  const unread = unreadTotal(view)
  // Pairs of name and tab from all parts, in the parts' order. The columns, the main places and
  // the section's label are all taken from this one list.
  const tabs = parts.flatMap((part) => Object.entries(part.tabs ?? {}))
  // Used with and without the shell. Before the first snapshot the window counts as not maximized.
  const titleBar = {
    state: window ?? { platform, maximized: false },
    actions: workspace.window,
    controlsAvailable: bridge.desktopWindow.capability.available,
    labels: DESKTOP_SHELL_TEXT[WORKSPACE_LOCALE],
  }

  // The shell waits for the first window snapshot, and so the parts' columns and overlays are not
  // mounted before it.
  if (!window) {
    return (
      <>
        <TitleBar {...titleBar} />
        <div className="workspace-status">
          {view.windowFailed ? (
            <EmptyHint>{text(WORKSPACE_LOCALE, '操作失败')}</EmptyHint>
          ) : (
            <Spinner />
          )}
        </div>
      </>
    )
  }

  // Each tab stays mounted and is merely hidden while another is selected, so it keeps its state;
  // `visible` tells its main place which case holds. Overlays follow the order of OVERLAYS first
  // and that of the parts second, which decides what comes later in the document.
  return (
    <DesktopShell
      {...titleBar}
      sidebar={{
        selected: tab,
        unreadLabel: unread > 0 ? String(unread) : undefined,
        avatarUrl: view.accountAvatarUrl,
        onNavigate: workspace.showTab,
        // The first part that offers openAccounts gets the button; without such a part the press
        // does nothing.
        onOpenAccounts: (button) => parts.find((part) => part.openAccounts)?.openAccounts?.(button),
        onOpenSettings: workspace.openSettings,
      }}
      conversationLabel={tabs.find(([name]) => name === tab)?.[1].label ?? ''}
      conversations={tabs.map(([name, { column: Column }]) => (
        <div key={name} className="workspace-tab" hidden={name !== tab}>
          <Column workspace={workspace} />
        </div>
      ))}
      details={wrapped(
        null,
        parts.map((part) => part.details),
        { workspace },
      )}
      toast={
        toast && (
          <InFront>
            <Toast request={toast} onDismiss={workspace.dismissToast} />
          </InFront>
        )
      }
      toastPlacement={toast?.placement}
      overlays={OVERLAYS.map((overlay) => (
        <Fragment key={overlay}>
          {inOrder(
            parts.map(({ overlays }) => overlays?.[overlay]),
            { workspace },
          )}
        </Fragment>
      ))}
      mediaViewer={view.cover}
    >
      {tabs.map(([name, { main: Main }]) => (
        <div key={name} className="workspace-tab" hidden={name !== tab}>
          <Main workspace={workspace} visible={name === tab} />
        </div>
      ))}
    </DesktopShell>
  )
}
