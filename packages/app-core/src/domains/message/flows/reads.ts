import type { PrivacyPrefs } from '../../../gateways/index.ts'
import { didKey, LOCAL_SYSTEM_DEV, messageOf } from '../../../lib/index.ts'
import type { ReceiptMark } from '../chat/receipts/index.ts'
import {
  type ChatMessage,
  type Conversation,
  conversationOf,
  isAbove,
  type MessageState,
  privacyReadReference,
  rowsToRead,
  watermarkFor,
  watermarkForMarkUnread,
  withUnread,
} from '../timeline/index.ts'

export type ReadReceiptSender = (peerDid: string, marks: readonly ReceiptMark[]) => unknown

export type GroupReadSender = (groupId: string, marks: readonly ReceiptMark[]) => Promise<unknown>

/** All messages under this anonymous key up to this number. */
export interface PrivacyReadMark {
  readonly signPubHex: string
  readonly seq: number
}

export type PrivacyReadSender = (
  groupId: string,
  marks: readonly PrivacyReadMark[],
  references: readonly string[],
) => Promise<unknown>

export interface ReadPorts {
  /** Empty while nobody is signed in. */
  accountDid(): string
  blockListReady(accountDid: string): boolean
  isBlocked(peerDid: string): boolean
  isContact(peerDid: string): boolean
  privacy(): Pick<PrivacyPrefs, 'hideReadReceipt' | 'whoCanMsg' | 'msgAllowlist'>
  readSender(): ReadReceiptSender | null | undefined
  groupReadSender(): GroupReadSender | null | undefined
  privacyReadSender(): PrivacyReadSender | null | undefined
  /** Fetches what the conversation missed. */
  pullConversation(conversation: Conversation): void
  /** Tells the account's other devices. */
  advanceReadWatermark(conversation: Conversation, watermark: number): void
}

/** After a failure. Then it waits for the next connection, or until the user looks there again. */
const GROUP_RETRY_DELAYS_MS = [2_000, 8_000, 30_000]
/** What is read as it comes, the account's other devices hear of once it is quiet, or now and then. */
const QUIET_MS = 5_000
const LONGEST_TALK_MS = 60_000

/** The newest message of each sender. */
function highestBy(
  rows: readonly ChatMessage[],
  senderOf: (row: ChatMessage) => string | undefined,
): Map<string, number> {
  const highest = new Map<string, number>()
  for (const row of rows) {
    const sender = senderOf(row)
    const seq = row.order?.seq
    if (sender && seq !== undefined) highest.set(sender, Math.max(highest.get(sender) ?? seq, seq))
  }
  return highest
}

/** What a sending device has been told, and its rows and the conversation then. */
interface Told {
  readonly seq: number
  readonly rows: readonly ChatMessage[]
  readonly conversation: Conversation
}

/** Those that have come since: overtaken on their way, opened late or sent again, but no older page. */
function newSince(before: Told, rows: readonly ChatMessage[]): ChatMessage[] {
  const known = new Set(before.rows.map(({ id }) => id))
  return rows.filter((row) => !known.has(row.id) && !isAbove(before.conversation, row))
}

/** Rows that were made here have no device that waits for a receipt. */
const deviceOf = ({ order }: ChatMessage): string | undefined =>
  order?.dev === LOCAL_SYSTEM_DEV ? undefined : order?.dev

export type MessageReads = ReturnType<typeof createMessageReads>

/** What the user has read, who is told of it, and who may write to the account at all. */
export function createMessageReads(state: MessageState, ports: ReadPorts) {
  /** By sending device, so that nothing is said twice. */
  const told = new Map<string, Told>()
  /** The conversations as they were when the user read them and nobody could be told. */
  const held = new Map<string, Conversation>()
  const toldReferences = new Map<string, ReadonlySet<string>>()
  let groupRetries = 0
  let groupRetry: ReturnType<typeof setTimeout> | undefined
  let quietEnd: ReturnType<typeof setTimeout> | undefined
  let talkSince: number | undefined

  function allowsIncomingMsg(peerDid: string): boolean {
    const account = ports.accountDid()
    if (account && !ports.blockListReady(account)) return false
    if (ports.isBlocked(peerDid)) return false
    const { whoCanMsg, msgAllowlist } = ports.privacy()
    if (whoCanMsg === 'anyone') return true
    if (whoCanMsg === 'contacts') return ports.isContact(peerDid)
    return msgAllowlist.some((did) => didKey(did) === didKey(peerDid))
  }

  /** Of what came while the user looked there, which was read at once. */
  function tellOwnDevices(): void {
    clearTimeout(quietEnd)
    talkSince = undefined
    const active = conversationOf(state, state.activeConversationId ?? '')
    if (active) ports.advanceReadWatermark(active, active.lastReadTs ?? 0)
  }

  function tellOwnDevicesLater(): void {
    const now = performance.now()
    talkSince ??= now
    clearTimeout(quietEnd)
    quietEnd = setTimeout(tellOwnDevices, Math.min(QUIET_MS, talkSince + LONGEST_TALK_MS - now))
  }

  /** What is new to them, which counts as told from now on. */
  function newMarks(
    scope: string,
    conversation: Conversation,
    rows: readonly ChatMessage[],
  ): ReceiptMark[] {
    const marks: ReceiptMark[] = []
    // Anybody can claim a device id: what was said of one author's messages holds for no other's.
    for (const [author, written] of Map.groupBy(rows, ({ senderDid = '' }) => senderDid)) {
      for (const [device, highest] of highestBy(written, deviceOf)) {
        const key = `${scope}|${author}|${device}`
        const before = told.get(key) ?? { seq: -1, rows: [], conversation }
        const own = written.filter((row) => deviceOf(row) === device)
        const mark =
          highest > before.seq ? highest : highestBy(newSince(before, own), deviceOf).get(device)
        told.set(key, { seq: Math.max(highest, before.seq), rows: own, conversation })
        if (mark !== undefined) marks.push({ deviceHex: device, seq: mark })
      }
    }
    return marks
  }

  function fireHeldReceipts(): void {
    for (const conversation of [...held.values()]) fireReadReceipt(conversation)
  }

  /** Where the members of a group cannot be told now, nothing counts as told. */
  async function followGroup(
    conversation: Conversation,
    sending: Promise<unknown>,
    what: string,
    forget: () => void,
  ): Promise<void> {
    try {
      await sending
      groupRetries = 0
    } catch (error) {
      console.warn(what, messageOf(error))
      forget()
      held.set(conversation.id, conversation)
      if (groupRetry || groupRetries === GROUP_RETRY_DELAYS_MS.length) return
      groupRetry = setTimeout(() => {
        groupRetry = undefined
        fireHeldReceipts()
      }, GROUP_RETRY_DELAYS_MS[groupRetries++])
    }
  }

  function tellGroup(
    send: GroupReadSender,
    groupId: string,
    conversation: Conversation,
    rows: readonly ChatMessage[],
  ): void {
    const marks = newMarks(groupId, conversation, rows)
    if (marks.length === 0) return
    const what = '[relay-service] 群已读回执发送失败(稍后补发):'
    void followGroup(conversation, send(groupId, marks), what, () => {
      for (const key of told.keys()) if (key.startsWith(`${groupId}|`)) told.delete(key)
    })
  }

  function tellPrivacyGroup(
    send: PrivacyReadSender,
    groupId: string,
    conversation: Conversation,
    rows: readonly ChatMessage[],
  ): void {
    const readable = rows.filter((row) => row.senderSignPub && deviceOf(row))
    const referenced = readable.filter((row) => privacyReadReference(row) !== undefined)
    const references = new Set(referenced.map((row) => privacyReadReference(row) ?? ''))
    const key = `${ports.accountDid()}|${groupId}`
    const fresh = [...references].filter((reference) => !toldReferences.get(key)?.has(reference))
    if (fresh.length === 0) return
    toldReferences.set(key, references)
    const marks = [...highestBy(referenced, ({ senderSignPub }) => senderSignPub)]
    const sending = send(
      groupId,
      marks.map(([signPubHex, seq]) => ({ signPubHex, seq })),
      fresh,
    )
    const what = '[privacy-read] publish failed'
    void followGroup(conversation, sending, what, () => toldReferences.delete(key))
  }

  /** It would speak for all earlier numbers, of which one may have come late and be unread. */
  function repeatReadReceipt(
    { did, messages, lastReadTs = 0 }: Conversation,
    { order, ts }: ChatMessage,
  ): void {
    if (!order || ts > lastReadTs || ports.privacy().hideReadReceipt) return
    const { dev, seq } = order
    const isUnreadBefore = messages.some(
      (row) => row.ts > lastReadTs && row.order?.dev === dev && row.order.seq < seq,
    )
    if (isUnreadBefore || !allowsIncomingMsg(did)) return
    ports.readSender()?.(did, [{ deviceHex: dev, seq }])
  }

  function fireReadReceipt(conversation: Conversation): void {
    const { id, kind, did, groupId } = conversation
    held.delete(id)
    if (id === state.activeConversationId) tellOwnDevicesLater()
    if (ports.privacy().hideReadReceipt) return
    const received = rowsToRead(conversation).filter(
      ({ fromMe, system, undecryptable }) => !fromMe && !system && !undecryptable,
    )
    if (kind === 'privacy') {
      const send = ports.privacyReadSender()
      if (!send) held.set(id, conversation)
      else if (groupId) tellPrivacyGroup(send, groupId, conversation, received)
    } else if (kind === 'group') {
      const authored = received.filter(({ senderDid }) => senderDid)
      const send = ports.groupReadSender()
      if (!send) held.set(id, conversation)
      else if (groupId) tellGroup(send, groupId, conversation, authored)
    } else {
      const send = ports.readSender()
      if (!send) held.set(id, conversation)
      else if (allowsIncomingMsg(did)) {
        const marks = newMarks(id, conversation, received)
        if (marks.length > 0) send(did, marks)
      }
    }
  }

  function moveWatermark(conversation: Conversation, lastReadTs: number): void {
    state.replace(conversation.id, (latest) => withUnread({ ...latest, lastReadTs }))
    state.persistConversation(conversation.id)
  }

  function markRead(convId: string, { sendReceipt = true } = {}): void {
    const conversation = conversationOf(state, convId)
    if (!conversation) return
    const { lastReadTs = 0, unread } = conversation
    const watermark = watermarkFor(rowsToRead(conversation), lastReadTs)
    if (unread > 0 || watermark !== lastReadTs) {
      moveWatermark(conversation, watermark)
      ports.advanceReadWatermark(conversation, watermark)
    }
    if (sendReceipt) fireReadReceipt(conversation)
  }

  return {
    allowsIncomingMsg,
    fireReadReceipt,
    markRead,

    /** Of all that was read, or only of a message that has come again. */
    sendReadReceipt(conversation: Conversation, again?: ChatMessage): void {
      if (again) repeatReadReceipt(conversation, again)
      else fireReadReceipt(conversation)
    },

    /** For when there is a sender again. The privacy settings and blocks of that moment count. */
    sendHeldReadReceipts(): void {
      groupRetries = 0
      fireHeldReceipts()
    },

    /** Nothing is tried again by itself from here on. */
    stopReadReceipts(): void {
      groupRetries = GROUP_RETRY_DELAYS_MS.length
      clearTimeout(groupRetry)
      clearTimeout(quietEnd)
    },

    /** What is not there cannot be looked at: nothing is active then. */
    setActiveConversation(convId: string | null): void {
      tellOwnDevices()
      const conversation = convId === null ? undefined : conversationOf(state, convId)
      state.activeConversationId = conversation?.id ?? null
      if (!conversation) return
      markRead(conversation.id)
      ports.pullConversation(conversation)
    },

    onAppForeground(): void {
      if (state.activeConversationId !== null) markRead(state.activeConversationId)
    },

    /** On this device alone: elsewhere the watermark only moves forward. */
    markUnread(convId: string): boolean {
      const conversation = conversationOf(state, convId)
      const watermark = conversation && watermarkForMarkUnread(rowsToRead(conversation))
      if (!conversation || watermark === undefined) return false
      moveWatermark(conversation, watermark)
      return true
    },
  }
}
