import type { ContactProfile } from '../../../bridge/contacts/index.ts'
import { contactLabels, isOnline } from '../contacts-text.ts'
import './presence-line.css'

/** When somebody was last there, if that is known. */
export function PresenceLine({ of }: { of: Pick<ContactProfile, 'presence'> }) {
  const text = contactLabels.presence(of.presence)
  return (
    text && (
      <p className="presence-line" data-online={isOnline(of.presence)}>
        {text}
      </p>
    )
  )
}
