import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useMemo } from 'react'
import type { DesktopSession } from '../../bridge/index.ts'
import type { ProfilesClient } from '../../bridge/profile/index.ts'
import { useController } from '../state/index.ts'
import { createSettings } from './settings.ts'
import { SettingsDialog } from './settings-dialog.tsx'
import { settingsText } from './settings-text.ts'

interface WorkspaceSettingsProps {
  api: ProfilesClient
  session: DesktopSession
  locale: UiLocale
  /** Until the profile brings its own. */
  fallbackAvatar?: string
  onClose: () => void
}

/** The settings, for as long as they are open. */
export function WorkspaceSettings({ api, session, locale, ...rest }: WorkspaceSettingsProps) {
  const labels = useMemo(() => settingsText(locale), [locale])
  const control = useController(() => createSettings({ api, session, labels, ...rest }))
  return control && <SettingsDialog {...rest} control={control} labels={labels} locale={locale} />
}
