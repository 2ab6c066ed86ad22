import { bytesToHex, messageOf } from '../../../../lib/index.ts'
import { decodeMessage, encodeMessage, MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type {
  JournalEntry,
  JournalStore,
  MessageDeps,
  PendingInboundItem,
} from '../dependencies.ts'
import type { ReceiptLedger } from '../receipts/index.ts'
import { bytesToDid, hasWrapForDevice } from '../wire/index.ts'
import type { DecryptorDeps } from './decryptor-deps.ts'
import { isSpentReceipt, unshowable } from './journal-policy.ts'
import { journalUnderOwnIds } from './local-ids.ts'
import {
  conversationPeer,
  envelopeFromMessage,
  messageFromEnvelope,
  messageIdOf,
  type ReceivedMessage,
} from './parsed-message.ts'
import { createPauses } from './pauses.ts'
import { giveUpOn, type LossPorts } from './placeholder.ts'

/** How a message came. */
export type MessageSource = 'store' | 'waku' | 'push'

export interface JournalPorts
  extends LossPorts,
    Pick<ReceiptLedger, 'wasRejected'>,
    Pick<MessageDeps, 'chatDiag'> {
  /** Null while the account's database is not open. */
  openJournal(ownerDid: string): JournalStore | null
  /** Whether the account that runs now is still that of this device. */
  sameAccount(session: DeviceSession): boolean
  /** Whether what is shown now will be there after a restart. */
  isPersistReady(): boolean
  /** Whether all that was shown until now has been written. Never fails. */
  flushWrites(): Promise<boolean>
  mergeDecrypted(message: ReceivedMessage, self16: Uint8Array, source: MessageSource): Promise<void>
  /** What is shown between the two is stored and announced once. */
  beginMergeBatch(): void
  endMergeBatch(): void
}

/** Its key is spent once it has opened; a receipt that was tried in vain never will. */
const isKept = (message: ReceivedMessage, deviceId: string): boolean =>
  message.messageType !== MSG_TYPE.GROUP_READ &&
  (message.plaintext !== null ||
    (!isSpentReceipt(message, message.failReason) && hasWrapForDevice(message.bundle, deviceId)))

export type InboundJournal = ReturnType<typeof createInboundJournal>

/**
 * Keeps each message from before its key is spent until it is on the timeline, so that a stop at any
 * moment loses none.
 */
export function createInboundJournal(ports: JournalPorts) {
  const { chatDiag, openJournal, sameAccount, isPersistReady } = ports
  /** A replay and a live batch may hold the same request for a group's key: it is answered once. */
  const keyRequests = new Map<string, Promise<boolean>>()
  /** Calls that their page will bring once more. */
  const handedOver = new Map<string, Promise<boolean>>()
  /** Taken up from the journal. They may come again, though the user has deleted them since. */
  const replayed = new Set<string>()
  let merges = 0
  let openBatches = 0
  /** The host stores nothing for certain until the last of the batches that overlap has ended. */
  const settlements: (() => void)[] = []

  /** Which of the sender's sessions should have opened the message. */
  async function genOf({ sessions }: DecryptorDeps, message: ReceivedMessage): Promise<number> {
    const { plaintext, seq, sender, deviceId } = message
    const device = [bytesToHex(sender), bytesToHex(deviceId)] as const
    const isLate = async () => seq <= ((await sessions.loadPeerSeq(...device)) ?? -1)
    return plaintext || (await isLate()) ? -1 : sessions.loadSessionGen(...device)
  }

  const entryOf = async (deps: DecryptorDeps, message: ReceivedMessage): Promise<JournalEntry> => ({
    id: message.id,
    peerDid: conversationPeer(message, deps.self16),
    senderHex: bytesToHex(message.sender),
    deviceHex: bytesToHex(message.deviceId),
    seq: message.seq,
    messageType: message.messageType,
    wire: encodeMessage(messageFromEnvelope(message)),
    plaintext: message.plaintext,
    reason: message.failReason ?? null,
    gen: await genOf(deps, message),
  })

  const keyOf = ({ session }: DecryptorDeps, message: ReceivedMessage): string =>
    [session.did, bytesToHex(message.sender), messageIdOf(message)].join('/')

  /** Copies of what was dealt with. They may have no row by which the journal would know them. */
  async function copiesAmong(
    deps: DecryptorDeps,
    messages: readonly ReceivedMessage[],
  ): Promise<ReadonlySet<ReceivedMessage>> {
    const copies = new Set<ReceivedMessage>()
    for (const message of messages) {
      const { plaintext, sender, deviceId, seq } = message
      if (plaintext) continue
      const isCopy =
        replayed.has(keyOf(deps, message)) ||
        (await ports.wasRejected(bytesToDid(sender), bytesToHex(deviceId), seq))
      if (isCopy) copies.add(message)
    }
    return copies
  }

  async function merge(
    { session, self16 }: DecryptorDeps,
    message: ReceivedMessage,
    source: MessageSource,
  ): Promise<boolean> {
    try {
      await ports.mergeDecrypted(message, self16, source)
      return true
    } catch (error) {
      const { id, messageType: type, plaintext } = message
      const ctx = { id, type, error: messageOf(error).slice(0, 120) }
      chatDiag('receive', 'warn', '合入失败:账保留,稍后重放', { ctx })
      const noted = openJournal(session.did)?.noteMergeFailure
      if (plaintext) await noted?.(id, conversationPeer(message, self16)).catch(() => {})
      return false
    }
  }

  async function tryCall({ self16 }: DecryptorDeps, call: ReceivedMessage): Promise<boolean> {
    try {
      await ports.mergeDecrypted(call, self16, 'store')
      return true
    } catch (error) {
      console.warn('[gate] 呼叫信令即时交付失败,退回随批交付:', messageOf(error))
      return false
    }
  }

  async function mergeOnce(
    deps: DecryptorDeps,
    message: ReceivedMessage,
    source: MessageSource,
  ): Promise<boolean> {
    const callKey = keyOf(deps, message)
    const early = handedOver.get(callKey)
    handedOver.delete(callKey)
    if (early !== undefined && (await early)) return true
    if (message.messageType !== MSG_TYPE.GROUP_KEY_REQ || !message.plaintext) {
      return merge(deps, message, source)
    }
    const key = `${deps.session.did}/${message.id}`
    const merging = keyRequests.get(key) ?? merge(deps, message, source)
    keyRequests.set(key, merging)
    return merging
  }

  /** Answers those that were merged. It stops when another account comes. */
  async function mergeEach(
    deps: DecryptorDeps,
    messages: readonly ReceivedMessage[],
    source: MessageSource,
  ): Promise<ReceivedMessage[]> {
    const pause = createPauses()
    const merged: ReceivedMessage[] = []
    merges++
    for (const message of messages) {
      if (!sameAccount(deps.session)) break
      if (await mergeOnce(deps, message, source)) merged.push(message)
      await pause()
    }
    if (--merges === 0) keyRequests.clear()
    return merged
  }

  async function inBatch<T>(work: () => Promise<T>): Promise<T> {
    openBatches++
    ports.beginMergeBatch()
    try {
      return await work()
    } finally {
      openBatches--
      ports.endMergeBatch()
    }
  }

  /** Nobody waits for it. Where a row could not be written, the journal has the only copy. */
  async function settle({ session }: DecryptorDeps, merged: readonly ReceivedMessage[]) {
    const ids = merged.filter(({ plaintext }) => plaintext).map(({ id }) => id)
    if (ids.length === 0 || !sameAccount(session) || !isPersistReady()) return
    if (!(await ports.flushWrites())) return
    await openJournal(session.did)
      ?.deleteMany(ids)
      .catch((error) => {
        console.warn('[journal] 删已合入的账失败(下次重放按 id 去重):', messageOf(error))
      })
  }

  /**
   * Shows the messages, and forgets those that are safe on the timeline. False when another account
   * has come in between: they stay for when this one is back.
   */
  async function mergeGuarded(
    deps: DecryptorDeps,
    messages: readonly ReceivedMessage[],
    source: MessageSource = 'store',
  ): Promise<boolean> {
    // What was shown while the timeline still loads is gone once it has loaded.
    const wasReady = isPersistReady()
    const show = () => mergeEach(deps, messages, source)
    // The window stands still during a batch, and a single message may wait for the network.
    const merged = await (messages.length > 1 ? inBatch(show) : show())
    if (wasReady) settlements.push(() => void settle(deps, merged))
    if (openBatches === 0) for (const settlement of settlements.splice(0)) settlement()
    return sameAccount(deps.session)
  }

  async function giveUp(store: JournalStore, peerDid: string, rows: readonly PendingInboundItem[]) {
    if (rows.length === 0 || !isPersistReady()) return
    await giveUpOn(ports, rows)
    const ids = rows.map(({ id }) => id)
    await store.deleteMany(ids).catch(() => {})
    const ctx = { peer: peerDid.slice(-8), count: ids.length, ids: ids.join() }
    chatDiag('receive', 'error', '收件箱:合入反复失败,已放弃并显示为无法接收', { ctx })
  }

  return {
    /**
     * Writes down what a batch brought, and answers it with the ids under which it goes on. Fails
     * where it cannot: the batch must then be given up.
     */
    async journalFor(
      deps: DecryptorDeps,
      released: readonly ReceivedMessage[],
    ): Promise<readonly ReceivedMessage[]> {
      if (!sameAccount(deps.session)) {
        throw new Error('account changed: refusing to journal into another account')
      }
      const copies = await copiesAmong(deps, released)
      const kept = released.filter(
        (message) => isKept(message, deps.selfDevKeys.deviceId) && !copies.has(message),
      )
      if (kept.length === 0 && copies.size === 0) return released
      const store = openJournal(deps.session.did)
      if (!store) throw new Error('account library not open: cannot journal')

      const entries = await Promise.all(kept.map((message) => entryOf(deps, message)))
      const ids = await journalUnderOwnIds(store, entries)
      const named = new Map(kept.map((message, index) => [message, ids.get(entries[index])]))
      return released.map((message) => {
        const own = named.get(message)
        // A copy of what was dealt with cannot open, and tells nothing about the session.
        if (copies.has(message)) return { ...message, failReason: undefined }
        if (own?.isKnown) return { ...message, id: own.id, failReason: undefined }
        return own ? { ...message, id: own.id } : message
      })
    },

    mergeGuarded,

    /**
     * A call that passes a gap rings at once, not after the rest of its page. Nobody waits for it:
     * the answer needs the lock under which the page is opened.
     */
    handOver(deps: DecryptorDeps, call: ReceivedMessage): void {
      if (sameAccount(deps.session)) handedOver.set(keyOf(deps, call), tryCall(deps, call))
    },

    /**
     * Shows what opened before and has not reached the timeline, and answers it: its senders have not
     * been told either. Goes before every pull.
     */
    async replayDecrypted(
      peerDid: string,
      deps: DecryptorDeps,
    ): Promise<readonly ReceivedMessage[]> {
      const store = openJournal(deps.session.did)
      const rows = (await store?.listByPeer(peerDid).catch(() => [])) ?? []
      const opened = rows.filter(({ plaintext }) => plaintext)
      if (!store || opened.length === 0) return []
      const failed = unshowable(opened, deps.now())
      await giveUp(store, peerDid, [...failed])

      const messages = opened.flatMap((row) => (failed.has(row) ? [] : receivedFrom(row)))
      for (const message of messages) replayed.add(keyOf(deps, message))
      const ctx = { peer: peerDid, count: messages.length }
      chatDiag('receive', 'info', '收件箱重放:解开但未合入的消息', { ctx })
      return (await mergeGuarded(deps, messages)) ? messages : []
    },
  }
}

/** Nothing where the bytes make no sense: the row stays, to be looked at. */
export function receivedFrom({
  id,
  wire,
  messageType,
  plaintext,
}: PendingInboundItem): ReceivedMessage[] {
  try {
    return [{ ...envelopeFromMessage(decodeMessage(wire)), id, messageType, plaintext }]
  } catch (error) {
    console.warn('[journal] 重放:存下的字节解析不了,保留该行供排查:', id, messageOf(error))
    return []
  }
}
