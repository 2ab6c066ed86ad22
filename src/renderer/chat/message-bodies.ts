import type { ReactNode } from 'react'
import type { MessageBody } from '../../bridge/chat/index.ts'
import type { MenuAnchor } from '../product-ui/index.ts'
import { MessageActionMenu } from './message-action-menu.tsx'
import { OtherMessagePlaceholder } from './message-placeholder.tsx'
import type { OpenChat } from './open-chat.ts'
import { TextMessageBubble } from './text-message-bubble.tsx'
import type { MessageRow } from './thread-page.ts'

type Kind = MessageBody['kind']

/** A message whose body is of that kind. */
export type MessageOf<K extends Kind> = MessageRow & { readonly body: { readonly kind: K } }

export interface BubbleProps<K extends Kind = Kind> {
  chat: OpenChat
  message: MessageOf<K>
}

export interface MessageMenuProps<K extends Kind = Kind> extends BubbleProps<K> {
  anchor: MenuAnchor
  onClose: () => void
}

/** How messages of one kind are drawn. */
export interface MessageBodyView<K extends Kind = Kind> {
  /** What is inside the bubble. */
  readonly Bubble: (props: BubbleProps<K>) => ReactNode
  /** What can be done with it. Without this, its bubble opens no menu. */
  readonly Menu?: (props: MessageMenuProps<K>) => ReactNode
  /**
   * It is there on its own account: its menu stays the same when it could not be sent, and opens
   * beside the pointer, not over the bubble.
   */
  readonly isFile?: boolean
  /** It only says that there is something: no quote, no reactions. */
  readonly isPlaceholder?: boolean
}

/** Complete: a new kind of body needs its line before the page can be built. */
export type MessageBodies = { readonly [K in Kind]: MessageBodyView<K> }

/** The line for this very message. */
export const bodyViewOf = (bodies: MessageBodies, { body }: MessageRow): MessageBodyView =>
  bodies[body.kind] as MessageBodyView

export const TEXT_MESSAGE: MessageBodyView<'text'> = {
  Bubble: TextMessageBubble,
  Menu: MessageActionMenu,
}

/** For a body that this program can't draw yet. */
export const PLACEHOLDER: MessageBodyView = {
  Bubble: OtherMessagePlaceholder,
  Menu: MessageActionMenu,
  isPlaceholder: true,
}
