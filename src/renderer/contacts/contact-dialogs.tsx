/*
 * Holds the two dialogs in which a remark is typed: one adds a contact, the other changes the
 * remark of an existing one. Both give their props to `useRemarkForm` and wire what it returns
 * into the dialog: `input` goes to the text field, `submit` to the main button, and `cancel` to
 * closing. Neither saves anything itself; the outcome comes back from the caller through `busy`
 * and `toast`.
 */
import { AppText, AppTextInput, PrimaryButton } from '@quorl/ui-shared/components'
import { R } from '@quorl/ui-shared/theme'
import { type ReactNode, useId } from 'react'
import type { ContactProfile } from '../../bridge/contacts/index.ts'
import { DesktopDialog, ProfileAvatar, WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { ADD_BUTTON } from './contact-profile-card.tsx'
import { contactLabels } from './contacts-text.ts'
import { MORE_BUTTON } from './profile-actions.tsx'
import { type RemarkFormProps, useRemarkForm } from './use-remark-form.ts'
import './contact-dialogs.css'

interface ContactAddDialogProps extends RemarkFormProps {
  profile: Pick<ContactProfile, 'avatarUrl' | 'username' | 'title' | 'did'>
  toast?: ReactNode
}

/** Makes somebody a contact, with a remark or without. */
export function ContactAddDialog({ profile, busy, toast, ...rest }: ContactAddDialogProps) {
  // `busy` is taken out of the props because the dialog and its button need it too, so it has to
  // be put back for the form. `profile` and `toast` stay out of the form.
  const form = useRemarkForm({ busy, ...rest })
  // Ties the note on privacy to the dialog as its description, for screen readers.
  const noteId = useId()
  // A username of blanks becomes an empty string, which counts as none below, so the title is
  // shown instead of a lone @.
  const username = profile.username?.trim()

  return (
    <DesktopDialog
      title={contactLabels.addContact}
      closeLabel={contactLabels.close}
      locale={WORKSPACE_LOCALE}
      className="contact-dialog"
      initialFocus="input"
      returnFocus={ADD_BUTTON}
      describedBy={noteId}
      busy={busy}
      onClose={form.cancel}
    >
      <div className="contact-dialog-body">
        <div className="contact-dialog-identity">
          <ProfileAvatar url={profile.avatarUrl} size={44} />
          <bdi>{username ? `@${username}` : profile.title}</bdi>
        </div>
        <AppText as="p">DID</AppText>
        <bdo dir="ltr">{profile.did}</bdo>
        <AppText as="p">{contactLabels.optionalRemark}</AppText>
        <AppTextInput {...form.input} aria-label={contactLabels.optionalRemark} />
        <AppText as="p" id={noteId}>
          {contactLabels.remarkPrivacy}
        </AppText>
        <PrimaryButton
          label={contactLabels.add}
          height={44}
          radius={R.md}
          fontSize={15}
          disabled={busy}
          onPress={form.submit}
        />
      </div>
      {toast}
    </DesktopDialog>
  )
}

/**
 * `contactManagement` without `onRemove` still changes the title but shows no button for the
 * removal.
 */
interface ContactRemarkDialogProps extends RemarkFormProps {
  /** Where more than the remark can be changed. */
  contactManagement?: { title: string; removeLabel: string; onRemove?: () => void }
  /** Beside a chat, its field has another look. */
  variant?: 'chat-info'
  toast?: ReactNode
}

/** Changes a contact's remark. Another contact is another dialog: give it a key. */
export function ContactRemarkDialog({
  contactManagement,
  variant,
  busy,
  toast,
  ...rest
}: ContactRemarkDialogProps) {
  const form = useRemarkForm({ busy, ...rest })
  const noteId = useId()

  // Unlike the dialog for adding, this one can also be cancelled by a press on the backdrop. That,
  // the cancel button and closing are all meant to end in `form.cancel`, so the caller hears of
  // each in the same way.
  return (
    <DesktopDialog
      title={contactManagement?.title ?? contactLabels.editRemark}
      closeLabel={contactLabels.close}
      locale={WORKSPACE_LOCALE}
      className="contact-dialog"
      initialFocus="input"
      returnFocus={MORE_BUTTON}
      describedBy={noteId}
      busy={busy}
      cancelOnBackdrop
      secondary={{ label: contactLabels.cancel, disabled: busy, onPress: form.cancel }}
      primary={{ label: contactLabels.save, disabled: busy, onPress: form.submit }}
      onClose={form.cancel}
    >
      <div className="contact-dialog-body" data-variant={variant}>
        <AppTextInput
          {...form.input}
          aria-label={contactLabels.editRemark}
          placeholder={contactLabels.remarkPlaceholder}
        />
        <AppText as="p" id={noteId}>
          {contactLabels.remarkPrivacy}
        </AppText>
        {contactManagement?.onRemove && (
          <button
            type="button"
            className="contact-dialog-remove"
            disabled={busy}
            onClick={contactManagement.onRemove}
          >
            {contactManagement.removeLabel}
          </button>
        )}
      </div>
      {toast}
    </DesktopDialog>
  )
}
