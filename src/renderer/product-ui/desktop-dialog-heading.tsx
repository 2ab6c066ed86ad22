import { shellAsset } from '@quorl/ui-shared/assets'
import { IconButton } from './icon-button.tsx'
import './desktop-dialog-heading.css'

interface DesktopDialogHeadingProps {
  /** The id by which the dialog names its title. */
  titleId: string
  title: string
  bold?: boolean
  closeLabel: string
  busy?: boolean
  onClose: () => void
}

export const DesktopDialogHeading = ({
  titleId,
  title,
  bold,
  closeLabel,
  busy,
  onClose,
}: DesktopDialogHeadingProps) => (
  <header className="dialog-heading">
    <h2 id={titleId} data-bold={bold}>
      {title}
    </h2>
    <IconButton
      label={closeLabel}
      icon={shellAsset('panelClose')}
      disabled={busy}
      onClick={onClose}
    />
  </header>
)
