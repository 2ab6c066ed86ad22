import { text } from '@quorl/ui-shared/i18n'
import { memo } from 'react'
import type { DesktopGlobals } from '../../bridge/index.ts'
import { ChatHeader, type ChatPlace, WorkspaceMessages } from '../chat/index.ts'
import { ConversationsEmptyState } from '../conversations/index.ts'
import { WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { latest } from '../state/index.ts'
import { LABELS } from './conversation-column.tsx'
import { selectedChat, type Workspace, type WorkspaceView } from './workspace.ts'

interface ConversationPlaceProps {
  control: Workspace
  view: WorkspaceView
  bridge: DesktopGlobals
}

/** Beside the list: the selected chat, or what to do while there is none. */
export function ConversationPlace({ control, view, bridge }: ConversationPlaceProps) {
  const { conversations, session } = view
  const chat = selectedChat(view)
  if (chat && session) {
    return (
      <OpenChat
        key={`${session.account} ${session.generation} ${chat.id}`}
        id={chat.id}
        kind={chat.kind}
        name={chat.name}
        avatarUrl={chat.avatarUrl}
        groupId={chat.groupId}
        session={session}
        control={control}
        bridge={bridge}
      />
    )
  }
  const count = latest(conversations)?.length ?? 0
  const isEmpty = conversations.status === 'ready' && count === 0
  return (isEmpty || count > 0) && <ConversationsEmptyState empty={isEmpty} labels={LABELS} />
}

type OpenChatProps = ChatPlace['conversation'] &
  Pick<ChatPlace, 'session'> &
  Pick<ConversationPlaceProps, 'control' | 'bridge'>

/** Rests while the list changes around its conversation: a chat is much to draw. */
const OpenChat = memo(function OpenChat({
  session,
  control,
  bridge,
  ...conversation
}: OpenChatProps) {
  const { onError, onUnavailable } = control
  const { desktopChat, desktopMessages } = bridge

  if (conversation.kind === 'direct' && desktopChat.capability.available) {
    return (
      <WorkspaceMessages
        chat={desktopChat}
        api={desktopMessages}
        session={session}
        conversation={conversation}
        onError={onError}
        onUnavailable={onUnavailable}
      />
    )
  }
  const isPrivate = conversation.kind === 'privacy'
  return (
    <ChatHeader
      {...conversation}
      subtitle={isPrivate ? text(WORKSPACE_LOCALE, '隐私群 · 成员匿名') : undefined}
      onVoice={onUnavailable}
      onVideo={onUnavailable}
      onInfo={onUnavailable}
    />
  )
})
