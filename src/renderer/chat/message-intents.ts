/*
 * Maps the id of a menu entry to what it does with a message, mostly by sending one action to the
 * thread. The id type and the guard are both derived from the map, so a new key extends them by
 * itself.
 */
import type { OpenChat } from './open-chat.ts'

/** What a menu's entry does with its message. */
type Intent = (chat: OpenChat, messageId: string) => void

export const MESSAGE_INTENTS = {
  reply: ({ thread }, messageId) => void thread.execute({ action: 'begin-reply', messageId }),
  copy: ({ thread }, messageId) => void thread.execute({ action: 'copy', messageId }),
  forward: ({ thread }, id) => void thread.execute({ action: 'begin-forward', messageIds: [id] }),
  translate: ({ place }) => place.onUnavailable(),
  edit: ({ thread }, messageId) => void thread.execute({ action: 'begin-edit', messageId }),
  select: ({ thread }, id) => void thread.execute({ action: 'select', messageIds: [id] }),
  'delete-local': ({ thread }, messageId) => {
    thread.requestFocus() // the message that has it is about to go
    void thread.execute({ action: 'delete-local', messageId })
  },
} satisfies Record<string, Intent>

export type MessageIntent = keyof typeof MESSAGE_INTENTS

/**
 * Only own keys count, so an inherited name such as 'toString' does not pass for an intent.
 */
export const isMessageIntent = (action: string): action is MessageIntent =>
  Object.hasOwn(MESSAGE_INTENTS, action)
