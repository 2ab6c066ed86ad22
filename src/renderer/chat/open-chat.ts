import type { ComponentType, ReactNode } from 'react'
import type { MessageBody } from '../../bridge/chat/index.ts'
import type { MenuAnchor, Wrapper } from '../product-ui/index.ts'
import type { createStore } from '../state/index.ts'
import type { ChatPlace } from './chat-place.ts'
import type { ComposerField } from './composer-field.ts'
import type { Selection } from './selection.ts'
import type { Thread } from './thread.ts'
import type { MessageRow } from './thread-page.ts'

/** What lies over a chat, later ones above earlier ones. The pane is the chat itself. */
export const CHAT_LAYERS = [
  'join-group',
  'pane',
  'group-media',
  'message-menu',
  'viewer',
  'disk-full',
  'contact-card',
  'delete-messages',
  'forward',
  'too-long',
] as const

export type ChatLayer = Exclude<(typeof CHAT_LAYERS)[number], 'pane'>

interface InChat {
  chat: OpenChat
}

interface BesideMessage extends InChat {
  message: MessageRow
  /** In a group the message right above, if it is of the same day. */
  above?: MessageRow
  /** While messages are being marked, a click anywhere marks this one. */
  isSelecting?: boolean
}

/**
 * What one capability adds to an open chat: at each place a component, which sees to its own drawing
 * and may well draw nothing. A wrapper gets as `children` what stands there without it.
 */
export interface ChatPart {
  /** Around everything, for what takes the chat's place: it has to keep the chat mounted. */
  readonly pane?: Wrapper<InChat>
  // These three rest while messages are being marked.
  readonly header?: ComponentType<InChat>
  /** Below the header. */
  readonly banner?: ComponentType<InChat>
  /** Around the composer, for what stands there when nobody can write. */
  readonly composer?: Wrapper<InChat>
  /** In the composer's row of tools. */
  readonly attachmentControl?: ComponentType<InChat>
  /** Around the composer's text area. */
  readonly mentionInput?: Wrapper<InChat>
  /** Around the viewer, for whoever leads through other pictures than the chat does. */
  readonly viewer?: Wrapper<InChat>
  readonly layers?: { readonly [L in ChatLayer]?: ComponentType<InChat> }
  /**
   * Before a message's bubble: a check box, or who wrote it. This is drawn ten thousand times over, so
   * it follows no store that changes with a key.
   */
  readonly besideMessage?: ComponentType<BesideMessage>
  close?(): void
}

export type CreateChatPart = (chat: OpenChat) => ChatPart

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

export interface ChatMake {
  bodies: MessageBodies
  /** Of wrappers at the same place, the first is outermost. */
  parts: readonly CreateChatPart[]
}

/** For which message a layer is open, and a menu also where. */
interface Opened {
  readonly messageId: string
  readonly anchor?: MenuAnchor
}

/** A chat with all that is in it. It is the same record for as long as the chat is open. */
export interface OpenChat {
  readonly place: ChatPlace
  readonly thread: Thread
  readonly field: ComposerField
  readonly selection: Selection
  readonly bodies: MessageBodies
  readonly parts: readonly ChatPart[]
  /** How a bubble opens a layer. `useOpenedMessage` tells the layer of it. */
  readonly opened: ReturnType<typeof createStore<{ readonly [L in ChatLayer]?: Opened }>>
  /** Does nothing while messages are being marked. */
  openMenu(messageId: string, anchor: MenuAnchor): void
  close(): void
}
