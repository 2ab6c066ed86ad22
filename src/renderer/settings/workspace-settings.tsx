/*
 * Connects the open settings to a workspace. It builds the labels, makes the settings control from
 * the workspace's bridge and session, and draws the dialog with the card sharing beside it. The
 * place, the accounts and the toasts come from outside, so they remain when this component goes,
 * while the profile control is made here.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useMemo } from 'react'
import type { Accounts, AccountsText } from '../accounts/index.ts'
import type { Toasts } from '../product-ui/index.ts'
import { CardShare, profileText } from '../profile/index.ts'
import { useController } from '../state/index.ts'
import type { OpenWorkspace } from '../workspace/index.ts'
import { createSettings, type SettingsPlace } from './settings.ts'
import { SettingsDialog } from './settings-dialog.tsx'
import { settingsText } from './settings-text.ts'

interface WorkspaceSettingsProps {
  workspace: OpenWorkspace
  place: SettingsPlace
  accounts: Accounts
  accountsLabels: AccountsText
  toasts: Toasts
  fallbackAvatar?: string
  onClose: () => void
}

const labelsOf = (locale: UiLocale, accounts: AccountsText) => ({
  settings: settingsText(locale),
  profile: profileText(locale),
  accounts,
})

/** The settings, for as long as they are open. */
export function WorkspaceSettings({
  workspace: { bridge, session, locale, openSettings },
  place,
  accounts,
  accountsLabels,
  toasts,
  fallbackAvatar,
  onClose,
}: WorkspaceSettingsProps) {
  // Keeps the same label objects between renders until the locale or the account labels change.
  const labels = useMemo(() => labelsOf(locale, accountsLabels), [locale, accountsLabels])
  // openSettings is passed as keepOpen: when only a login has brought the dialog up, choosing a
  // section closes that login, and the dialog would go with it otherwise.
  const control = useController(() =>
    createSettings({
      api: bridge.desktopProfiles,
      session,
      labels: labels.profile,
      toasts,
      place,
      accounts,
      keepOpen: openSettings,
      onClose,
    }),
  )
  return (
    control && (
      <>
        <SettingsDialog
          control={control}
          labels={labels}
          locale={locale}
          fallbackAvatar={fallbackAvatar}
          onClose={onClose}
        />
        <CardShare control={control.profile} locale={locale} />
      </>
    )
  )
}
