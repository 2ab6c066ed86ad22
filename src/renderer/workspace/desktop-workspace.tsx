import { EmptyHint, Spinner } from '@quorl/ui-shared/components'
import { DESKTOP_SHELL_TEXT, text, type UiLocale } from '@quorl/ui-shared/i18n'
import type { DesktopGlobals, DesktopSession, WindowSnapshot } from '../../bridge/index.ts'
import { TitleBar, Toast, WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { WorkspaceSettings } from '../settings/index.ts'
import { useController, useStore } from '../state/index.ts'
import { ConversationColumn } from './conversation-column.tsx'
import { ConversationPlace } from './conversation-place.tsx'
import { DesktopShell } from './desktop-shell.tsx'
import { createWorkspace, unreadTotal, type Workspace } from './workspace.ts'
import './desktop-workspace.css'

interface DesktopWorkspaceProps {
  bridge: DesktopGlobals
  session: DesktopSession
  platform: WindowSnapshot['platform']
  /** For the parts that follow the system's language. */
  locale: UiLocale
}

/** What the window shows while an account is signed in. */
export function DesktopWorkspace({ bridge, ...rest }: DesktopWorkspaceProps) {
  const control = useController(() => createWorkspace(bridge))
  return control && <WorkspaceScreen control={control} bridge={bridge} {...rest} />
}

interface WorkspaceScreenProps extends DesktopWorkspaceProps {
  control: Workspace
}

function WorkspaceScreen({ control, bridge, session, platform, locale }: WorkspaceScreenProps) {
  const view = useStore(control.view)
  const { window, toast } = view
  const unread = unreadTotal(view)
  const titleBar = {
    state: window ?? { platform, maximized: false },
    actions: control.window,
    controlsAvailable: bridge.desktopWindow.capability.available,
    labels: DESKTOP_SHELL_TEXT[WORKSPACE_LOCALE],
  }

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

  return (
    <DesktopShell
      {...titleBar}
      sidebar={{
        selected: 'conversations',
        unreadLabel: unread > 0 ? String(unread) : undefined,
        avatarUrl: view.accountAvatarUrl,
        onNavigate: (tab) => tab === 'contacts' && control.onUnavailable(),
        onOpenAccounts: control.onUnavailable,
        onOpenSettings: control.openSettings,
      }}
      conversationLabel={text(WORKSPACE_LOCALE, '会话')}
      conversations={<ConversationColumn control={control} view={view} />}
      toast={toast && <Toast request={toast} onDismiss={control.dismissToast} />}
      overlays={
        view.settingsOpen && (
          <WorkspaceSettings
            api={bridge.desktopProfiles}
            session={session}
            locale={locale}
            fallbackAvatar={view.accountAvatarUrl}
            onClose={control.closeSettings}
          />
        )
      }
    >
      <ConversationPlace control={control} view={view} bridge={bridge} />
    </DesktopShell>
  )
}
