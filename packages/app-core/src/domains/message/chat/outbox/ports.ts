import type { OutboxPayload } from './payload.ts'

export interface OutboxHoldInfo {
  /** How many attempts have failed. */
  readonly retry: number
  readonly createdAt: number
  /** The number under which the text went out, or was about to. */
  readonly sentSeq?: number
}

export interface OutboxItem extends OutboxHoldInfo {
  readonly id: string
  readonly convId: string
  readonly payload: OutboxPayload
  /** When it is due. */
  readonly nextAt: number
}

/** The queue's rows in the account's database. */
export interface OutboxStore<Db> {
  /**
   * Null once the account's database is closed, and not before: a message that leaves while the
   * program ends still has its number stored.
   */
  current(): Db | null
  /** A row that is there already keeps its failures, its age and its number. */
  enqueue(
    db: Db,
    item: { id: string; convId: string; payload: string; nextAt: number },
  ): Promise<void>
  remove(db: Db, id: string): Promise<void>
  /** Only where the row has no number yet. */
  rememberSeq(db: Db, id: string, seq: number): Promise<void>
  holdInfo(db: Db, id: string): Promise<OutboxHoldInfo | null>
  /** Like `bump`, but the failure does not count. */
  hold(db: Db, id: string, nextAt: number): Promise<void>
  bump(db: Db, id: string, nextAt: number): Promise<void>
  /** Those of these texts that are queued, and all others that are due. The oldest first. */
  due(db: Db, now: number, early: ReadonlySet<string>): Promise<readonly OutboxItem[]>
  /** The text of the same conversation that was queued last before this one. */
  before(db: Db, id: string): Promise<OutboxItem | null>
  markConversationDue(db: Db, convId: string): Promise<void>
  ids(db: Db): Promise<ReadonlySet<string>>
}

export interface OutboxMessage {
  readonly id: string
  readonly text: string
  readonly status?: string
  readonly mediaSendSeq?: number
}

/** The timeline, where the texts are shown. */
export interface OutboxMessages<Message extends OutboxMessage> {
  conversations(): readonly { readonly id: string; readonly messages: readonly Message[] }[]
  conversationIdForGroup(groupId: string): string | undefined
  markFailed(convId: string, msgId: string, reason: string): void
  /** Ends in `done` or `fail` like the first attempt, also where the message is gone. */
  resend(text: OutboxItem): Promise<void>
}

/** Files have a way of their own; the queue only hands over what it may know of them. */
export interface OutboxMedia<Db, Message extends OutboxMessage> {
  isMediaPayload(text: string): boolean
  message(convId: string, msgId: string): Message | undefined
  persistSequence(db: Db, convId: string, message: Message, seq: number): Promise<void>
  applySequence(convId: string, msgId: string, seq: number): void
  inFlight(convId: string, msgId: string): boolean
  stopAll(): void
}
