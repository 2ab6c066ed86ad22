import { loginAsset, shellAsset } from '@quorl/ui-shared/assets'
import { AppText, PrimaryButton } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import {
  Avatar,
  DesktopModal,
  DialogToast,
  IconButton,
  stepByArrows,
  useScrollIndicators,
  waitingText,
} from '../product-ui/index.ts'
import { latest, useStore } from '../state/index.ts'
import type { Settings, SettingsSection, SettingsView } from './settings.ts'
import type { SettingsText } from './settings-text.ts'
import './settings-dialog.css'

interface SettingsDialogProps {
  control: Settings
  labels: SettingsText
  locale: UiLocale
  fallbackAvatar?: string
  onClose: () => void
}

const SECTIONS: readonly string[] = ['profile', 'card', 'accounts'] satisfies SettingsSection[]
const isSection = (category: string): category is SettingsSection => SECTIONS.includes(category)

function titleOf({ editor, section }: SettingsView, labels: SettingsText): string {
  if (editor.status === 'avatar') return labels.changeAvatar
  if (editor.status !== 'closed') return labels.editTitle[editor.status]
  return section === 'profile' ? labels.title : labels[section]
}

export function SettingsDialog({
  control,
  labels,
  locale,
  fallbackAvatar,
  onClose,
}: SettingsDialogProps) {
  const view = useStore(control.view)
  const { profile, editor, section } = view
  const known = latest(profile)
  const isEditing = editor.status !== 'closed'
  const isBusy = view.cardBusy || (isEditing && editor.phase === 'saving')

  function leave(): void {
    if (isBusy) return
    if (isEditing) void control.cancelEdit()
    else onClose()
  }

  return (
    <DesktopModal
      className="settings-dialog"
      initialFocus="[data-settings-close]"
      fallbackFocus="[data-testid=nav-settings]"
      insetBackdrop
      aria-labelledby="settings-title"
      aria-busy={isBusy}
      {...languageOf(locale)}
      onCancel={leave}
      onBackdrop={isBusy ? undefined : onClose}
      onScrollCapture={useScrollIndicators()}
    >
      <nav aria-label={labels.settings} onKeyDown={(event) => stepByArrows(event)}>
        <div className="settings-owner">
          <Avatar url={known?.avatarUrl ?? fallbackAvatar} size={40} />
          {known && (
            <div>
              <AppText numberOfLines={1} dir="auto">
                {known.title}
              </AppText>
              <bdo dir="ltr">{known.shortDid}</bdo>
            </div>
          )}
        </div>
        {Object.entries(labels.categories).map(([category, label]) => (
          <button
            key={category}
            type="button"
            className="settings-category"
            aria-current={category === section}
            disabled={isBusy}
            onClick={() => {
              if (isSection(category)) void control.choose(category)
              else control.onUnavailable()
            }}
          >
            {label}
          </button>
        ))}
      </nav>
      <section>
        <header className="settings-header">
          {isEditing && (
            <IconButton
              className="settings-back"
              label={labels.back}
              icon={loginAsset('loginBack')}
              size={28}
              disabled={isBusy}
              onClick={() => void control.cancelEdit()}
            />
          )}
          <h2 id="settings-title">{titleOf(view, labels)}</h2>
          <IconButton
            label={labels.close}
            icon={shellAsset('panelClose')}
            data-settings-close
            disabled={isBusy}
            onClick={onClose}
          />
        </header>
        <div className="settings-body">
          {section === 'accounts' ? (
            <AppText as="p">{labels.unavailable}</AppText>
          ) : (
            <ProfileStatus profile={profile} labels={labels} onRetry={control.retry} />
          )}
        </div>
      </section>
      <DialogToast toasts={control.toasts} locale={locale} />
    </DesktopModal>
  )
}

interface ProfileStatusProps {
  profile: SettingsView['profile']
  labels: SettingsText
  onRetry: () => Promise<void>
}

function ProfileStatus({ profile, labels, onRetry }: ProfileStatusProps) {
  if (profile.status === 'ready') return null
  if (profile.status === 'loading') return <p role="status">{waitingText(labels.loading)}</p>
  const isMissing = profile.error.code === 'ERR_CAPABILITY_UNAVAILABLE'
  return (
    <>
      <p role="status">{isMissing ? labels.unavailable : labels.failed}</p>
      {!isMissing && (
        <PrimaryButton
          label={labels.retry}
          height={36}
          radius={R.sm}
          fontSize={14}
          onPress={() => void onRetry()}
        />
      )}
    </>
  )
}
