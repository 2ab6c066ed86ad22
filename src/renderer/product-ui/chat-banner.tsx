/*
 * Draws a bar with two buttons next to each other: one holds the optional icon and the text and
 * opens, the other closes. As neither contains the other, a click on closing doesn't open as well.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { languageOf, type UiLocale } from '@quorl/ui-shared/i18n'
import { IconButton } from './icon-button.tsx'
import { Picture, type PictureProps } from './picture.tsx'
import { WORKSPACE_LOCALE } from './workspace-locale.ts'
import './chat-banner.css'

interface ChatBannerProps {
  text: string
  icon?: PictureProps
  closeLabel: string
  /** Of its texts. It decides the direction, too. */
  locale?: UiLocale
  /**
   * Gets the whole button, even if the click landed on the icon or the text in it.
   */
  onOpen: (trigger: Element) => void
  onClose: () => void
}

/** Tells something below the header of a chat, and leads there. */
export const ChatBanner = ({
  text,
  icon,
  closeLabel,
  locale = WORKSPACE_LOCALE,
  onOpen,
  onClose,
}: ChatBannerProps) => (
  <div className="chat-banner" {...languageOf(locale)}>
    <button type="button" onClick={({ currentTarget }) => onOpen(currentTarget)}>
      {icon && <Picture {...icon} />}
      <span data-lines="one">{text}</span>
    </button>
    <IconButton label={closeLabel} icon={shellAsset('panelClose')} onClick={onClose} />
  </div>
)
