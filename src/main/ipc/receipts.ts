import { isDeepStrictEqual } from 'node:util'
import type { BridgeResult, CommandReceipt, ErrorCode } from '../../bridge/index.ts'
import { failure } from './failures.ts'

type Answer = BridgeResult<CommandReceipt>
type Outcome = Answer | undefined

interface Receipt {
  readonly command: unknown
  readonly answer: Answer | Promise<Answer>
  isRunning(): boolean
}

export interface ReceiptsOptions {
  /** How many commands are remembered. */
  readonly limit?: number
  /** Whether the flow still works for a command that was answered, so that it stays remembered. */
  keeps?(requestId: string): boolean
  /** What the page is told of a command that threw. */
  codeOf(error: unknown): ErrorCode
}

/**
 * A command that comes again, because its answer was lost, gets that answer and does not run again.
 * That holds for refusals too, and while it still runs.
 */
export function createReceipts({ limit = 256, keeps = () => false, codeOf }: ReceiptsOptions) {
  const receipts = new Map<string, Receipt>()

  function makeRoom(): boolean {
    if (receipts.size < limit) return true
    for (const [requestId, { isRunning }] of receipts) {
      if (!isRunning() && !keeps(requestId)) return receipts.delete(requestId)
    }
    return false
  }

  /** Begins to run before it returns. A command that answers nothing was accepted. */
  return (
    requestId: string,
    command: unknown,
    run: () => Outcome | Promise<Outcome>,
  ): Answer | Promise<Answer> => {
    const known = receipts.get(requestId)
    if (known) {
      const isSame = isDeepStrictEqual(known.command, command)
      return isSame ? known.answer : failure('ERR_REQUEST_CONFLICT')
    }
    if (!makeRoom()) return failure('ERR_BUSY')
    let isRunning = true

    function settle(outcome: Outcome): Answer {
      isRunning = false
      return outcome ?? { ok: true, value: { outcome: 'accepted', requestId } }
    }
    const refuse = (error: unknown) => settle(failure(codeOf(error)))
    function begin(): Receipt['answer'] {
      try {
        const outcome = run()
        return outcome instanceof Promise ? outcome.then(settle, refuse) : settle(outcome)
      } catch (error) {
        return refuse(error)
      }
    }

    const answer = begin()
    receipts.set(requestId, { command, answer, isRunning: () => isRunning })
    return answer
  }
}
