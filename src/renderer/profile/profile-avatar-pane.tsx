/*
 * Shows the avatar editor: the catalog of built-in pictures, or a large preview once a file was
 * picked, above a footer to pick a file and to apply. The selection belongs to the editor's state,
 * which comes in as a prop, while the catalog and its busy flag come from the chooser's store. A
 * choice goes out through the control and returns as a new `editor`.
 */
import type { ProfileEditorState } from '../../bridge/profile/index.ts'
import { AvatarCatalog, ProfileAvatar } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import type { OwnProfile } from './own-profile.ts'
import type { ProfileText } from './profile-text.ts'
import { SettingsEditFooter } from './settings-edit-footer.tsx'
import './profile-avatar-pane.css'

interface ProfileAvatarPaneProps {
  editor: Extract<ProfileEditorState, { status: 'avatar' }>
  /** The account's picture as it is now. */
  currentUrl?: string
  control: OwnProfile
  labels: ProfileText
}

/** Lets a built-in picture or a file be chosen. */
export function ProfileAvatarPane({
  editor: { selection, phase },
  currentUrl,
  control,
  labels,
}: ProfileAvatarPaneProps) {
  const { avatars, applyAvatar } = control
  const { catalog, isBusy: isChoosing } = useStore(avatars.view)
  // Covers both a choice under way and a save, so neither can be started during the other.
  const isBusy = isChoosing || phase === 'saving'
  const isLocal = selection?.kind === 'local'
  const entries = catalog.status === 'ready' ? catalog.value : []
  // The profile gives just a URL, so the current picture is recognised by comparing it. A picture
  // that isn't in the catalog matches nothing.
  const current = entries.find(({ displayUrl }) => displayUrl === currentUrl)
  // A built-in selection wins over the current picture. With neither, and no file, the apply
  // button stays disabled. For a file the id may still be the current picture's, which does no
  // harm: `applyAvatar` ignores the id when the editor has a selection.
  const selectedId = selection?.kind === 'builtin' ? selection.id : current?.id

  return (
    <>
      {isLocal ? (
        <section className="profile-avatar-preview" aria-label={labels.changeAvatar}>
          <ProfileAvatar url={selection.displayUrl} size={140} />
        </section>
      ) : (
        <AvatarCatalog
          catalog={catalog}
          selectedId={selectedId}
          size={48}
          disabled={isBusy}
          labels={{
            list: labels.changeAvatar,
            loading: labels.loading,
            retry: labels.retry,
            option: labels.avatarOption,
          }}
          onSelect={(id) => void avatars.choose(id)}
          onRetry={() => void avatars.open()}
        />
      )}
      <SettingsEditFooter
        secondary={labels.avatarText[isLocal ? 'chooseAgain' : 'upload']}
        primary={labels.applyAvatar}
        disableSecondary={isBusy}
        disablePrimary={isBusy || (!selection && !selectedId)}
        onSecondary={() => void avatars.pick()}
        onPrimary={() => void applyAvatar(selectedId)}
      />
    </>
  )
}
