/*
 * Lays out the top row of a dialog, with the close button last. The title carries an id that the
 * dialog passes in, so the dialog can use it as its accessible name.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type { ReactNode } from 'react'
import { IconButton } from './icon-button.tsx'
import './desktop-dialog-heading.css'

interface DesktopDialogHeadingProps {
  /** The id by which the dialog names its title. */
  titleId: string
  title: string
  bold?: boolean
  closeLabel: string
  closeTestId?: string
  /**
   * Disables only the close button; whatever stands in `before` and `after` has to be disabled by
   * the owner.
   */
  busy?: boolean
  /** What stands on either side of the title. */
  before?: ReactNode
  after?: ReactNode
  onClose: () => void
}

export const DesktopDialogHeading = ({
  titleId,
  title,
  bold,
  closeLabel,
  closeTestId,
  busy,
  before,
  after,
  onClose,
}: DesktopDialogHeadingProps) => (
  <header className="dialog-heading">
    {before}
    <h2 id={titleId} data-bold={bold} data-lines="one">
      {title}
    </h2>
    {after}
    <IconButton
      label={closeLabel}
      icon={shellAsset('panelClose')}
      data-testid={closeTestId}
      disabled={busy}
      onClick={onClose}
    />
  </header>
)
