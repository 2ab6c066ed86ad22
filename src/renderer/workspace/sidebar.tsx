import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { DESKTOP_SHELL_TEXT, text } from '@quorl/ui-shared/i18n'
import { Picture, ProfileAvatar, WORKSPACE_LOCALE } from '../product-ui/index.ts'
import './sidebar.css'

export type WorkspaceTab = 'conversations' | 'contacts'

export interface SidebarProps {
  selected: WorkspaceTab
  unreadLabel?: string
  avatarUrl?: string
  onNavigate: (tab: WorkspaceTab) => void
  onOpenAccounts: (button: Element) => void
  onOpenSettings: () => void
}

const { navigation, accounts } = DESKTOP_SHELL_TEXT[WORKSPACE_LOCALE]
const LABELS = {
  navigation,
  accounts,
  conversations: text(WORKSPACE_LOCALE, '对话'),
  contacts: text(WORKSPACE_LOCALE, '联系人'),
  settings: text(WORKSPACE_LOCALE, '设置'),
}

const ICONS = {
  conversations: ['conversations', 'conversationsSelected'],
  contacts: ['contacts', 'contactsSelected'],
} satisfies Record<WorkspaceTab, [ShellAssetName, ShellAssetName]>

export function Sidebar({
  selected,
  unreadLabel,
  avatarUrl,
  onNavigate,
  onOpenAccounts,
  onOpenSettings,
}: SidebarProps) {
  const tab = (name: WorkspaceTab) => (
    <button
      type="button"
      aria-label={LABELS[name]}
      title={LABELS[name]}
      aria-description={name === 'conversations' ? unreadLabel : undefined}
      aria-current={name === selected ? 'page' : undefined}
      data-testid={`nav-${name}`}
      onClick={() => onNavigate(name)}
    >
      <Picture {...shellAsset(ICONS[name][name === selected ? 1 : 0])} />
      {name === 'conversations' && unreadLabel && <span>{unreadLabel}</span>}
    </button>
  )

  return (
    <nav className="sidebar" aria-label={LABELS.navigation}>
      {tab('conversations')}
      {tab('contacts')}
      <button
        type="button"
        aria-label={LABELS.accounts}
        title={LABELS.accounts}
        aria-haspopup="menu"
        data-testid="nav-accounts"
        onClick={(event) => onOpenAccounts(event.currentTarget)}
      >
        <Picture {...shellAsset('more')} />
      </button>
      <button
        type="button"
        aria-label={LABELS.settings}
        title={LABELS.settings}
        data-testid="nav-settings"
        onClick={onOpenSettings}
      >
        <ProfileAvatar url={avatarUrl} size={36} />
      </button>
    </nav>
  )
}
