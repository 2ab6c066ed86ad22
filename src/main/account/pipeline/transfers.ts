import type { MessageState } from '@quorl/app-core/domains/message'
import type { DesktopDatabase } from '@quorl/persistence/database'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { AccountTransferWork } from '../attachments/index.ts'
import type { AccountTransfers, ConversationData } from '../data/index.ts'
import type { PipelineLifecycle } from './pipeline-lifecycle.ts'
import type { TextMessages } from './text-messages.ts'

const INTERRUPTED = 'ERR_TRANSFER_INTERRUPTED'

export interface TransferPorts {
  readonly state: MessageState
  readonly data: ConversationData
  readonly texts: Pick<TextMessages, 'markSendFailed' | 'noteNumber' | 'outbox'>
  readonly work: AccountTransferWork
  readonly lifecycle: Pick<PipelineLifecycle, 'isRunning'>
}

/** Lets an account be left with texts on their way. */
export function createTransfers(ports: TransferPorts): AccountTransfers {
  const { state, data, texts, work, lifecycle } = ports
  const { outboxRows } = data

  const sending = () =>
    state
      .snapshot()
      .flatMap(({ id: convId, messages }) =>
        messages
          .filter(({ fromMe, status }) => fromMe && status === 'sending')
          .map((row) => ({ convId, row })),
      )

  function openDb(): DesktopDatabase {
    const db = data.database.getAccountDb()
    if (db) return db
    throw new DesktopSessionError('ERR_ACCOUNTS_READ')
  }

  /**
   * All at once, or none. Each text keeps its number: sent again, it is shown once to a peer who did
   * get it. Those that wait above the loaded rows are known to the database alone.
   */
  async function failAll(db: DesktopDatabase): Promise<void> {
    texts.outbox.stop()
    const shown = sending().map(({ row }) => row.id)
    const numbers = await outboxRows.failQueuedMessages(db, INTERRUPTED, shown)
    for (const { convId, row } of sending()) {
      const sentSeq = numbers.get(row.id)
      if (sentSeq !== undefined && row.sentSeq === undefined) {
        texts.noteNumber(row.id, sentSeq)
      }
      texts.markSendFailed(convId, row.id, INTERRUPTED)
      texts.outbox.done(row.id) // an interrupted attempt reports no end of its own
    }
  }

  return {
    hold: work.hold,

    async hasPending() {
      await data.ready
      // Nothing leaves it, and whoever cannot read their account must be able to go to another.
      if (data.loadError) return false
      const queued = await outboxRows.outboxIds(openDb())
      return queued.size > 0 || work.pending() || sending().length > 0
    },

    async interrupt() {
      const db = openDb()
      try {
        await work.interrupt(() => failAll(db))
      } finally {
        if (lifecycle.isRunning()) await texts.outbox.resume()
      }
    },
  }
}
