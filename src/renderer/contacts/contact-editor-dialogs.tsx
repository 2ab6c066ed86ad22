/*
 * Chooses the dialog that fits the editor's status in the profile's snapshot, or none when it is
 * closed. Nothing is decided here: each button sends a command through `onCommand`, and the next
 * snapshot brings the next dialog. The text being typed also lives outside, as `draft`.
 */
import type { ContactProfileCommand } from '../../bridge/contacts/index.ts'
import {
  DesktopDeleteDialog,
  DialogToast,
  type Toasts,
  WORKSPACE_LOCALE,
} from '../product-ui/index.ts'
import { latest } from '../state/index.ts'
import { ContactAddDialog, ContactRemarkDialog } from './contact-dialogs.tsx'
import type { ContactProfileView } from './contact-profile.ts'
import { contactLabels } from './contacts-text.ts'
import { MORE_BUTTON } from './profile-actions.tsx'

interface ContactEditorDialogsProps {
  view: ContactProfileView
  /** Whom the question before a removal names. */
  title?: string
  /** Whether the dialog for the remark leads on to the removal. */
  manageContact?: boolean
  variant?: 'chat-info'
  toasts: Toasts
  onCommand: (command: ContactProfileCommand) => void
}

/** The dialog in which somebody is added, named or removed just now, if there is one. */
export function ContactEditorDialogs({
  view: { snapshot, draft, retryKey },
  title,
  manageContact = false,
  variant,
  toasts,
  onCommand,
}: ContactEditorDialogsProps) {
  const { editor } = snapshot
  const profile = latest(snapshot.profile)
  if (editor.status === 'closed') return null
  const busy = editor.phase === 'saving'
  const toast = <DialogToast toasts={toasts} locale={WORKSPACE_LOCALE} />

  /** A new step makes what was said about the last one old. */
  const step =
    (action: 'submit-editor' | 'cancel-editor' | 'request-remove' | 'confirm-remove') => () => {
      // Cleared before the command is sent, so that a message the command itself causes is not
      // wiped away.
      toasts.clear()
      onCommand({ action })
    }

  if (editor.status === 'confirming-remove') {
    return (
      <DesktopDeleteDialog
        targetKey={profile?.did}
        title={contactLabels.remove}
        description={contactLabels.removeQuestion(title ?? profile?.title ?? '')}
        cancelLabel={contactLabels.cancel}
        deleteLabel={contactLabels.deleteLabel}
        canDelete={!busy}
        fallbackFocus={MORE_BUTTON}
        contact={{ closeLabel: contactLabels.close, busy, retryKey, toast }}
        onConfirm={step('confirm-remove')}
        onCancel={step('cancel-editor')}
      />
    )
  }

  // An emptied field stays empty: with the remark `阿梅` and the draft `''`, the value is `''`. Only
  // a missing draft falls back to the saved remark.
  const form = {
    value: draft ?? editor.remark,
    busy,
    retryKey,
    toast,
    // Does not go through `step`, so typing leaves the last message standing.
    onDraftChange: (remark: string) => onCommand({ action: 'set-remark', remark }),
    onSubmit: step('submit-editor'),
    onCancel: step('cancel-editor'),
  }
  // Without a profile there is nobody to show, so nothing is rendered although the editor is open.
  if (editor.status === 'adding') {
    return profile && <ContactAddDialog {...form} profile={profile} />
  }
  // Also false while no profile is known; the dialog then keeps its title for managing but offers
  // no removal.
  const canRemove = profile?.entries.remove.state === 'available'
  return (
    <ContactRemarkDialog
      {...form}
      key={profile?.did}
      variant={variant}
      contactManagement={
        manageContact
          ? {
              title: contactLabels.editContact,
              removeLabel: contactLabels.removeFromContacts,
              onRemove: canRemove ? step('request-remove') : undefined,
            }
          : undefined
      }
    />
  )
}
