/*
 * Tries a device's waiting messages again and reports what the caller needs to judge the session.
 * Due rows are decrypted in turn, failures are noted or dropped, and opened texts go into the
 * journal before `flush` saves the session. That order matters: once the keys are spent on disk, a
 * text that was not journaled could not be opened again. The order gate hears of opened messages
 * last.
 */
import { messageOf } from '../../../../lib/index.ts'
import type { JournalStore, PendingInboundItem } from '../dependencies.ts'
import {
  createPauses,
  type DecryptorDeps,
  type FailReason,
  HOPELESS,
  isCountable,
  isHopeless,
  isSpentReceipt,
  type OrderGate,
  prepareDecryptor,
  type ReceivedMessage,
  type ReceiveTiming,
  receivedFrom,
  retryDue,
} from '../receive/index.ts'

export interface RetryResult {
  /** Opened now, and journaled. */
  readonly recovered: readonly ReceivedMessage[]
  /**
   * Includes rows that were not due yet and those listed in `hopeless`.
   */
  readonly stillPending: number
  /** The most tries of a message that the session in use should have opened. */
  readonly maxTries: number
  /** Nothing here will open these. */
  readonly hopeless: readonly PendingInboundItem[]
}

export interface RetryPorts {
  readonly gate: OrderGate
  readonly timing: ReceiveTiming
}

const NOTHING: RetryResult = { recovered: [], stillPending: 0, maxTries: 0, hopeless: [] }

/** Tries the waiting messages of one device again. Runs under the session lock. */
export async function retryPendingFor(
  { gate, timing }: RetryPorts,
  deps: DecryptorDeps,
  store: JournalStore,
  senderHex: string,
  deviceHex: string,
): Promise<RetryResult> {
  const { sessions } = deps
  // An unreadable journal counts as empty, so the caller sees nothing pending and does not condemn
  // the session.
  const rows = await store.listByDevice(senderHex, deviceHex).catch(() => [])
  const pending = rows.filter(({ plaintext }) => plaintext === null)
  // Those of a session that is gone, too: a handshake among them can still begin one.
  const due = pending.filter((row) => retryDue(row, deps.now()))
  // A row that yields no message is not tried, but still counts as pending.
  const tried = due.flatMap((row) => receivedFrom(row).map((message) => ({ row, message })))
  if (tried.length === 0) return { ...NOTHING, stillPending: pending.length }

  // Read before decrypting, so that failures are weighed against the session in use when the
  // attempt began.
  const generation = await sessions.loadSessionGen(senderHex, deviceHex)
  const messages = tried.map(({ message }) => message)
  const { decrypt, flush } = await prepareDecryptor(deps, messages, timing)
  const pause = createPauses()
  const opened: { row: PendingInboundItem; message: ReceivedMessage }[] = []
  const failed: { row: PendingInboundItem; reason: FailReason; tries: number }[] = []
  for (const { row, message } of tried) {
    const opening = decrypt(message)
    if ('plaintext' in opening) {
      opened.push({ row, message: { ...message, plaintext: opening.plaintext } })
    } else {
      const reason = opening.failReason
      // Only countable failures add a try: a row at 2 goes to 3, or stays at 2 where the reason
      // does not speak against the session.
      failed.push({ row, reason, tries: row.tries + Number(isCountable(reason)) })
    }
    await pause()
  }
  const isDropped = ({ row, reason }: (typeof failed)[number]) =>
    reason === 'forged' || isSpentReceipt(row, reason)
  const dropped = failed.filter(isDropped).map(({ row }) => row.id)
  const wait = failed.filter((each) => !isDropped(each))

  const note = (row: PendingInboundItem, reason: string) =>
    store.notePendingFailure(row.id, reason, row.peerDid || undefined).catch(() => {})
  // Noted before the opened texts are written, so the failures are on record even if that write
  // fails.
  await Promise.all(wait.map(({ row, reason }) => note(row, reason)))
  if (dropped.length > 0) await store.deleteMany(dropped).catch(() => {})

  // With 5 pending, 3 of them due, 1 opened and 1 dropped, 3 remain: the failed one and the two
  // not yet due.
  const stillPending = pending.length - opened.length - dropped.length
  // Messages at or below the high-water mark are left out, since late ones need not open. With the
  // mark at 5, 3 tries at seq 4 and 1 try at seq 9 give 1.
  const maxTriesAbove = (highWater: number) =>
    Math.max(
      0,
      ...wait
        .filter(({ row, reason }) => isCountable(reason) && row.gen === generation)
        .filter(({ row }) => row.seq > highWater)
        .map(({ tries }) => tries),
    )
  const highWater = (await sessions.loadPeerSeq(senderHex, deviceHex)) ?? -1
  try {
    await store.journalBatch(
      opened.map(({ row, message }) => ({ ...row, plaintext: message.plaintext, reason: null })),
    )
  } catch (error) {
    // The keys are not spent on disk: the same messages open again.
    console.warn('[pending] 重解结果回写失败,本轮作废(会话未推进,下次再解):', messageOf(error))
    // The opened ones count as pending again, as their rows still lack the text.
    const all = stillPending + opened.length
    return { ...NOTHING, stillPending: all, maxTries: maxTriesAbove(highWater) }
  }
  await flush().catch((error) => {
    console.warn('[pending] 重解后会话落盘失败(结果已在账上):', messageOf(error))
  })
  const recovered = opened.map(({ message }) => message)
  await gate.noteOpened(deps, recovered)

  // What just opened raises the mark: if 8 opened, a failure at 6 no longer counts towards
  // `maxTries`.
  const newHighWater = Math.max(highWater, ...recovered.map(({ seq }) => seq))
  const hopeless = wait
    .filter(({ row, reason, tries }) => isHopeless({ seq: row.seq, tries }, reason, newHighWater))
    .map(({ row }) => row)
  // Must follow the notes above, as it replaces the reason they wrote for the same rows.
  await Promise.all(hopeless.map((row) => note(row, HOPELESS)))
  return { recovered, stillPending, maxTries: maxTriesAbove(newHighWater), hopeless }
}
