/*
 * Connects the controller of one profile to the workspace around it: its events become toasts and
 * calls to the host, and its snapshot becomes the card and the editor dialogs.
 * WorkspaceContactProfile gets the control from openProfile and gives it to ProfileScreen, which
 * reads control.view and sends commands back through control.execute. The screen drops what
 * execute returns; a failure reaches the user through the onError event.
 */
import { NotoTypography } from '@quorl/ui-shared/components'
import type {
  ContactProfile,
  ContactProfileCommand,
  ContactProfileTarget,
  ContactsClients,
} from '../../bridge/contacts/index.ts'
import type { DesktopSession } from '../../bridge/index.ts'
import { DialogToast, type Toasts, WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { latest, useController, useStore } from '../state/index.ts'
import { ContactEditorDialogs } from './contact-editor-dialogs.tsx'
import {
  type ContactProfileControl,
  type ContactProfileEvents,
  createContactProfile,
} from './contact-profile.ts'
import { ContactProfileCard } from './contact-profile-card.tsx'
import { contactLabels, PROFILE_NOTICES } from './contacts-text.ts'

interface WorkspaceContactProfileProps {
  api: ContactsClients['profile']
  session: DesktopSession
  /** Another one is another profile: give it a key. */
  target: Extract<ContactProfileTarget, { kind: 'contact' | 'lookup-result' }>
  /** As the list of contacts has it. */
  title?: string
  toasts: Toasts
  /**
   * Called only for a target of kind 'contact'.
   */
  onEditorChange: (contactId: string, isEditing: boolean) => void
  onAdded: (contactId: string) => void
  onRemoved: () => void
  onOpened: (conversationId: string, profile?: ContactProfile) => void
  onInvalidated: () => void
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
  // Nothing is drawn while there is no control.
  return control && <ProfileScreen control={control} title={title} toasts={host.toasts} />
}

function openProfile({
  api,
  session,
  target,
  toasts,
  ...host
}: Omit<WorkspaceContactProfileProps, 'title'>): ContactProfileControl {
  // A function, because control is declared only at the end: reading it right here would throw. So
  // no event that needs the snapshot may come before createContactProfile has returned, and each
  // one sees the snapshot of its own moment.
  const snapshot = () => control.view.get().snapshot

  function failureText(action: ContactProfileCommand['action']): string {
    if (action === 'confirm-remove') return contactLabels.removeFailed
    // Whatever has no text of its own ends here: a failed 'set-muted', for example, gives
    // commandFailed.
    if (action !== 'submit-editor' && action !== 'set-remark') return contactLabels.commandFailed
    // The same command submits the editor for adding and for renaming, so the status tells them
    // apart: 'adding' gives addFailed, any other saveFailed.
    const isAdding = snapshot().editor.status === 'adding'
    return isAdding ? contactLabels.addFailed : contactLabels.saveFailed
  }

  const events: ContactProfileEvents = {
    onEditorChange(isEditing) {
      // Somebody who was looked up has no contactId here to report, so the host hears nothing of
      // their editor.
      if (target.kind === 'contact') host.onEditorChange(target.contactId, isEditing)
    },
    onNotice(kind, requestId) {
      toasts.show(PROFILE_NOTICES[kind], requestId)
      // Each kind of notice gets its toast first; a removal then goes on to the host as well.
      if (kind === 'removed') host.onRemoved()
    },
    onError(code, action) {
      // The code goes to the console alone. What the user reads is chosen by the action.
      console.warn('[workspace-contact-profile] command_failed', { code, action })
      toasts.show(failureText(action))
    },
    onAdded: host.onAdded,
    // Adds the profile as it stands when the chat opens. It may be undefined, which onOpened
    // allows.
    onOpened: (conversationId) => host.onOpened(conversationId, latest(snapshot().profile)),
    onInvalidated: host.onInvalidated,
  }
  const control = createContactProfile({ api, session, target, events })
  return control
}

interface ProfileScreenProps {
  control: ContactProfileControl
  title?: string
  /**
   * Shown by the screen itself only while the editor is closed. The editor dialogs get the same
   * toasts, so one message is not left to both places.
   */
  toasts: Toasts
}

function ProfileScreen({ control, title, toasts }: ProfileScreenProps) {
  const view = useStore(control.view)
  const { profile, editor } = view.snapshot
  const execute = (command: ContactProfileCommand) => void control.execute(command)
  return (
    <NotoTypography>
      <ContactProfileCard
        load={profile}
        onCommand={execute}
        onUnavailable={() => toasts.show(contactLabels.unavailable)}
        onAction={(action) => {
          if (action === 'block') return
          // The dialogs share these toasts, so an older message is cleared before one of them is
          // asked for.
          toasts.clear()
          execute({ action: action === 'remove' ? 'request-remove' : 'begin-edit-remark' })
        }}
      />
      {editor.status === 'closed' && <DialogToast toasts={toasts} locale={WORKSPACE_LOCALE} />}
      <ContactEditorDialogs view={view} title={title} toasts={toasts} onCommand={execute} />
    </NotoTypography>
  )
}
