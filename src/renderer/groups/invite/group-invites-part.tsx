/*
 * Connects two dialogs to a workspace: joining a group from an invitation card, and inviting
 * others into a group. Joining follows the `join-group` entry among the things opened in a chat,
 * while inviting follows a store made once per workspace, which keeps the conversation it was
 * opened for. In both, an id in the store mounts a keyed component, whose controller talks to the
 * bridge. Closing clears that id, and the component goes with it.
 */
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { useMemo } from 'react'
import type { ChatScope } from '../../../bridge/chat/index.ts'
import { type OpenChat, useOpenedMessage } from '../../chat/index.ts'
import { WORKSPACE_LOCALE } from '../../product-ui/index.ts'
import { createStore, type Store, useController, useStore } from '../../state/index.ts'
import type { CreateWorkspacePart, OpenWorkspace } from '../../workspace/index.ts'
import { createGroupInvite } from './group-invite.ts'
import { GroupInviteDialog } from './group-invite-dialog.tsx'
import { groupInviteText } from './group-invite-text.ts'
import { createGroupJoin } from './group-join.ts'
import { GroupJoinDialog } from './group-join-dialog.tsx'
import { groupJoinText } from './group-join-text.ts'

const joinLabels = groupJoinText(WORKSPACE_LOCALE)

interface WorkspaceGroupJoinProps {
  workspace: OpenWorkspace
  chat: OpenChat
  messageId: string
  onClose: () => void
}

/** Follows the invitation in a message. Another key is another one. */
function WorkspaceGroupJoin({ workspace, chat, messageId, onClose }: WorkspaceGroupJoinProps) {
  const { session, conversation } = chat.place
  const { message } = useOpenedMessage(chat, 'join-group') ?? {}
  /** Without a message in it, the group's chat is not in the list. */
  function open(conversationId: string): void {
    // A body of another kind, or a message that is gone, leaves `card` undefined. The conversation
    // is then selected by its id alone, and `kind` goes unused.
    const card = message?.body.kind === 'group-invite' ? message.body : undefined
    const kind = card?.privacy ? 'privacy' : 'group'
    workspace.select(
      conversationId,
      card && { kind, name: card.name, avatarUrl: card.avatarUrl, groupId: card.groupId },
    )
  }
  // Two things are called open here: the option is the bridge call that starts joining, while the
  // function above is passed as `onJoined`, for when the account is in the group.
  const control = useController(() =>
    createGroupJoin({
      open: workspace.bridge.desktopGroupManagement.join,
      session,
      source: { kind: 'invite-card', conversationId: conversation.id, messageId },
      labels: joinLabels,
      onClose,
      onJoined: open,
      onError: workspace.onError,
    }),
  )
  return (
    control && (
      <GroupJoinDialog
        control={control}
        labels={joinLabels}
        locale={WORKSPACE_LOCALE}
        returnFocus={`[data-message-id="${CSS.escape(messageId)}"] button`}
        onClose={onClose}
      />
    )
  )
}

function JoinLayer({ workspace, chat }: { workspace: OpenWorkspace; chat: OpenChat }) {
  // Only the id is kept in the store. It also serves as the key below, so that opening another
  // card mounts a new dialog with its own flow instead of reusing one bound to the former message.
  const messageId = useStore(chat.opened)['join-group']?.messageId
  if (messageId === undefined) return null
  const onClose = () => chat.opened.update({ 'join-group': undefined })
  return <WorkspaceGroupJoin key={messageId} {...{ workspace, chat, messageId, onClose }} />
}

interface WorkspaceGroupInviteProps {
  workspace: OpenWorkspace
  scope: ChatScope
  locale: UiLocale
  onClose: () => void
}

/** Invites others into a group. Another key is another group. */
function WorkspaceGroupInvite({ workspace, scope, locale, onClose }: WorkspaceGroupInviteProps) {
  const labels = useMemo(() => groupInviteText(locale), [locale])
  const control = useController(() =>
    createGroupInvite({
      open: workspace.bridge.desktopGroupManagement.invite,
      scope,
      labels,
      onClose,
      onError: workspace.onError,
    }),
  )
  return control && <GroupInviteDialog {...{ control, labels, locale, onClose }} />
}

interface Opened {
  readonly isOpen: boolean
  readonly conversationId?: string
}

interface InvitePlaceProps {
  workspace: OpenWorkspace
  opened: Store<Opened>
  onClose: () => void
}

function InvitePlace({ workspace, opened, onClose }: InvitePlaceProps) {
  // The id alone decides whether anything is drawn; `isOpen` is not read here. As it is also the
  // key, no controller outlives a change of conversation.
  const { conversationId } = useStore(opened)
  if (conversationId === undefined) return null
  const { session, locale } = workspace
  const scope = { session, conversationId }
  return <WorkspaceGroupInvite key={conversationId} {...{ workspace, scope, locale, onClose }} />
}

/** The ways into groups: those that the user is sent, and those that the user gives. */
export const groupInvitesPart: CreateWorkspacePart = (workspace) => {
  const opened = createStore<Opened>({ isOpen: false })
  // Both fields are reset together: `isOpen` is what `groupInvite.view` tells others, and the
  // missing id is what takes the dialog away.
  const onClose = () => opened.update({ isOpen: false, conversationId: undefined })
  const place = { workspace, opened, onClose }
  return {
    groupInvite: {
      view: opened,
      // The selection is read at the moment of opening. Selecting another chat later does not by
      // itself point the dialog at another group.
      open: () => opened.update({ isOpen: true, conversationId: workspace.view.get().selectedId }),
    },
    overlays: { 'group-invite': () => <InvitePlace {...place} /> },
    chat: () => ({
      layers: { 'join-group': ({ chat }) => <JoinLayer workspace={workspace} chat={chat} /> },
      close: onClose,
    }),
  }
}
