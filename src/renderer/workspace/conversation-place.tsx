/*
 * Decides what stands beside the list. A selected chat gets its messages if its kind can be
 * opened, and otherwise just a header whose buttons report that they are unavailable; without a
 * selection the empty state stands there. ConversationPlace draws again with every change of the
 * view, and the memoized chat below it only when one of its own props changes.
 */
import { text } from '@quorl/ui-shared/i18n'
import { memo, useMemo } from 'react'
import { ChatHeader, type ChatPlace, WorkspaceMessages } from '../chat/index.ts'
import { ConversationsEmptyState } from '../conversations/index.ts'
import { WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { latest, useStore } from '../state/index.ts'
import { LABELS } from './conversation-column.tsx'
import type { OpenWorkspace } from './open-workspace.ts'
import { selectedChat } from './workspace-view.ts'

interface ConversationPlaceProps {
  workspace: OpenWorkspace
  visible: boolean
}

/** Beside the list: the selected chat, or what to do while there is none. */
export function ConversationPlace({ workspace, visible }: ConversationPlaceProps) {
  const view = useStore(workspace.view)
  // Until the view holds a session, the one the workspace was opened with counts.
  const { conversations, session = workspace.session } = view
  const chat = selectedChat(view)
  if (chat) {
    // A new account, generation or conversation changes the key and mounts a fresh chat, so
    // nothing carries over from the last one. The chat's fields are passed singly, because memo
    // compares each prop and a new list may bring a new object with equal fields.
    return (
      <ChatOfWorkspace
        key={`${session.account} ${session.generation} ${chat.id}`}
        id={chat.id}
        kind={chat.kind}
        name={chat.name}
        avatarUrl={chat.avatarUrl}
        groupId={chat.groupId}
        session={session}
        workspace={workspace}
        visible={visible}
        openings={view.openings}
      />
    )
  }
  const count = latest(conversations)?.length ?? 0
  // A list without rows counts as empty only when it is ready, not while it loads or after it
  // failed.
  const isEmpty = conversations.status === 'ready' && count === 0
  return (isEmpty || count > 0) && <ConversationsEmptyState empty={isEmpty} labels={LABELS} />
}

type ChatOfWorkspaceProps = ChatPlace['conversation'] &
  Pick<ChatPlace, 'session'> &
  ConversationPlaceProps & { openings: number }

/** Rests while the list changes around its conversation: a chat is much to draw. */
const ChatOfWorkspace = memo(function ChatOfWorkspace({
  session,
  workspace,
  visible,
  openings,
  ...conversation
}: ChatOfWorkspaceProps) {
  const { onError, onNotice, onUnavailable, bridge, make, parts } = workspace
  const { kind } = conversation
  // Kept between draws for as long as kind and bridge stay the same. A kind that `make.threads`
  // does not know gives undefined and ends at the bare header.
  const opener = useMemo(() => make.threads[kind]?.(bridge), [make, kind, bridge])

  // The avatar is passed as a function that reads the store when called, so a new picture does not
  // draw the whole chat again.
  if (opener?.capability.available) {
    return (
      <WorkspaceMessages
        chat={opener}
        api={bridge.desktopMessages}
        files={bridge.desktopChatFiles}
        session={session}
        conversation={conversation}
        make={{ bodies: make.bodies, parts: parts.flatMap(({ chat }) => chat ?? []) }}
        visible={visible}
        openings={openings}
        accountAvatarUrl={() => workspace.view.get().accountAvatarUrl}
        onError={onError}
        onNotice={onNotice}
        onUnavailable={onUnavailable}
      />
    )
  }
  return (
    <ChatHeader
      {...conversation}
      subtitle={kind === 'privacy' ? text(WORKSPACE_LOCALE, '隐私群 · 成员匿名') : undefined}
      onVoice={onUnavailable}
      onVideo={onUnavailable}
      onInfo={onUnavailable}
    />
  )
})
