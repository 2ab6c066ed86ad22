/*
 * Joins the settings and the accounts to a workspace as a set of overlays. openPart makes the
 * state of one workspace: the place, the toasts and the accounts, which outlive the dialog because
 * they are made outside it. The overlays read that state, and useIsOpen decides between the two
 * that show toasts, so the settings dialog and the toast outside it are not drawn together.
 */
import {
  AccountSwitchOverlay,
  accountsText,
  createAccounts,
  type LastAccountRequest,
  QuickAccountsMenu,
} from '../accounts/index.ts'
import { createToasts, DialogToast } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import type { CreateWorkspacePart, OpenWorkspace } from '../workspace/index.ts'
import { createSettingsPlace, type SettingsSection } from './settings.ts'
import { WorkspaceSettings } from './workspace-settings.tsx'

type Part = ReturnType<typeof openPart>

/** The accounts go on when the settings are closed, and may bring them back. */
function openPart(workspace: OpenWorkspace, lastRequest: LastAccountRequest) {
  const { bridge, session, locale } = workspace
  const place = createSettingsPlace()
  const toasts = createToasts()
  const labels = accountsText(locale)

  // The section is set before the settings open, so that they do not appear with the previous one
  // first.
  function show(section: SettingsSection): void {
    place.update({ section })
    workspace.openSettings()
  }

  // The login has to be closed as well, since an open one is enough to keep the settings on
  // screen. The place goes back to 'profile', where the next opening begins.
  function close(): void {
    accounts.closeLogin()
    workspace.closeSettings()
    place.update({ section: 'profile' })
  }

  // close above refers to this constant, which works because it runs only after openPart has got
  // this far.
  const accounts = createAccounts({
    open: bridge.desktopAccounts,
    session,
    labels,
    toasts,
    lastRequest,
    onUnavailable: workspace.onUnavailable,
    showList: () => show('accounts'),
    closeSettings: close,
  })
  return { workspace, place, toasts, accounts, labels, locale, close }
}

function useIsOpen({ workspace, accounts }: Part): boolean {
  const { settingsOpen } = useStore(workspace.view)
  const { login } = useStore(accounts.view)
  // A login shows the settings even if the workspace has them closed, as when it was begun from
  // the accounts menu.
  return settingsOpen || login !== undefined
}

function SettingsPlace({ part }: { part: Part }) {
  const { accountAvatarUrl } = useStore(part.workspace.view)
  const isOpen = useIsOpen(part)
  return (
    isOpen && (
      <WorkspaceSettings
        workspace={part.workspace}
        place={part.place}
        accounts={part.accounts}
        accountsLabels={part.labels}
        toasts={part.toasts}
        fallbackAvatar={accountAvatarUrl}
        onClose={part.close}
      />
    )
  )
}

/** What became of the accounts, where no dialog is open that says so. */
function AccountToast({ part }: { part: Part }) {
  const { dialog } = useStore(part.accounts.view)
  const isOpen = useIsOpen(part)
  return (
    !isOpen && dialog.kind === 'none' && <DialogToast toasts={part.toasts} locale={part.locale} />
  )
}

/** The settings, with the accounts that are saved here. One part serves all workspaces of a page. */
export function createSettingsPart(): CreateWorkspacePart {
  // Made once per part and handed to the accounts of each workspace, so what is noted in it
  // carries over from one workspace to the next.
  const lastRequest: LastAccountRequest = {}
  return (workspace) => {
    const part = openPart(workspace, lastRequest)
    const { accounts, toasts, labels, locale } = part
    const drawn = { control: accounts, labels, locale }
    return {
      openAccounts: accounts.toggleMenu,
      overlays: {
        'accounts-menu': () => <QuickAccountsMenu {...drawn} />,
        settings: () => <SettingsPlace part={part} />,
        'account-switch': () => <AccountSwitchOverlay {...drawn} toasts={toasts} />,
        'account-toast': () => <AccountToast part={part} />,
      },
      close: accounts.close,
    }
  }
}
