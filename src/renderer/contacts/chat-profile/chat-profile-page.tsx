/*
 * Shows a peer's profile as a page of its own and moves focus into it. The close button lives in
 * the header, which is left out while the latest value of the load is a blocked person. Every
 * other prop goes straight on to the card.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { type ComponentProps, useLayoutEffect, useRef } from 'react'
import { IconButton } from '../../product-ui/index.ts'
import { latest } from '../../state/index.ts'
import { ContactProfileCard } from '../contact-profile-card.tsx'
import { contactLabels } from '../contacts-text.ts'
import './chat-profile-page.css'

interface ChatProfilePageProps extends ComponentProps<typeof ContactProfileCard> {
  onClose: () => void
}

/** The peer in the chat's place. From somebody who is blocked no way leads back there. */
export function ChatProfilePage({ onClose, ...card }: ChatProfilePageProps) {
  const page = useRef<HTMLElement>(null)
  const isBlocked = latest(card.load)?.relation === 'blocked'

  useLayoutEffect(() => {
    // With the header gone, the first button found could only be one within the card, so the
    // section takes the focus itself, which its tabIndex of -1 allows.
    const target = isBlocked ? page.current : page.current?.querySelector('button')
    target?.focus({ preventScroll: true })
  }, [isBlocked])

  return (
    <section
      ref={page}
      className="chat-profile-page"
      aria-label={contactLabels.personalProfile}
      tabIndex={-1}
    >
      {!isBlocked && (
        <header>
          <h2>{contactLabels.personalProfile}</h2>
          <IconButton
            label={contactLabels.close}
            icon={shellAsset('panelClose')}
            onClick={onClose}
          />
        </header>
      )}
      <ContactProfileCard {...card} />
    </section>
  )
}
