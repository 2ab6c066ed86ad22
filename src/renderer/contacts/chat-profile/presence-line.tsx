import type { ContactProfile } from '../../../bridge/contacts/index.ts'
import { contactLabels } from '../contacts-text.ts'
import './presence-line.css'

export const isOnline = ({ presence }: Pick<ContactProfile, 'presence'>): boolean =>
  presence.kind === 'seen' && presence.bucket === 'online'

/** When somebody was last there, if that is known. */
export function PresenceLine({ of }: { of: Pick<ContactProfile, 'presence'> }) {
  const text = contactLabels.presence(of.presence)
  return (
    text && (
      <p className="presence-line" data-online={isOnline(of)}>
        {text}
      </p>
    )
  )
}
