import type { UiLocale } from '@quorl/ui-shared/i18n'
import type { ProfileEditorState } from '../../bridge/profile/index.ts'
import { ForwardTargetsDialog } from '../forward/index.ts'
import { latest, useStore } from '../state/index.ts'
import { MyCardPane } from './my-card-pane.tsx'
import { MyProfilePane } from './my-profile-pane.tsx'
import type { OwnProfile } from './own-profile.ts'
import { ProfileAvatarPane } from './profile-avatar-pane.tsx'
import { ProfileEditPane } from './profile-edit-pane.tsx'
import type { ProfileText } from './profile-text.ts'

interface OwnProfilePaneProps {
  control: OwnProfile
  /** What is shown while nothing is being changed. */
  section: 'profile' | 'card'
  labels: ProfileText
  /** The account's picture, until the profile brings its own. */
  fallbackAvatar?: string
}

/** What stands above an open editor. */
export function editorTitle(
  { status }: ProfileEditorState,
  { changeAvatar, editTitle }: ProfileText,
): string | undefined {
  if (status === 'closed') return undefined
  return status === 'avatar' ? changeAvatar : editTitle[status]
}

/** The own profile once it is known: the editor that is open, or else a section of it. */
export function OwnProfilePane({ control, section, labels, fallbackAvatar }: OwnProfilePaneProps) {
  const view = useStore(control.view)
  const { editor } = view
  const profile = latest(view.profile)
  const avatarUrl = profile?.avatarUrl ?? fallbackAvatar

  if (editor.status === 'avatar') {
    return (
      <ProfileAvatarPane editor={editor} currentUrl={avatarUrl} control={control} labels={labels} />
    )
  }
  if (editor.status !== 'closed') {
    return <ProfileEditPane key={editor.status} editor={editor} control={control} labels={labels} />
  }
  if (!profile) return null
  const shown = { profile, avatarUrl, labels }
  if (section === 'profile') {
    return (
      <MyProfilePane
        {...shown}
        onEdit={(field) => void control.edit(field)}
        onCopyDid={() => void control.copyDid()}
      />
    )
  }
  // Nobody should get a card that may be out of date.
  if (view.profile.status !== 'ready') return null
  return (
    <MyCardPane
      {...shown}
      busy={view.cardBusy}
      onSave={() => void control.saveCardQr()}
      onShare={() => void control.shareCard()}
    />
  )
}

interface CardShareProps {
  control: OwnProfile
  locale: UiLocale
}

/** Sends the card to other chats. */
export function CardShare({ control, locale }: CardShareProps) {
  const { share } = useStore(control.view)
  return (
    share.status !== 'closed' && (
      <ForwardTargetsDialog
        forward={share}
        thread={control}
        locale={locale}
        onSubmit={(targetIds) => void control.sendCard(targetIds)}
        onRetry={(batchId) => void control.sendCardAgain(batchId)}
        onClose={() => void control.closeShare()}
      />
    )
  )
}
