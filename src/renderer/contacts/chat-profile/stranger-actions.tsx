/*
 * Renders the buttons for somebody who is no contact, as far as their entries are not hidden. A
 * click becomes a command for the caller when the entry is available, and otherwise a call to
 * `onUnavailable`; nothing is carried out here.
 */
import type { ContactProfileCommand, ProfileEntries } from '../../../bridge/contacts/index.ts'
import { contactLabels } from '../contacts-text.ts'
import './stranger-actions.css'

interface StrangerActionsProps {
  entries: ProfileEntries
  /** Whether there may be no chat with them yet. */
  hasMessage?: boolean
  onCommand: (command: ContactProfileCommand) => void
  onUnavailable: () => void
}

/** What one does with somebody who is no contact. */
export function StrangerActions({
  entries,
  hasMessage = false,
  onCommand,
  onUnavailable,
}: StrangerActionsProps) {
  // A hidden entry gives `false`, which React leaves out. An unavailable one stays clickable, so
  // that the click can be answered.
  const button = (entry: 'message' | 'add', label: string, action: 'open-chat' | 'begin-add') =>
    entries[entry].state !== 'hidden' && (
      <button
        type="button"
        onClick={() =>
          entries[entry].state === 'available' ? onCommand({ action }) : onUnavailable()
        }
      >
        {label}
      </button>
    )

  return (
    <div className="stranger-actions">
      {hasMessage && button('message', contactLabels.message, 'open-chat')}
      {button('add', contactLabels.addToContacts, 'begin-add')}
      {entries.block.state !== 'hidden' && (
        <button type="button" data-danger onClick={onUnavailable}>
          {contactLabels.block}
        </button>
      )}
    </div>
  )
}
