/*
 * Draws a side panel with a header and free content beneath it. DetailsPanel keeps what it needs
 * for the frame and hands all other props to DetailsPanelHeader, which can also be used alone.
 * Closing is left to the owner: onClose reports the press, and `open` comes back as a prop.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { AppText } from '@quorl/ui-shared/components'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import type { ReactNode } from 'react'
import { IconButton, WORKSPACE_LOCALE } from '../product-ui/index.ts'
import './details-panel.css'

interface DetailsPanelHeaderProps {
  title: string
  closeLabel: string
  /**
   * Without it the header has just the title and the close button.
   */
  headerAction?: { label: string; onPress: () => void }
  /** Of its texts. It decides the direction, too. */
  locale?: UiLocale
  onClose: () => void
}

interface DetailsPanelContent extends DetailsPanelHeaderProps {
  /**
   * Sets only the `hidden` attribute; the children stay mounted.
   */
  open: boolean
  /** What the stylesheets know it by. */
  variant: 'group-info' | 'chat-info'
  children?: ReactNode
}

/** Stays mounted while it is closed, and so comes back where the user left it. */
export const DetailsPanel = ({ open, variant, children, ...header }: DetailsPanelContent) => (
  <aside
    className="details-panel"
    aria-label={header.title}
    {...languageOf(header.locale ?? WORKSPACE_LOCALE)}
    data-variant={variant}
    hidden={!open}
  >
    <DetailsPanelHeader {...header} />
    <div className="details-panel-content">{children}</div>
  </aside>
)

/**
 * The header's own direction is fixed, so a title in a right-to-left language does not swap the
 * places of title and buttons. The title gets its language and direction from languageOf.
 */
export const DetailsPanelHeader = ({
  title,
  closeLabel,
  headerAction,
  locale = WORKSPACE_LOCALE,
  onClose,
}: DetailsPanelHeaderProps) => (
  <header dir="ltr">
    <AppText as="h2" numberOfLines={1} {...languageOf(locale)}>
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
