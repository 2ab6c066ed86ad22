import { useStore } from '../state/index.ts'
import type { CreateWorkspacePart, OpenWorkspace } from '../workspace/index.ts'
import { WorkspaceSettings } from './workspace-settings.tsx'

function Settings({ workspace }: { workspace: OpenWorkspace }) {
  const { settingsOpen, accountAvatarUrl } = useStore(workspace.view)
  return (
    settingsOpen && (
      <WorkspaceSettings
        api={workspace.bridge.desktopProfiles}
        session={workspace.session}
        locale={workspace.locale}
        fallbackAvatar={accountAvatarUrl}
        onClose={workspace.closeSettings}
      />
    )
  )
}

export const settingsPart: CreateWorkspacePart = () => ({ overlays: { settings: Settings } })
