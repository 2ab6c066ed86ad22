/*
 * Draws the bar above a chat, with the picture, the name, a second line and the buttons. It keeps
 * no state: what is open and who is online come in as props, and presses go out through callbacks.
 * Being memoized, it is spared a redraw only while the parent passes the same callbacks again.
 */
import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { memo } from 'react'
import type { ConversationEntry } from '../../bridge/conversations/index.ts'
import { GroupAvatar, IconButton, ProfileAvatar } from '../product-ui/index.ts'
import { chatText, t } from './chat-text.ts'
import './chat-header.css'

interface ChatHeaderProps
  extends Pick<ConversationEntry, 'kind' | 'name' | 'avatarUrl' | 'groupId'> {
  /** The second line. */
  subtitle?: string
  /** The peer is there just now. */
  online?: boolean
  /**
   * Read for groups only, where both the picture and the info button tell it to assistive
   * technology.
   */
  groupInfoOpen?: boolean
  /**
   * Read for direct chats only, by the info button.
   */
  directInfoOpen?: boolean
  onVoice: () => void
  onVideo: () => void
  onInfo: () => void
  /** Gets what was pressed, for what opens there to hang on. */
  onOpenPeerAvatar?: (avatar: Element) => void
}

/** Whom the chat is with, and what can be done together besides writing. */
export const ChatHeader = memo(function ChatHeader({
  kind,
  name,
  avatarUrl,
  groupId,
  subtitle,
  online = false,
  groupInfoOpen = false,
  directInfoOpen = false,
  onVoice,
  onVideo,
  onInfo,
  onOpenPeerAvatar,
}: ChatHeaderProps) {
  // Every other kind is drawn as a group, without call buttons.
  const isDirect = kind === 'direct'
  const avatar = isDirect ? (
    <ProfileAvatar url={avatarUrl} size={36} />
  ) : (
    <GroupAvatar kind={kind} size={36} url={avatarUrl} groupId={groupId} />
  )
  // The call buttons pass no `expanded`, and React then leaves the attribute out. The info button
  // passes true or false, and false is written out, which marks it as something that can expand.
  const button = (label: string, icon: ShellAssetName, onClick: () => void, expanded?: boolean) => (
    <IconButton
      label={label}
      icon={shellAsset(icon)}
      size={36}
      aria-expanded={expanded}
      onClick={onClick}
    />
  )

  // Without a handler the picture stands alone, so that nothing offers itself to be pressed in
  // vain. With one, a direct chat announces a dialog, and a group says whether its info is open.
  return (
    <header className="chat-header">
      {onOpenPeerAvatar ? (
        <button
          type="button"
          className="chat-header-avatar"
          aria-label={name}
          {...(isDirect ? { 'aria-haspopup': 'dialog' } : { 'aria-expanded': groupInfoOpen })}
          onClick={({ currentTarget }) => onOpenPeerAvatar(currentTarget)}
        >
          {avatar}
        </button>
      ) : (
        avatar
      )}
      <div className="chat-header-lines">
        <h1 title={name} data-lines="one">
          {name}
        </h1>
        {subtitle && (
          <p data-lines="one" data-online={isDirect && online}>
            {subtitle}
          </p>
        )}
      </div>
      {isDirect && button(t('语音通话'), 'chatVoice', onVoice)}
      {isDirect && button(t('视频通话'), 'chatVideo', onVideo)}
      {isDirect
        ? button(chatText.info, 'chatInfo', onInfo, directInfoOpen)
        : button(chatText.groupInfo, 'chatInfo', onInfo, groupInfoOpen)}
    </header>
  )
})
