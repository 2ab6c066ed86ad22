import type {
  ContactProfile,
  ContactProfileCommand,
  ContactProfileTarget,
  ContactsClients,
} from '../../bridge/contacts/index.ts'
import type { DesktopSession } from '../../bridge/index.ts'
import {
  DesktopDeleteDialog,
  DialogToast,
  type Toasts,
  WORKSPACE_LOCALE,
} from '../product-ui/index.ts'
import { latest, useController, useStore } from '../state/index.ts'
import { ContactAddDialog, ContactRemarkDialog } from './contact-dialogs.tsx'
import {
  type ContactProfileControl,
  type ContactProfileEvents,
  createContactProfile,
} from './contact-profile.ts'
import { ContactProfileCard, MORE_BUTTON } from './contact-profile-card.tsx'
import { contactLabels } from './contacts-text.ts'

interface WorkspaceContactProfileProps {
  api: ContactsClients['profile']
  session: DesktopSession
  /** Another one is another profile: give it a key. */
  target: Extract<ContactProfileTarget, { kind: 'contact' | 'lookup-result' }>
  /** As the list of contacts has it. */
  title?: string
  toasts: Toasts
  onEditorChange: (contactId: string, isEditing: boolean) => void
  onAdded: (contactId: string) => void
  onRemoved: () => void
  onOpened: (conversationId: string, profile?: ContactProfile) => void
  onInvalidated: () => void
}

const NOTICES = {
  'did-copied': contactLabels.didCopied,
  'username-copied': contactLabels.usernameCopied,
  'remark-saved': contactLabels.remarkSaved,
  removed: contactLabels.removed,
  added: contactLabels.added,
}

/** The profile beside the contacts: a contact's, or that of somebody who was looked up. */
export function WorkspaceContactProfile({
  api,
  session,
  target,
  title,
  ...host
}: WorkspaceContactProfileProps) {
  const control = useController(() => openProfile({ api, session, target, ...host }))
  return control && <ProfileScreen control={control} title={title} toasts={host.toasts} />
}

function openProfile({
  api,
  session,
  target,
  toasts,
  ...host
}: Omit<WorkspaceContactProfileProps, 'title'>): ContactProfileControl {
  const snapshot = () => control.view.get().snapshot

  function failureText(action: ContactProfileCommand['action']): string {
    if (action === 'confirm-remove') return contactLabels.removeFailed
    if (action !== 'submit-editor' && action !== 'set-remark') return contactLabels.commandFailed
    const isAdding = snapshot().editor.status === 'adding'
    return isAdding ? contactLabels.addFailed : contactLabels.saveFailed
  }

  const events: ContactProfileEvents = {
    onEditorChange(isEditing) {
      if (target.kind === 'contact') host.onEditorChange(target.contactId, isEditing)
    },
    onNotice(kind, requestId) {
      toasts.show(NOTICES[kind], requestId)
      if (kind === 'removed') host.onRemoved()
    },
    onError(code, action) {
      console.warn('[workspace-contact-profile] command_failed', { code, action })
      toasts.show(failureText(action))
    },
    onAdded: host.onAdded,
    onOpened: (conversationId) => host.onOpened(conversationId, latest(snapshot().profile)),
    onInvalidated: host.onInvalidated,
  }
  const control = createContactProfile({ api, session, target, events })
  return control
}

interface ProfileScreenProps {
  control: ContactProfileControl
  title?: string
  toasts: Toasts
}

function ProfileScreen({ control, title, toasts }: ProfileScreenProps) {
  const { snapshot, draft, retryKey } = useStore(control.view)
  const { editor } = snapshot
  const profile = latest(snapshot.profile)
  const busy = editor.status !== 'closed' && editor.phase === 'saving'
  const toast = <DialogToast toasts={toasts} locale={WORKSPACE_LOCALE} />

  /** A new step makes what was said about the last one old. */
  const step = (action: 'submit-editor' | 'cancel-editor' | 'confirm-remove') => () => {
    toasts.clear()
    void control.execute({ action })
  }
  const form = {
    busy,
    retryKey,
    toast,
    onDraftChange: (remark: string) => void control.execute({ action: 'set-remark', remark }),
    onSubmit: step('submit-editor'),
    onCancel: step('cancel-editor'),
  }

  return (
    <>
      <ContactProfileCard
        load={snapshot.profile}
        onCommand={(command) => void control.execute(command)}
        onUnavailable={() => toasts.show(contactLabels.unavailable)}
        onAction={(action) => {
          if (action !== 'edit-remark' && action !== 'remove') return
          toasts.clear()
          void control.execute({
            action: action === 'remove' ? 'request-remove' : 'begin-edit-remark',
          })
        }}
      />
      {editor.status === 'closed' && toast}
      {editor.status === 'adding' && profile && (
        <ContactAddDialog {...form} profile={profile} value={draft ?? editor.remark} />
      )}
      {editor.status === 'editing-remark' && (
        <ContactRemarkDialog {...form} value={draft ?? editor.remark} />
      )}
      {editor.status === 'confirming-remove' && (
        <DesktopDeleteDialog
          targetKey="remove"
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
      )}
    </>
  )
}
