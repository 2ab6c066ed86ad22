import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { memo } from 'react'
import type { ConversationEntry } from '../../bridge/conversations/index.ts'
import { Avatar, GroupAvatar, IconButton } from '../product-ui/index.ts'
import { chatText, t } from './chat-text.ts'
import './chat-header.css'

interface ChatHeaderProps
  extends Pick<ConversationEntry, 'kind' | 'name' | 'avatarUrl' | 'groupId'> {
  /** The second line. */
  subtitle?: string
  onVoice: () => void
  onVideo: () => void
  onInfo: () => void
}

/** Whom the chat is with, and what can be done together besides writing. */
export const ChatHeader = memo(function ChatHeader({
  kind,
  name,
  avatarUrl,
  groupId,
  subtitle,
  onVoice,
  onVideo,
  onInfo,
}: ChatHeaderProps) {
  const button = (label: string, icon: ShellAssetName, onClick: () => void) => (
    <IconButton label={label} icon={shellAsset(icon)} size={36} onClick={onClick} />
  )

  return (
    <header className="chat-header">
      {kind === 'direct' ? (
        <Avatar url={avatarUrl} size={36} />
      ) : (
        <GroupAvatar kind={kind} size={36} url={avatarUrl} groupId={groupId} />
      )}
      <div className="chat-header-lines">
        <h1 title={name}>{name}</h1>
        {subtitle && <p>{subtitle}</p>}
      </div>
      {kind === 'direct' && button(t('语音通话'), 'chatVoice', onVoice)}
      {kind === 'direct' && button(t('视频通话'), 'chatVideo', onVideo)}
      {button(kind === 'direct' ? chatText.info : chatText.groupInfo, 'chatInfo', onInfo)}
    </header>
  )
})
