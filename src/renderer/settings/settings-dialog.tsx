/*
 * Draws the settings as a modal dialog: categories at the side, and a header over the pane that
 * belongs to the current state. What is shown follows from three stores, those of the place, the
 * accounts and the own profile, and an open login goes before the chosen section. Category buttons
 * go through choose, which can be held back by an open editor. Escape and the back button go
 * through leave, one step at a time, while the close button and a click on the backdrop call
 * onClose at once. While the card is busy, the buttons drawn here are disabled and the backdrop
 * does nothing.
 */
import { loginAsset, shellAsset } from '@quorl/ui-shared/assets'
import { AppText, PrimaryButton } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { R } from '@quorl/ui-shared/theme'
import { useLayoutEffect, useRef } from 'react'
import {
  AccountLoginPane,
  AccountLoginTitle,
  AccountsPane,
  type AccountsText,
} from '../accounts/index.ts'
import {
  DesktopModal,
  DialogToast,
  focusIfLost,
  IconButton,
  ProfileAvatar,
  stepByArrows,
  useScrollIndicators,
  waitingText,
} from '../product-ui/index.ts'
import { editorTitle, type OwnProfile, OwnProfilePane, type ProfileText } from '../profile/index.ts'
import { latest, useStore } from '../state/index.ts'
import type { Settings, SettingsSection } from './settings.ts'
import type { SettingsText } from './settings-text.ts'
import './settings-dialog.css'

export interface SettingsLabels {
  readonly settings: SettingsText
  readonly profile: ProfileText
  readonly accounts: AccountsText
}

interface SettingsDialogProps {
  control: Settings
  labels: SettingsLabels
  locale: UiLocale
  /** The account's picture, until the profile brings its own. */
  fallbackAvatar?: string
  /**
   * Closes the settings outright, without the steps that leave takes.
   */
  onClose: () => void
}

/**
 * The check makes sure that each entry is a section, but not that each section is listed. A new
 * one must be added here too, or its button only shows the toast for what is unavailable. The
 * wider string type lets includes take any category.
 */
const SECTIONS: readonly string[] = ['profile', 'card', 'accounts'] satisfies SettingsSection[]
const isSection = (category: string): category is SettingsSection => SECTIONS.includes(category)

/** An editor leads back to the button that has opened it. */
function useEditorFocus(field: ReturnType<OwnProfile['view']['get']>['editor']['status']): void {
  // Starts as the current field, so the first run sees no change and goes on to the title.
  const last = useRef(field)
  // There is no dependency list, so this runs after every render of the dialog, also when the
  // focused element went away for a reason other than the editor.
  useLayoutEffect(() => {
    const before = last.current
    // Must come after the line above, or before and field would always be equal.
    last.current = field
    if (field === 'avatar') focusIfLost('.avatar-catalog')
    else if (before !== field) focusIfLost(`[data-testid=settings-edit-${before}]`)
    // The title comes last, as the place to go when neither target above has taken the focus.
    // Going from 'username' to 'closed' tries the button settings-edit-username first.
    focusIfLost('#settings-title')
  })
}

export function SettingsDialog({
  control,
  labels,
  locale,
  fallbackAvatar,
  onClose,
}: SettingsDialogProps) {
  const { accounts, profile: own, toasts, choose, leave } = control
  const { settings: texts } = labels
  const place = useStore(control.place)
  const { login, dialog } = useStore(accounts.view)
  const view = useStore(own.view)
  const { profile, editor, cardBusy: isBusy } = view
  const known = latest(profile)
  // A login can be open while the place still names another section. It belongs to the accounts,
  // so that category is marked as the current one.
  const section = login ? 'accounts' : place.section
  const isEditing = editor.status !== 'closed'
  useEditorFocus(editor.status)

  return (
    <DesktopModal
      className="settings-dialog"
      initialFocus="[data-settings-close]"
      fallbackFocus="[data-testid=nav-settings]"
      insetBackdrop
      aria-labelledby="settings-title"
      aria-busy={isBusy}
      data-undimmed={dialog.kind === 'working' && dialog.action !== 'remove'}
      {...languageOf(locale)}
      onCancel={() => void leave()}
      onBackdrop={isBusy ? undefined : onClose}
      onScrollCapture={useScrollIndicators()}
    >
      <nav aria-label={texts.settings} onKeyDown={(event) => stepByArrows(event)}>
        <div className="settings-owner">
          <ProfileAvatar url={known?.avatarUrl ?? fallbackAvatar} size={40} />
          {known && (
            <div>
              <AppText numberOfLines={1} dir="auto" title={known.title}>
                {known.title}
              </AppText>
              <bdo dir="ltr">{known.shortDid}</bdo>
            </div>
          )}
        </div>
        {Object.entries(texts.categories).map(([category, label]) => (
          <button
            key={category}
            type="button"
            className="settings-category"
            aria-current={category === section}
            disabled={isBusy}
            onClick={() => {
              // The texts name eight categories, of which three are sections. 'card' is chosen,
              // while 'language' leaves the section as it is and only shows a toast.
              if (isSection(category)) void choose(category)
              else toasts.show(texts.unavailable)
            }}
          >
            {label}
          </button>
        ))}
      </nav>
      <section>
        <header className="settings-header">
          {(isEditing || login) && (
            <IconButton
              className="settings-back"
              label={texts.back}
              icon={loginAsset('loginBack')}
              size={28}
              disabled={isBusy}
              onClick={() => void leave()}
            />
          )}
          <h2 id="settings-title" tabIndex={-1}>
            {login ? (
              <AccountLoginTitle
                login={login}
                labels={labels.accounts}
                onShown={() => focusIfLost('#settings-title')}
              />
            ) : (
              (editorTitle(editor, labels.profile) ?? texts.categories[section])
            )}
          </h2>
          <IconButton
            label={texts.close}
            icon={shellAsset('panelClose')}
            data-settings-close
            disabled={isBusy}
            onClick={onClose}
          />
        </header>
        {login ? (
          <AccountLoginPane login={login} locale={locale} />
        ) : section === 'accounts' ? (
          <AccountsPane control={accounts} labels={labels.accounts} locale={locale} />
        ) : (
          <>
            {!isEditing && <ProfileStatus profile={profile} labels={texts} onRetry={own.retry} />}
            <OwnProfilePane
              control={own}
              section={section}
              labels={labels.profile}
              fallbackAvatar={fallbackAvatar}
            />
          </>
        )}
      </section>
      {dialog.kind === 'none' && <DialogToast toasts={toasts} locale={locale} />}
    </DesktopModal>
  )
}

interface ProfileStatusProps {
  profile: ReturnType<OwnProfile['view']['get']>['profile']
  labels: SettingsText
  onRetry: () => Promise<void>
}

/**
 * Stands above the profile pane until the profile is ready: a waiting text at first, or the reason
 * why there is nothing to show.
 */
function ProfileStatus({ profile, labels, onRetry }: ProfileStatusProps) {
  if (profile.status === 'ready') return null
  const isFailed = profile.status === 'failed'
  // A missing capability counts as unavailable rather than failed, and gets no retry button.
  const isMissing = isFailed && profile.error.code === 'ERR_CAPABILITY_UNAVAILABLE'
  return (
    <div className="settings-status">
      <p role="status">
        {isMissing ? labels.unavailable : isFailed ? labels.failed : waitingText(labels.loading)}
      </p>
      {isFailed && !isMissing && (
        <PrimaryButton
          label={labels.retry}
          height={36}
          radius={R.sm}
          fontSize={14}
          onPress={() => void onRetry()}
        />
      )}
    </div>
  )
}
