/*
 * Tells whether an account still has texts on their way, and fails them when it is to be left.
 * Such texts can show in three places: the outbox in the database, the running work and the loaded
 * rows marked as sending. An interrupt fails them all, then lets the outbox go on if messages
 * still pass.
 */
import type { AppCore } from '@quorl/app-core/api'
import type { DesktopDatabase } from '@quorl/persistence/database'
import type { AccountTransfers, ConversationData } from '../conversation-data/index.ts'
import { DesktopSessionError } from '../owner/index.ts'
import type { TextMessages } from './text-messages.ts'
import type { AccountTransferWork } from './transfer-work.ts'

const INTERRUPTED = 'ERR_TRANSFER_INTERRUPTED'

export interface TransferPorts {
  readonly core: AppCore
  readonly data: ConversationData
  readonly texts: Pick<TextMessages, 'markSendFailed' | 'resumeOutbox' | 'stopOutbox'>
  readonly work: AccountTransferWork
  /** Whether messages pass, or are about to. */
  isRunning(): boolean
}

/** Lets an account be left with texts on their way. */
export function createTransfers(ports: TransferPorts): AccountTransfers {
  const { core, data, texts, work, isRunning } = ports
  const { dbWrite, getAccountDb } = data.database

  const sending = () =>
    core.messages
      .snapshot()
      .flatMap(({ id: convId, messages }) =>
        messages.flatMap(({ id, fromMe, status }) =>
          fromMe && status === 'sending' ? [{ convId, id }] : [],
        ),
      )

  function openDb(): DesktopDatabase {
    const db = getAccountDb()
    if (db) return db
    throw new DesktopSessionError('ERR_ACCOUNTS_READ')
  }

  /** Those that wait above the loaded rows are known to the database alone. */
  async function failAll(db: DesktopDatabase): Promise<void> {
    // The outbox stops first, so that it does not send a text again while the rows are being
    // failed.
    texts.stopOutbox()
    for (const { convId, id } of sending()) texts.markSendFailed(convId, id, INTERRUPTED)
    await dbWrite(() =>
      db.withTransactionAsync(async () => {
        // The update picks its rows by the outbox, so it must come before the delete. One
        // transaction holds both: a failure between them leaves neither done. Queued rows with
        // another status keep it.
        await db.runAsync(
          `UPDATE message SET status = 'failed', error = ?
           WHERE id IN (SELECT id FROM outbox) AND status = 'sending'`,
          INTERRUPTED,
        )
        await db.runAsync('DELETE FROM outbox')
      }),
    )
  }

  return {
    hold: work.hold,

    async hasPending() {
      await data.ready
      const queued = await data.outboxRows.outboxIds(openDb())
      return queued.size > 0 || work.pending() || sending().length > 0
    },

    async interrupt() {
      // Opened outside the `try`: if this throws, nothing has been stopped and nothing needs
      // resuming.
      const db = openDb()
      try {
        await work.interrupt(() => failAll(db))
      } finally {
        // Runs after a failed interrupt too, or a running account would be left with its outbox
        // stopped.
        if (isRunning()) await texts.resumeOutbox()
      }
    },
  }
}
