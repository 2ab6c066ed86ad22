import { shellAsset } from '@quorl/ui-shared/assets'
import { AppText } from '@quorl/ui-shared/components'
import type { Direction } from '@quorl/ui-shared/i18n'
import type { ReactNode } from 'react'
import { IconButton } from '../product-ui/index.ts'
import './details-panel.css'

interface DetailsPanelHeaderProps {
  title: string
  closeLabel: string
  headerAction?: { label: string; onPress: () => void }
  direction?: Direction
  onClose: () => void
}

interface DetailsPanelProps extends DetailsPanelHeaderProps {
  open: boolean
  /** What the stylesheets know it by. */
  variant: 'group-info' | 'chat-info'
  children?: ReactNode
}

/** Stays mounted while it is closed, and so comes back where the user left it. */
export const DetailsPanel = ({ open, variant, children, ...header }: DetailsPanelProps) => (
  <aside
    className="details-panel"
    aria-label={header.title}
    dir={header.direction}
    data-variant={variant}
    hidden={!open}
  >
    <DetailsPanelHeader {...header} />
    <div className="details-panel-content">{children}</div>
  </aside>
)

export const DetailsPanelHeader = ({
  title,
  closeLabel,
  headerAction,
  direction,
  onClose,
}: DetailsPanelHeaderProps) => (
  <header dir="ltr">
    <AppText as="h2" numberOfLines={1} dir={direction}>
      {title}
    </AppText>
    {headerAction && (
      <button type="button" className="details-panel-action" onClick={headerAction.onPress}>
        {headerAction.label}
      </button>
    )}
    <IconButton label={closeLabel} icon={shellAsset('panelClose')} onClick={onClose} />
  </header>
)
