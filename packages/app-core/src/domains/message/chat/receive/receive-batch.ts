import { bytesToHex, messageOf } from '../../../../lib/index.ts'
import type { Sequences } from '../send/index.ts'
import type { SessionLock } from '../session/index.ts'
import { isCallMessageType, isOwnEcho } from '../wire/index.ts'
import type { PageEnd } from './chain-line.ts'
import { prepareDecryptor } from './decryptor.ts'
import type { DecryptorDeps } from './decryptor-deps.ts'
import { type GatedBatch, type GatePorts, gatedProcess } from './gated-receive.ts'
import type { InboundJournal } from './inbound-journal.ts'
import type { ParsedMessage, ReceivedMessage } from './parsed-message.ts'
import { createPauses } from './pauses.ts'

export interface BatchPorts
  extends GatePorts,
    Pick<InboundJournal, 'journalFor' | 'handOver'>,
    Pick<Sequences, 'noteSent'> {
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

interface Request {
  readonly deps: DecryptorDeps
  readonly messages: readonly ParsedMessage[]
  readonly options: BatchOptions
  readonly answer: PromiseWithResolvers<ReceivedBatch>
}

/** Somebody who presses Enter waits for these at most. */
const MESSAGES_AT_ONCE = 250

const aborted = (messages: readonly ReceivedMessage[] = []): ReceivedBatch => ({
  outcome: 'aborted',
  messages: messages.filter(
    ({ plaintext, messageType }) => plaintext && isCallMessageType(messageType),
  ),
  gapPending: false,
  pendingOnPage: new Set(),
})

export type BatchReceiver = ReturnType<typeof createBatchReceiver>

/**
 * Takes messages from the network to the journal: opened in order, and each kept before the keys
 * that opened it are spent. Showing them is the caller's part. Batches that wait for the lock at the
 * same time share the writes, which take longer than everything else.
 */
export function createBatchReceiver(ports: BatchPorts) {
  const { gate, timing, chatDiag, withSessionLock, journalFor } = ports
  const waiting = new Set<Request>()

  /** This request with the next ones of the same account; none where another took it along. */
  function takeWith(request: Request): Request[] {
    if (!waiting.has(request)) return []
    const group = [request]
    let size = request.messages.length
    for (const other of waiting) {
      const isAlike =
        other.deps === request.deps && other.options.priority === request.options.priority
      if (other === request || !isAlike) continue
      size += other.messages.length
      if (size > MESSAGES_AT_ONCE) break
      group.push(other)
    }
    for (const taken of group) waiting.delete(taken)
    return group
  }

  /** The order of the steps counts: the program may end between any two. */
  async function receive(deps: DecryptorDeps, group: readonly Request[]): Promise<ReceivedBatch[]> {
    const batches = group.map(({ messages, options: { page } }) => {
      // What came live waits in vain too once the store has nothing more, even if no page holds it.
      const held = page?.reachedEnd ? gate.waitingIn(deps, page.peerDid) : []
      return [...messages, ...held]
    })
    const messages = batches.flat()
    const gated: GatedBatch[] = []
    let flush: () => Promise<void>
    let kept: readonly ReceivedMessage[]
    try {
      const prepared = await timing.timed('prepare', () => prepareDecryptor(deps, messages, timing))
      const handOver = (call: ReceivedMessage) => ports.handOver(deps, call)
      const pausing = { gate, timing, chatDiag, handOver, pause: createPauses() }
      for (const [index, { options }] of group.entries()) {
        options.trace?.('prepared')
        const pass = () =>
          gatedProcess(pausing, deps, batches[index], prepared.decrypt, options.page)
        gated.push(await timing.timed('gate', pass))
      }
      flush = prepared.flush
      kept = await journalFor(
        deps,
        gated.flatMap((batch) => batch.messages),
      )
    } catch (error) {
      console.warn('[receive-commit] 记账失败,整批作废(下次重拉):', messageOf(error))
      for (const { sender, deviceId } of messages) {
        gate.resetInboundGateKey(deps, bytesToHex(sender), bytesToHex(deviceId))
      }
      return group.map((_, index) => aborted(gated[index]?.messages))
    }

    await timing.timed('flush', flush).catch((error) => {
      console.warn('[receive-commit] 会话落盘失败(结局已在账上,不影响):', messageOf(error))
    })
    const senders = new Set(gated.flatMap((batch) => [...batch.senders]))
    await Promise.all(Array.from(senders, (sender) => sender.save())).catch((error) => {
      const text = '[receive-commit] 闸门进度落盘失败(结局已在账上,重拉按 id 去重):'
      console.warn(text, messageOf(error))
    })
    const rest = [...kept]
    return gated.map((batch) => ({
      ...batch,
      outcome: 'committed',
      messages: rest.splice(0, batch.messages.length),
    }))
  }

  /** Runs under the session lock, and answers each request of the group. */
  async function receiveTogether(deps: DecryptorDeps, group: readonly Request[]): Promise<void> {
    if (group.length === 0) return
    timing.noteTimeline('lockIn')
    for (const { options } of group) options.trace?.('lock_acquired')
    const results = deps.receiveBatches.run(() => receive(deps, group))
    for (const [index, { answer }] of group.entries()) {
      answer.resolve(results.then((batches) => batches?.[index] ?? aborted()))
    }
    await timing.timed('lockHeld', () => Promise.allSettled([results]))
    for (const { options } of group) options.trace?.('processed')
    timing.noteTimeline('lockOut')
  }

  async function withoutEchoes(deps: DecryptorDeps, arrived: readonly ParsedMessage[]) {
    const isEcho = (message: ParsedMessage) => isOwnEcho(message, deps.self16, deps.deviceId16)
    const { true: echoes = [], false: messages = [] } = Object.groupBy(arrived, (message) =>
      isEcho(message) ? 'true' : 'false',
    )
    if (echoes.length > 0) {
      const highest = Math.max(...echoes.map(({ seq }) => seq))
      await ports.noteSent(deps.session.deviceId, highest).catch((error) => {
        console.warn('[receive-commit] own number not kept:', messageOf(error))
      })
    }
    return messages
  }

  return async function receiveBatch(
    deps: DecryptorDeps,
    arrived: readonly ParsedMessage[],
    options: BatchOptions = {},
  ): Promise<ReceivedBatch> {
    const { priority, trace } = options
    const messages = await withoutEchoes(deps, arrived)
    await timing.timed('prepareIk', () => deps.warmSenderKeys(messages))
    trace?.('lock_wait')
    const answer = Promise.withResolvers<ReceivedBatch>()
    const request = { deps, messages, options, answer }
    waiting.add(request)
    const { entered } = timing.lockTimer()
    await withSessionLock(
      async () => {
        entered()
        await receiveTogether(deps, takeWith(request))
      },
      { priority },
    )
    return answer.promise
  }
}
