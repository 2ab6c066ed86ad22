/*
 * Shows the offer to add a chat's peer while the given state says it is visible, and passes
 * opening and dismissal on to the caller without keeping any state itself.
 */
import type { StrangerBannerState } from '../../../bridge/contacts/index.ts'
import { ChatBanner } from '../../product-ui/index.ts'
import { contactLabels } from '../contacts-text.ts'

interface StrangerBannerProps {
  banner: StrangerBannerState
  onOpen: (trigger: Element) => void
  onDismiss: () => void
}

/** Offers the peer of a chat as a contact. */
export const StrangerBanner = ({ banner, onOpen, onDismiss }: StrangerBannerProps) =>
  banner.visible && (
    <ChatBanner
      text={contactLabels.bannerText(banner.name)}
      closeLabel={contactLabels.close}
      onOpen={onOpen}
      onClose={onDismiss}
    />
  )
