/*
 * Turns finished calls into rows of their conversations, and merges later reports of the same call
 * into the row it already has. Records are worked off one at a time: a record with a meeting id is
 * looked up in memory, then in the database, and is either merged or appended. Rows that rest on
 * an observation are stored before they are shown. The owner is noted when a record arrives and
 * compared again after waiting, so that nothing of an account that was left reaches the state of
 * the next.
 */
import { CallTerminal } from '@quorl/protocol-ts'
import {
  asNumber,
  asRecord,
  createSerialQueue,
  didKey,
  LOCAL_SYSTEM_DEV,
  messageOf,
} from '../../lib/index.ts'
import {
  type ChatMessage,
  type Conversation,
  conversationOf,
  countsAsUnread,
  type MessageState,
  rowOf,
  watermarkAfterIncoming,
  withOwnRow,
  withRow,
  withUnread,
} from '../message/index.ts'
import { mergeTerminal, type TerminalObservation } from './terminal.ts'

const RESULTS = ['answered', 'canceled', 'rejected', 'busy', 'missed', 'failed'] as const

export type CallResultName = (typeof RESULTS)[number]

/** A call that is over. */
export interface CallRecord {
  /**
   * Names the row, by which repeated reports are recognised. Without it each record makes a row of
   * its own, and an observation cannot be taken.
   */
  readonly meetingId?: string
  /**
   * Where given, it must be the current owner, or the record fails.
   */
  readonly accountDid?: string
  /** By which a push notice names the message that told of it. */
  readonly notificationRef?: string
  /** When it ended. */
  readonly ts?: number
  /** Without one, the first word on a call is the last. */
  readonly observation?: TerminalObservation
  readonly result: CallResultName
  readonly mediaType: 'audio' | 'video'
  readonly durationMs: number
  readonly outgoing: boolean
  /** Stands in the list of conversations. */
  readonly text: string
  /** The user knows of it already. */
  readonly handled?: boolean
}

/** What a row shows of its call; nothing where the row is of another kind. */
export function callOf({ call }: Pick<ChatMessage, 'call'>) {
  if (!call) return
  const { result, mediaType, durationMs } = asRecord(call)
  return {
    result: typeof result === 'string' ? result : '',
    mediaType: mediaType === 'video' ? ('video' as const) : ('audio' as const),
    durationMs: asNumber(durationMs),
  }
}

const isHandled = ({ call }: ChatMessage): boolean => asRecord(call).handled === true

/**
 * Reads back what callFields wrote. A row without a known origin gives nothing, so the merge then
 * starts without an earlier word.
 */
function observationOf({ call }: ChatMessage): TerminalObservation | undefined {
  const { origin, value } = asRecord(asRecord(call).terminal)
  if (origin !== 'local' && origin !== 'peer' && origin !== 'sidecar') return
  return { origin, terminal: CallTerminal.fromJSON(value) }
}

/** Calls are stored before they are shown: a page that was read meanwhile may have brought the row. */
function withCall(conversation: Conversation, row: ChatMessage): Conversation {
  // An older copy is taken out of both lists first, or the row would stand there twice.
  const isOther = ({ id }: ChatMessage) => id !== row.id
  const messages = conversation.messages.filter(isOther)
  const unreadAbove = conversation.unreadAbove?.filter(isOther)
  // This asks the conversation as it came in, since the filtered lists no longer hold the row.
  const place = rowOf(conversation, row.id) ? withOwnRow : withRow
  return place({ ...conversation, messages, unreadAbove }, row)
}

interface StoredRecord {
  readonly convId: string
  readonly peerDid: string | null
  readonly message: ChatMessage
}

/**
 * What the timeline needs from storage, conversations and the surrounding app. Db is passed
 * through without being looked into.
 */
export interface CallTimelinePorts<Db> {
  /** Null until the account's database takes rows. */
  persistable(): Db | null
  /**
   * Returns nothing to wait for, unlike upsertMessage, so a failure here does not reach the
   * caller.
   */
  persistMsg(convId: string, row: ChatMessage): void
  upsertMessage(db: Db, convId: string, row: ChatMessage): Promise<unknown>
  upsertConversation(db: Db, conversation: Conversation, now: number): Promise<void>
  loadCallRecord(db: Db, rowId: string, peerDid: string): Promise<StoredRecord | undefined>
  /** Whether the user has deleted its row. */
  isCallDeleted(db: Db, rowId: string): Promise<boolean>
  /** Changes nothing where the conversation has a later row. */
  updateCallRecordPreview(db: Db, convId: string, row: ChatMessage): Promise<void>
  addConversation(peerDid: string, name: undefined, writtenAt: number): string
  reviveConv(convId: string): void
  isAppForeground(): boolean
  notifyCallRecord(notice: {
    readonly peerDid: string
    readonly ref: string
    readonly message: ChatMessage
    readonly notificationRef?: string
  }): unknown
}

/** Puts calls that are over into their conversations, one row each, whoever tells of them. */
export function createCallTimeline<Db>(state: MessageState, ports: CallTimelinePorts<Db>) {
  const inTurn = createSerialQueue()

  // A conversation without a peer matches nobody. Both sides go through didKey, so two spellings
  // with one key are the same peer.
  const isOf = (peerDid: string, did: string | null): boolean =>
    did !== null && didKey(did) === didKey(peerDid)

  function callFields(record: CallRecord, handled: boolean): Pick<ChatMessage, 'call'> {
    const { result, mediaType, durationMs, observation } = record
    // The terminal is kept in its JSON form next to its origin, the shape that observationOf
    // expects.
    const terminal = observation && {
      origin: observation.origin,
      value: CallTerminal.toJSON(observation.terminal),
    }
    return {
      call: {
        result,
        mediaType,
        durationMs,
        ...(handled && { handled }),
        ...(terminal && { terminal }),
      },
    }
  }

  function newRow(record: CallRecord): ChatMessage {
    const { meetingId, outgoing, text, ts = state.serverTimeNow(), handled = false } = record
    // The meeting id makes the row's id the same on every report, while a local id is new each
    // time.
    const id = meetingId ? `call:${meetingId}` : state.nextLocalId('m')
    // A row named after its meeting takes no local id, so the sequence is moved on here to give
    // its order a fresh number.
    if (meetingId) state.idSequence++
    const order = { l: ts, c: 0, dev: LOCAL_SYSTEM_DEV, seq: state.idSequence }
    return { id, fromMe: outgoing, text, ts, order, ...callFields(record, handled) }
  }

  /** Fails where another peer's call has the id. */
  async function knownRecord(
    db: Db | null,
    rowId: string,
    peerDid: string,
  ): Promise<StoredRecord | undefined> {
    // Memory comes first, as it may be ahead of the database. A call older than the loaded page is
    // found by the query below.
    const holder = state.conversations.find((conversation) => rowOf(conversation, rowId))
    const message = rowOf(holder, rowId)
    if (holder && message) {
      if (!isOf(peerDid, holder.did)) throw new Error('call history peer mismatch')
      return { convId: holder.id, peerDid: holder.did, message }
    }
    const stored = db ? await ports.loadCallRecord(db, rowId, peerDid) : undefined
    if (stored && !isOf(peerDid, stored.peerDid)) {
      throw new Error('persisted call history peer mismatch')
    }
    return stored
  }

  /** What the row was when it had been read, it stays: a call is not unread twice. */
  function improved({ convId, message }: StoredRecord, record: CallRecord): ChatMessage {
    const { ts = message.ts, outgoing: fromMe, text, handled = false } = record
    const { lastReadTs = 0 } = conversationOf(state, convId) ?? {}
    // The old time counts here, not the new one: with a row at 61_000 read up to 61_000, a report
    // that moves it to 70_000 leaves it known.
    const isKnown = handled || isHandled(message) || message.ts <= lastReadTs
    // The time alone moves. The rest of the order stays, so the row keeps its rank among rows of
    // the same time.
    const order = message.order && { ...message.order, l: ts }
    return { ...message, text, fromMe, ts, order, ...callFields(record, isKnown) }
  }

  async function merge(
    db: Db,
    known: StoredRecord,
    record: CallRecord,
    observation: TerminalObservation,
  ): Promise<void> {
    const { convId, message } = known
    // Noted before the first wait, to be compared after the last.
    const owner = state.ownerDid
    const { decision } = mergeTerminal(observationOf(message), observation)
    if (decision === 'conflict') {
      console.warn('[chats] conflicting call terminal retained', message.id)
    }
    // Any decision but a replacement keeps the very same object, and the comparisons below rely on
    // that identity.
    const row = decision === 'replace' ? improved(known, record) : message
    if (row !== message) await ports.upsertMessage(db, convId, row)
    // This runs for a kept row too, so a repeated report can still bring the preview into line.
    await ports.updateCallRecordPreview(db, convId, row)
    // After a change of account the row stays written in the old database, but must not enter the
    // new state.
    if (row === message || state.ownerDid !== owner) return
    state.replace(convId, (conversation) => withUnread(withCall(conversation, row)))
    state.persistConversation(convId)
  }

  function show(convId: string, row: ChatMessage): void {
    // A missed call counts as seen on arrival when its chat is open and the app is in front.
    // Otherwise the read mark is not moved on its account.
    const isLookedAt =
      countsAsUnread(row) && convId === state.activeConversationId && ports.isAppForeground()
    state.replace(convId, (conversation) => {
      const { lastReadTs = 0 } = conversation
      const watermark = watermarkAfterIncoming(lastReadTs, row.ts, isLookedAt)
      return withUnread({ ...withCall(conversation, row), lastReadTs: watermark })
    })
  }

  // A failure ends here. The row already stands, so failing the record would bring it again as a
  // known call, for which no notice is sent.
  async function notify(...notice: Parameters<typeof ports.notifyCallRecord>): Promise<void> {
    try {
      await ports.notifyCallRecord(...notice)
    } catch (error) {
      console.warn('[chats] Call record notification failed:', messageOf(error))
    }
  }

  async function append(peerDid: string, record: CallRecord, owner: string | null): Promise<void> {
    // Has to be asked again after each wait, because the account can change meanwhile.
    const isCurrent = () => state.ownerDid === owner
    const { meetingId, accountDid, observation, notificationRef } = record
    if (!isCurrent()) return
    if (accountDid && (!owner || didKey(accountDid) !== didKey(owner))) {
      throw new Error('call history account is not ready')
    }
    const rowId = meetingId && `call:${meetingId}`
    // A record without a meeting id never touches the database directly, so an observation without
    // one fails on the next line.
    const db = rowId ? ports.persistable() : null
    // Better to fail than to show a row that was not stored: the caller can bring the record
    // again.
    if (observation && !db) throw new Error('call history database is not ready')
    const known = rowId ? await knownRecord(db, rowId, peerDid) : undefined
    // Asked just for a call that has no row, so that a late report does not bring back what the
    // user deleted.
    const isDeleted = !known && db && rowId && (await ports.isCallDeleted(db, rowId))
    if (!isCurrent() || isDeleted) return
    if (known) {
      // Without an observation there is nothing to weigh, so the row stays as the first report
      // made it.
      if (db && observation) await merge(db, known, record, observation)
      return
    }

    const row = newRow(record)
    const convId = ports.addConversation(peerDid, undefined, row.ts)
    ports.reviveConv(convId)
    const conversation = conversationOf(state, convId)
    // Both writes are awaited before the row is shown. If one fails, the record fails too, no row
    // is shown and no notice goes out.
    if (db && observation && conversation) {
      await ports.upsertConversation(db, conversation, state.serverTimeNow())
      await ports.upsertMessage(db, convId, row)
      if (!isCurrent()) return
    }
    show(convId, row)
    // A row with an observation was written above. One without is shown first and written in the
    // background.
    if (!observation) ports.persistMsg(convId, row)
    state.persistConversation(convId)
    await notify({ peerDid, ref: row.id, message: row, notificationRef })
  }

  return {
    /** Fails where the record has to come again. One of an account that was left is dropped. */
    appendCallRecord(peerDid: string, record: CallRecord): Promise<void> {
      // Taken now and not when the turn comes, or a record waiting in the queue would pass for one
      // of the next account.
      const owner = state.ownerDid
      return inTurn(() => append(peerDid, record, owner))
    },
  }
}
