import type { MouseEvent, ReactNode } from 'react'
import type { GroupAuthor } from '../../../bridge/groups/index.ts'
import type { OpenChat, ThreadRow } from '../../chat/index.ts'
import { ProfileAvatar } from '../../product-ui/index.ts'
import { type Store, useStore } from '../../state/index.ts'
import type { OpenWorkspace } from '../../workspace/index.ts'
import { readOnlyReason } from './group-writing.ts'
import type { MentionNames } from './mention-names.ts'
import './message-author.css'

type Message = Extract<ThreadRow, { body: unknown }>

interface MessageAuthorProps {
  workspace: OpenWorkspace
  chat: OpenChat
  names: MentionNames
  /** It changes with the role alone: there is a picture beside thousands of messages. */
  role: Store<{ readonly isOwner: boolean }>
  message: Message
  above?: Message
  isSelecting?: boolean
}

/** Whether both were written by the same one. After a notice everybody begins anew, as on a new day. */
function continues({ fromMe, senderKey }: Message, above?: Message): boolean {
  if (!above?.author || above.fromMe !== fromMe) return false
  return fromMe || (senderKey !== undefined && senderKey === above.senderKey)
}

const nameOf = (author: GroupAuthor) => (author.kind === 'member' ? author.name : author.code)

/** Who wrote a message. Of those that somebody writes in a row, the first says it. */
export function MessageAuthor(props: MessageAuthorProps) {
  const { message, above } = props
  const { author, fromMe } = message
  if (!author || (fromMe && author.kind === 'member')) return null
  if (continues(message, above)) return <span className="author-avatar" />
  const avatar = author.showAvatar && <ProfileAvatar url={author.avatarUrl} size={32} />
  return (
    <>
      {fromMe ? (
        <span className="author-avatar">{avatar}</span>
      ) : author.kind === 'member' ? (
        <Member {...props} name={author.name}>
          {avatar}
        </Member>
      ) : (
        <Anonymous {...props} name={author.code}>
          {avatar}
        </Anonymous>
      )}
      <p
        className="author-name"
        inert={props.isSelecting}
        data-lines="one"
        data-anonymous={author.kind === 'anonymous'}
        dir="auto"
      >
        {nameOf(author)}
      </p>
    </>
  )
}

interface AvatarProps extends MessageAuthorProps {
  name: string
  children: ReactNode
}

/** Opens the member's profile beside it. */
function Member({ workspace, chat, message, isSelecting, name, children }: AvatarProps) {
  const { id: conversationId } = chat.place.conversation
  function open({ currentTarget }: MouseEvent): void {
    const member = { kind: 'message-author', conversationId, messageId: message.id } as const
    for (const part of workspace.parts) part.openMember?.(member, currentTarget)
  }
  return (
    <button
      type="button"
      className="author-avatar"
      inert={isSelecting}
      aria-label={name}
      aria-haspopup="dialog"
      onClick={open}
    >
      {children}
    </button>
  )
}

/** The owner can remove them, and everybody can name them: there is no other way to find a code. */
function Anonymous(props: AvatarProps) {
  const { workspace, chat, names, role, message, isSelecting, name, children } = props
  const { isOwner } = useStore(role)
  const { senderKey } = message

  function mention(event: MouseEvent): void {
    if (!senderKey) return
    event.preventDefault()
    event.stopPropagation()
    const { page } = chat.thread.view.get()
    const canName = page?.composer.mode !== 'edit' && !readOnlyReason(page?.sendPermission)
    if (canName) void names.fromAuthor(senderKey)
  }

  if (!isOwner || !senderKey) {
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: the composer's list names them by keyboard
      <span className="author-avatar" inert={isSelecting} onContextMenu={mention}>
        {children}
      </span>
    )
  }
  return (
    <button
      type="button"
      className="author-avatar"
      inert={isSelecting}
      aria-label={name}
      aria-haspopup="dialog"
      onClick={({ currentTarget }) => {
        for (const part of workspace.parts) part.manageAuthor?.(senderKey, currentTarget)
      }}
      onContextMenu={mention}
    >
      {children}
    </button>
  )
}
