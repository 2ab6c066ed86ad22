import type { Exclusions, ReceiptMark } from '@quorl/app-core/domains/message/chat/receipts'
import type { HostPorts, SentMessage } from '@quorl/app-core/domains/message/chat/runtime'
import type { ChatMessage, MessageStatus } from '@quorl/app-core/domains/message/timeline'
import { didKey, hasCode, LOCAL_DEV } from '@quorl/app-core/lib'
import { createChatDao } from '@quorl/persistence/dao'
import type { DbWrite, DesktopDatabase } from '@quorl/persistence/database'

/** What a person sees of a message; one that could not be received is a question mark. */
export interface Line {
  readonly text: string
  readonly status: MessageStatus | null
}

interface Receipt {
  readonly status: 'delivered' | 'read'
  readonly peerDid: string
  readonly marks: readonly ReceiptMark[]
  readonly exclusions: Exclusions
}

type Shown = Pick<
  HostPorts,
  | 'appendIncomingMessage'
  | 'appendSyncedSent'
  | 'appendUndecryptable'
  | 'applyIncomingReaction'
  | 'applyIncomingEditByPeer'
  | 'markSentDelivered'
  | 'markSentRead'
  | 'beginMergeBatch'
  | 'endMergeBatch'
>

/**
 * An account's conversations as stored rows. Tests look at them past the process, which may be dead.
 */
export function createTimeline(db: DesktopDatabase, dbWrite: DbWrite, look: DbWrite) {
  const rows = createChatDao({
    dbWrite: (task) => task(),
    searchableText: (text) => text,
    parseMedia: () => null,
    mediaFrameReady: () => false,
    mediaItemSize: () => 0,
  })
  const conversations = new Set<string>()
  const lastReceipts = new Map<string, Receipt>()
  const appended: string[] = []
  let batches = 0
  let changes: (() => Promise<unknown>)[] = []

  function flush(): void {
    const steps = changes
    changes = []
    if (steps.length === 0) return
    dbWrite(() =>
      db.withTransactionAsync(async () => {
        for (const step of steps) await step()
      }),
    ).catch((error) => {
      // What comes while the program ends is still in the journal or the outbox.
      if (!hasCode(error, 'ERR_DB_CLOSED')) throw error
    })
  }

  function change(step: () => Promise<unknown>): void {
    changes.push(step)
    if (batches === 0) flush()
  }

  function put(peerDid: string, message: ChatMessage): void {
    const id = didKey(peerDid)
    if (!conversations.has(id)) {
      conversations.add(id)
      const conversation = { id, did: `did:vq:${id}`, unread: 0, messages: [] }
      change(() => rows.upsertConversation(db, conversation, message.ts))
    }
    change(() => rows.upsertMessage(db, id, message))
  }

  /** Only what is known to have left: a receipt for a later text covers its number too. */
  function raise({ status, peerDid, marks, exclusions }: Receipt): void {
    const lower = JSON.stringify(status === 'read' ? ['sent', 'delivered'] : ['sent'])
    for (const { deviceHex, seq } of marks) {
      const excluded = JSON.stringify(exclusions[deviceHex] ?? [])
      change(() =>
        db.runAsync(
          `UPDATE message SET status = ? WHERE conv_id = ? AND from_me = 1 AND order_dev = ?
           AND order_seq <= ? AND status IN (SELECT value FROM json_each(?)) AND NOT EXISTS (
             SELECT 1 FROM json_each(?) WHERE order_seq BETWEEN value ->> 0 AND value ->> 1)`,
          [status, didKey(peerDid), deviceHex, seq, lower, excluded],
        ),
      )
    }
  }

  const receive =
    (status: Receipt['status']): Shown['markSentRead'] =>
    (peerDid, marks, exclusions) => {
      const receipt = { status, peerDid, marks, exclusions }
      lastReceipts.set(peerDid, receipt)
      raise(receipt)
    }

  const shown: Shown = {
    appendIncomingMessage(peerDid, { id, text, ts, order }) {
      put(peerDid, { id, text, ts, order, fromMe: false })
      appended.push(text)
      return 'accepted'
    },
    appendSyncedSent: (peerDid, { id, text, ts, order }) =>
      put(peerDid, { id, text, ts, order, fromMe: true, status: 'sent' }),
    appendUndecryptable: (peerDid, { id, ts, order }) =>
      put(peerDid, { id, text: '', ts, order, fromMe: false, undecryptable: true }),
    applyIncomingReaction: (_, targetId, reactor, emoji) =>
      change(() =>
        db.runAsync('UPDATE message SET reactions = ? WHERE id = ?', [
          JSON.stringify({ [reactor]: [emoji] }),
          targetId,
        ]),
      ),
    applyIncomingEditByPeer: (_, targetId, text) =>
      change(() => db.runAsync('UPDATE message SET body = ? WHERE id = ?', [text, targetId])),
    markSentDelivered: receive('delivered'),
    markSentRead: receive('read'),
    beginMergeBatch: () => void batches++,
    endMergeBatch() {
      if (--batches === 0) flush()
    },
  }

  return {
    shown,
    put,

    /** The texts of others as the engine handed them over, which rows would not show twice. */
    appended: appended as readonly string[],

    /** The message has left, and gets the name by which everybody knows it. */
    confirm(peerDid: string, id: string, { deviceHex, seq }: SentMessage): void {
      change(() =>
        db.runAsync(
          "UPDATE message SET id = ?, order_dev = ?, order_seq = ?, status = 'sent' WHERE id = ?",
          [`${deviceHex}:${seq}`, deviceHex, seq, id],
        ),
      )
      // The receipt may have been faster than the relay's answer.
      const receipt = lastReceipts.get(peerDid)
      if (receipt) raise(receipt)
    },

    conversationDids: () => [...conversations].map((id) => `did:vq:${id}`),

    /** What the last run of the program left. */
    load: () =>
      dbWrite(async () => {
        for (const { id } of await rows.loadConversationShells(db)) conversations.add(id)
        // A restart by hand takes longer than these wait.
        await db.runAsync('UPDATE outbox SET next_at = 0')
        return db.getAllAsync<{ id: string; conv_id: string; body: string }>(
          "SELECT id, conv_id, body FROM message WHERE status = 'sending'",
        )
      }),

    count: (...tables: string[]): Promise<number> =>
      look(async () => {
        const counts = tables.map((table) => `(SELECT count(*) FROM ${table})`).join(' + ')
        const [{ rows }] = await db.getAllAsync<{ rows: number }>(`SELECT ${counts} AS rows`)
        return rows
      }),

    reactionsTo: (id: string): Promise<unknown> =>
      look(async () => {
        const sql = 'SELECT reactions FROM message WHERE id = ?'
        const row = await db.getFirstAsync<{ reactions: string | null }>(sql, id)
        return JSON.parse(row?.reactions ?? '{}')
      }),

    /** One side of a conversation, in order. */
    lines: (peerDid: string, fromMe: boolean): Promise<Line[]> =>
      look(() =>
        db.getAllAsync<Line>(
          `SELECT CASE WHEN undecryptable THEN '?' ELSE search_text END AS text, status
           FROM message WHERE conv_id = ? AND from_me = ?
           ORDER BY order_l, order_c, order_dev = '${LOCAL_DEV}', order_dev, order_seq`,
          [didKey(peerDid), Number(fromMe)],
        ),
      ),
  }
}
