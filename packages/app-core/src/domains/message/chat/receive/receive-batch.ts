import { messageOf } from '../../../../lib/index.ts'
import type { SessionLock } from '../session/index.ts'
import { isCallMessageType } from '../wire/index.ts'
import type { PageEnd } from './chain-line.ts'
import { prepareDecryptor } from './decryptor.ts'
import type { DecryptorDeps } from './decryptor-deps.ts'
import { type GatePorts, gatedProcess } from './gated-receive.ts'
import type { InboundJournal } from './inbound-journal.ts'
import type { ParsedMessage, ReceivedMessage } from './parsed-message.ts'

export interface BatchPorts extends GatePorts, Pick<InboundJournal, 'journalReceived'> {
  withSessionLock: SessionLock
}

export interface BatchOptions {
  readonly priority?: 'high' | 'normal'
  /** For a page from the store of the conversation with this peer. */
  readonly page?: PageEnd & { readonly peerDid: string }
  readonly trace?: (step: string) => void
}

export interface ReceivedBatch {
  /** `aborted`: nothing was kept, and the messages come again. Only calls are shown nevertheless. */
  readonly outcome: 'committed' | 'aborted'
  readonly messages: readonly ReceivedMessage[]
  readonly gapPending: boolean
  /** Those of the messages that wait: a store's cursor stays before the first of them. */
  readonly pendingOnPage: ReadonlySet<ParsedMessage>
}

const aborted = (messages: readonly ReceivedMessage[] = []): ReceivedBatch => ({
  outcome: 'aborted',
  messages: messages.filter(
    ({ plaintext, messageType }) => plaintext && isCallMessageType(messageType),
  ),
  gapPending: false,
  pendingOnPage: new Set(),
})

/**
 * Takes messages from the network to the journal: opened in order, and each kept before the keys
 * that opened it are spent. Showing them is the caller's part.
 */
export type BatchReceiver = ReturnType<typeof createBatchReceiver>

export function createBatchReceiver(ports: BatchPorts) {
  const { gate, timing, withSessionLock, journalReceived } = ports

  async function process(
    deps: DecryptorDeps,
    messages: readonly ParsedMessage[],
    { page, trace }: BatchOptions,
  ): Promise<ReceivedBatch> {
    const decryptor = await timing.timed('prepare', () => prepareDecryptor(deps, messages, timing))
    trace?.('prepared')
    const { decrypt } = decryptor
    const gated = await timing.timed('gate', () =>
      gatedProcess(ports, deps, messages, decrypt, page),
    )

    // The order counts: a stop may come between any two of these.
    let kept: readonly ReceivedMessage[]
    try {
      kept = await journalReceived(deps, gated.messages)
    } catch (error) {
      console.warn('[receive-commit] 记账失败,整批作废(下次重拉):', messageOf(error))
      gated.abort()
      return aborted(gated.messages)
    }
    try {
      await timing.timed('flush', decryptor.flush)
    } catch (error) {
      console.warn('[receive-commit] 会话落盘失败(结局已在账上,不影响):', messageOf(error))
    }
    try {
      await gated.commit()
    } catch (error) {
      const text = '[receive-commit] 闸门进度落盘失败(结局已在账上,重拉按 id 去重):'
      console.warn(text, messageOf(error))
    }
    trace?.('processed')
    return { ...gated, outcome: 'committed', messages: kept }
  }

  return async function receiveBatch(
    deps: DecryptorDeps,
    messages: readonly ParsedMessage[],
    options: BatchOptions = {},
  ): Promise<ReceivedBatch> {
    const { priority, page, trace } = options
    await deps.warmPeerAccountIks(messages)
    trace?.('lock_wait')
    return withSessionLock(
      async () => {
        trace?.('lock_acquired')
        // Some kinds of messages are not among a store's pages, and wait for one that never comes.
        const waiting = page?.reachedEnd ? gate.waitingIn(deps, page.peerDid) : []
        const batch = await deps.receiveBatches.run(() =>
          process(deps, [...messages, ...waiting], options),
        )
        return batch ?? aborted()
      },
      { priority },
    )
  }
}
