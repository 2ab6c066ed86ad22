/*
 * Remembers up to 256 commands by request id, so that a repeated request gets the state or the
 * outcome of the first run. A record begins as pending, settles once its work has ended, and stays
 * until its room is needed.
 */
import { createHash } from 'node:crypto'
import type { OperationState } from '../../../../bridge/chat/index.ts'
import type { ErrorCode } from '../../../../bridge/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'

interface CommandRecord {
  readonly hash: string
  operation: OperationState
  /** What becomes of one that goes on. It never rejects. */
  outcome?: Promise<OperationState>
}

const MOST_RECORDS = 256
const SUCCEEDED: OperationState = { status: 'succeeded' }

/** A request that comes again, because its answer was lost, does not run again. */
export function createCommandRecords(codeOf: (error: unknown) => ErrorCode, onSettled: () => void) {
  const records = new Map<string, CommandRecord>()

  function makeRoom(): void {
    if (records.size < MOST_RECORDS) return
    // A Map keeps the order of insertion, so the first settled record found is the oldest one.
    for (const [requestId, { operation }] of records) {
      if (operation.status === 'pending') continue
      records.delete(requestId)
      return
    }
    throw new DesktopSessionError('ERR_BUSY')
  }

  return {
    /** What fails at once leaves no record; what goes on is told by its record, and by the answer. */
    run(
      requestId: string,
      command: unknown,
      work: () => void | Promise<void>,
    ): OperationState | Promise<OperationState> {
      const hash = createHash('sha256').update(JSON.stringify(command)).digest('hex')
      const known = records.get(requestId)
      if (known?.hash === hash) return known.outcome ?? known.operation
      // The same id with another command is refused: answering from the record would report on
      // work that was not asked for.
      if (known) throw new DesktopSessionError('ERR_REQUEST_CONFLICT')
      makeRoom()
      const record: CommandRecord = { hash, operation: { status: 'pending' } }
      records.set(requestId, record)

      function settle(operation: OperationState): OperationState {
        record.operation = operation
        onSettled()
        return operation
      }
      try {
        const running = work()
        // Both branches give a state, so a caller has to look at the status to learn of a failure.
        record.outcome = running?.then(
          () => settle(SUCCEEDED),
          (error) => settle({ status: 'failed', error: { code: codeOf(error) } }),
        )
        if (!running) record.operation = SUCCEEDED
        return record.outcome ?? record.operation
      } catch (error) {
        // With the record gone, the same request id may be tried again.
        records.delete(requestId)
        throw error
      }
    },

    operations: (): Readonly<Record<string, OperationState>> =>
      Object.fromEntries([...records].map(([requestId, { operation }]) => [requestId, operation])),
  }
}
