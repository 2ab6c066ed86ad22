import { messageOf } from '../../../lib/index.ts'
import {
  type ChatMessage,
  type Conversation,
  conversationOf,
  conversationOfGroup,
  type MessageState,
  namesOfMessage,
} from '../../message/index.ts'

/** Brings the account's pull cursor past the newest message, so that no deleted one comes back. */
export type CatchUp = (conversation: Conversation) => Promise<void>

export interface RemovalPorts<Db> {
  persistable(): Db | null
  conversationHasMessages(db: Db, convId: string): Promise<boolean>
  /** None of its messages is shown again, however often it comes. Never fails. */
  deleteConversation(
    db: Db,
    convId: string,
    rows: readonly ChatMessage[],
    namesOf: (row: ChatMessage) => readonly string[],
  ): Promise<void>
  discardMediaSources(
    convId: string,
    rows: readonly ChatMessage[],
    ownerDid: string | null,
  ): unknown
  stopConversationFileSends(ownerDid: string | null, convId: string): void
}

/** Takes conversations off the timeline and out of the database. */
export function createRemoval<Db>(state: MessageState, ports: RemovalPorts<Db>) {
  const { persistable, deleteConversation } = ports
  /** Since when, by their ids: on the account's clock, and on one that nobody sets. */
  const deleting = new Map<string, { readonly at: number; readonly begun: number }>()
  let catchUp: CatchUp | null = null

  /** With what was written then. */
  const isBeingDeleted = (convId: string, writtenAt = 0): boolean =>
    writtenAt < (deleting.get(convId)?.at ?? 0)

  async function advanceCursorPastLatest(conversation: Conversation): Promise<void> {
    try {
      await catchUp?.(conversation)
    } catch (error) {
      console.warn('[chat] 删除前追平游标失败(重启后可能重现最近几条):', messageOf(error))
    }
  }

  async function deleteStored(db: Db | null, { id, messages }: Conversation): Promise<void> {
    if (db !== null) await deleteConversation(db, id, messages, namesOfMessage)
  }

  function takeOff(convId: string): void {
    state.conversations = state.conversations.filter(({ id }) => id !== convId)
    state.emit()
  }

  async function remove(conversation: Conversation): Promise<void> {
    const { id: convId } = conversation
    if (deleting.has(convId)) return
    const owner = state.ownerDid
    const db = persistable()
    ports.stopConversationFileSends(owner, convId)
    deleting.set(convId, { at: state.serverTimeNow(), begun: performance.now() })
    if (state.activeConversationId === convId) state.activeConversationId = null
    // At once, because the program may end before the catch-up does: what was deleted is gone.
    const stored = deleteStored(db, conversation)
    await advanceCursorPastLatest(conversation)
    await stored
    const latest = conversationOf(state, convId) ?? conversation
    if (state.ownerDid === owner && persistable() === db) {
      ports.discardMediaSources(convId, latest.messages, owner)
      takeOff(convId)
    }
    // What came in during the catch-up has written it anew.
    await deleteStored(db, latest)
    deleting.delete(convId)
  }

  return {
    advanceCursorPastLatest,
    isBeingDeleted,

    /**
     * Where the store is silent a catch-up takes long. What is written meanwhile does not go with the
     * conversation: that one leaves the list at once, and another can take its place.
     */
    makeRoom(conversation: Conversation | undefined, writtenAt: number): void {
      if (!conversation) return
      const { id } = conversation
      const deletion = deleting.get(id)
      if (!deletion) return
      // What is written once the clock was set back looks older than it is.
      const since = state.serverTimeNow() - (performance.now() - deletion.begun)
      if (writtenAt < Math.min(deletion.at, since)) return
      takeOff(id)
      // If the program ended before the catch-up does, both would be there at the next start.
      void deleteStored(persistable(), conversation)
    },

    setCatchUpBeforeDelete(next: CatchUp | null): void {
      catchUp = next
    },

    /** Goes on in the background, and never fails. */
    removeConversation(convId: string): void {
      const conversation = conversationOf(state, convId)
      if (conversation) void remove(conversation)
    },

    async removeGroupConversationIfEmpty(groupId: string): Promise<boolean> {
      const emptyOne = () => {
        const conversation = conversationOfGroup(state, groupId)
        return conversation?.messages.length === 0 && !conversation.hasMore
          ? conversation
          : undefined
      }
      const conversation = emptyOne()
      const db = persistable()
      if (!conversation || db === null) return false
      if (await ports.conversationHasMessages(db, conversation.id)) return false
      const still = emptyOne() // something may have been written meanwhile
      if (still) void remove(still)
      return still !== undefined
    },
  }
}
