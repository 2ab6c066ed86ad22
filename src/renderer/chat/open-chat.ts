import type { ComponentType } from 'react'
import type { MenuAnchor, Wrapper } from '../product-ui/index.ts'
import { createStore } from '../state/index.ts'
import type { ChatPlace } from './chat-place.ts'
import type { MessageBodies } from './message-bodies.ts'
import { MessageDeleteDialog } from './message-delete-dialog.tsx'
import { MessageMenu } from './message-menu.tsx'
import { MessageTooLongDialog } from './message-too-long-dialog.tsx'
import { createSelection, type Selection } from './selection.ts'
import { createThread, type Thread } from './thread.ts'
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
  readonly selection: Selection
  readonly bodies: MessageBodies
  readonly parts: readonly ChatPart[]
  /** How a bubble opens a layer. `useOpenedMessage` tells the layer of it. */
  readonly opened: ReturnType<typeof createStore<{ readonly [L in ChatLayer]?: Opened }>>
  /** Does nothing while messages are being marked. */
  openMenu(messageId: string, anchor: MenuAnchor): void
  close(): void
}

/** What every chat has. */
const OWN_PART: ChatPart = {
  layers: {
    'message-menu': MessageMenu,
    'delete-messages': MessageDeleteDialog,
    'too-long': MessageTooLongDialog,
  },
}

export function openChat(
  place: ChatPlace,
  { bodies, parts: create }: ChatMake,
  painted: () => Promise<void>,
): OpenChat {
  const thread = createThread(place, painted)
  const selection = createSelection(thread)
  const parts: ChatPart[] = [OWN_PART]
  const chat: OpenChat = {
    place,
    thread,
    selection,
    bodies,
    parts,
    opened: createStore({}),
    openMenu(messageId, anchor) {
      if (selection.selected.get().isActive) return
      chat.opened.update({ 'message-menu': { messageId, anchor } })
    },
    close() {
      for (const part of parts) part.close?.()
      selection.close()
      thread.close()
    },
  }
  for (const make of create) parts.push(make(chat))
  return chat
}
