import { shellAsset } from '@quorl/ui-shared/assets'
import type { StrangerBannerState } from '../../../bridge/contacts/index.ts'
import { IconButton } from '../../product-ui/index.ts'
import { contactLabels } from '../contacts-text.ts'
import './stranger-banner.css'

interface StrangerBannerProps {
  banner: StrangerBannerState
  onOpen: (trigger: Element) => void
  onDismiss: () => void
}

/** Offers the peer of a chat as a contact. */
export const StrangerBanner = ({ banner, onOpen, onDismiss }: StrangerBannerProps) =>
  banner.visible && (
    <div className="stranger-banner">
      <button type="button" onClick={({ currentTarget }) => onOpen(currentTarget)}>
        {contactLabels.bannerText(banner.name)}
      </button>
      <IconButton label={contactLabels.close} icon={shellAsset('panelClose')} onClick={onDismiss} />
    </div>
  )
