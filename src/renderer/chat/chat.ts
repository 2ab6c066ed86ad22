/*
 * Puts one chat together from its place, its thread and the parts it is made with. The thread
 * comes first, since the composer's field and the selection are built on it, and the finished chat
 * is handed to each part.
 */
import { createStore } from '../state/index.ts'
import type { ChatPlace } from './chat-place.ts'
import { createComposerField } from './composer-field.ts'
import { MessageDeleteDialog } from './message-delete-dialog.tsx'
import { MessageMenu } from './message-menu.tsx'
import { MessageTooLongDialog } from './message-too-long-dialog.tsx'
import type { ChatMake, ChatPart, OpenChat } from './open-chat.ts'
import { createSelection } from './selection.ts'
import { createThread } from './thread.ts'

/** What every chat has. */
const OWN_PART: ChatPart = {
  layers: {
    'message-menu': MessageMenu,
    'delete-messages': MessageDeleteDialog,
    'too-long': MessageTooLongDialog,
  },
}

export function createChat(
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
    field: createComposerField(thread),
    selection,
    bodies,
    parts,
    opened: createStore({}),
    // While messages are being selected, no menu opens.
    openMenu(messageId, anchor) {
      if (selection.selected.get().isActive) return
      chat.opened.update({ 'message-menu': { messageId, anchor } })
    },
    // Goes from the outside in: parts and selection may still use the thread, so it closes last.
    close() {
      for (const part of parts) part.close?.()
      selection.close()
      thread.close()
    },
  }
  // Runs after `chat` exists, as each part gets it. `chat.parts` is this same array, so a part
  // being made sees only those before it.
  for (const make of create) parts.push(make(chat))
  return chat
}
