/*
 * Gives the moves their common shape: a caller builds a scene for one person and one chat, and a
 * move acts on it, as `write` does by sending a text.
 */
import type { Conversation } from '@quorl/app-core/domains/message'
import type { Desk } from './desk.ts'
import type { GroupCard } from './groups.ts'
import { chatOf, type Model } from './random-days-model.ts'
import type { Chance, Installation } from './random-days-people.ts'

export interface Scene {
  readonly model: Model
  readonly who: Installation
  readonly desk: Desk
  /** Somebody else. */
  readonly peer: Installation
  readonly all: readonly Installation[]
  readonly chat: Conversation
  /** Of both groups. Everybody got them from the owners long ago. */
  readonly cards: readonly GroupCard[]
  readonly chance: Chance
}

export type Move = (scene: Scene) => Promise<void>

/** The chat of two people. */
export function chatWith(desk: Desk, did: string): Conversation | undefined {
  const { messages } = desk.core()
  return messages.getConversation(messages.addConversation(did))
}

/**
 * The model hands out the text before `sendText` starts, so it has been told even if the program
 * dies while sending.
 */
export const write: Move = async ({ model, who, desk, chat }) =>
  desk.data().actions.sendText(chat.id, model.write(who, chatOf(who.did, chat)))
