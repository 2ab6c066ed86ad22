import { messageOf } from '../../../../lib/index.ts'
import { encodeOutboxPayload } from './payload.ts'
import type {
  OutboxItem,
  OutboxMedia,
  OutboxMessage,
  OutboxMessages,
  OutboxStore,
} from './ports.ts'
import {
  backoffMs,
  isAwaitingGroupKey,
  isOutage,
  isPermanent,
  KEY_WAIT_CAP_MS,
  KEY_WAIT_POLL_MS,
  LONGEST_WAIT_MS,
  OUTBOX_TICK_MS,
} from './schedule.ts'
import { createWakeups } from './wakeups.ts'

export interface OutboxPorts<Db, Message extends OutboxMessage> {
  store: OutboxStore<Db>
  messages: OutboxMessages<Message>
  media: OutboxMedia<Db, Message>
  serverTimeNow(): number
  /** Whether anything could leave now. */
  connected(): boolean
}

interface Attempt<Db> {
  /** Where the text is queued; null if it is nowhere. */
  readonly db: Db | null
  /** With the reason of the failure where the text goes on waiting, else with nothing. */
  readonly end: PromiseWithResolvers<string | undefined>
  /** Of an attempt that comes before its time: when the text's own next one is due. */
  readonly earlyFor?: number
  /** Fails where the text could not be queued. */
  stored?: Promise<void>
}

const LEFT_BEHIND = '上次未发送完成,点按重发'

const STOPPED = 'the outbox has stopped'

const logFailure = (error: unknown): void => console.warn('[chat] 写库失败:', messageOf(error))

export type Outbox = ReturnType<typeof createOutbox>

/**
 * Texts that are not known to have left. The timeline makes the first attempt at once; whatever
 * fails, or was cut short by the end of the program, is sent again from here.
 */
export function createOutbox<Db, Message extends OutboxMessage>({
  store,
  messages,
  media,
  serverTimeNow,
  connected,
}: OutboxPorts<Db, Message>) {
  const inFlight = new Map<string, Attempt<Db>>()
  /** The conversation of each text that this run has queued, the oldest first. */
  const queued = new Map<string, string>()
  /** What earlier runs have queued and is still there. Unknown until the queue is resumed. */
  let leftOver: Set<string> | undefined
  /** What failed because nothing could be reached, and is tried again as soon as anything can. */
  let cutOff = new Set<string>()
  const wakeups = createWakeups(serverTimeNow, () => void sendDue())
  let ticking: ReturnType<typeof setInterval> | undefined
  let generation = 0

  /** Tells whether the outbox still runs, and on the same database. */
  function watch(db: Db): () => boolean {
    const started = generation
    return () => generation === started && store.current() === db
  }

  function begin(msgId: string, db: Db | null, earlyFor?: number): void {
    inFlight.set(msgId, { db, earlyFor, end: Promise.withResolvers() })
  }

  function end(msgId: string, waitsBecause?: string): void {
    inFlight.get(msgId)?.end.resolve(waitsBecause)
    inFlight.delete(msgId)
  }

  async function remove(db: Db | null, msgId: string): Promise<void> {
    queued.delete(msgId)
    leftOver?.delete(msgId)
    cutOff.delete(msgId)
    if (db) await store.remove(db, msgId)
  }

  async function giveUp(db: Db | null, convId: string, msgId: string, reason: string) {
    await remove(db, msgId).catch(logFailure)
    messages.markFailed(convId, msgId, reason)
    return false
  }

  /** Answers whether the text stays in the queue. */
  async function putOff(convId: string, msgId: string, reason: string): Promise<boolean> {
    const db = store.current()
    if (!db || isPermanent(reason)) return giveUp(db, convId, msgId, reason)
    if (!connected() || isOutage(reason)) cutOff.add(msgId)
    const isCurrent = watch(db)
    const earlyFor = inFlight.get(msgId)?.earlyFor
    if (earlyFor !== undefined) {
      await store.hold(db, msgId, earlyFor).catch(logFailure)
      if (isCurrent()) wakeups.schedule(msgId, earlyFor)
      return true
    }
    const row = await store.holdInfo(db, msgId).catch(logFailure)

    if (isAwaitingGroupKey(reason)) {
      const now = serverTimeNow()
      if (!row || now - row.createdAt >= KEY_WAIT_CAP_MS) {
        const waited = `group key not ready after ${KEY_WAIT_CAP_MS / 60_000}min wait`
        return giveUp(db, convId, msgId, waited)
      }
      await store.hold(db, msgId, now + KEY_WAIT_POLL_MS).catch(logFailure)
      const seconds = KEY_WAIT_POLL_MS / 1000
      console.log(`[outbox] ${msgId} 群钥未就绪,挂起等钥(不计重试,${seconds}s 后再试):`, reason)
      return true
    }

    const wait = row ? backoffMs(row.retry) : undefined
    if (!row || wait === undefined) return giveUp(db, convId, msgId, reason)
    const nextAt = serverTimeNow() + wait
    try {
      await store.bump(db, msgId, nextAt)
    } catch (error) {
      logFailure(error)
      return true
    }
    if (isCurrent()) wakeups.schedule(msgId, nextAt)
    console.warn(`[outbox] ${msgId} 第 ${row.retry + 1} 次失败,${wait / 1000}s 后重试:`, reason)
    return true
  }

  async function fail(convId: string, msgId: string, reason: string): Promise<void> {
    end(msgId, (await putOff(convId, msgId, reason)) ? reason : undefined)
  }

  /** A file is never sent from here: its row goes, and the number moves to the message. */
  async function handOver(db: Db, { id, convId, sentSeq }: OutboxItem): Promise<void> {
    const message = media.message(convId, id)
    if (message && sentSeq !== undefined) {
      const seq = message.mediaSendSeq ?? sentSeq
      await media.persistSequence(db, convId, message, seq)
      media.applySequence(convId, id, seq)
    }
    await remove(db, id)
    wakeups.cancel(id)
    end(id)
    if (message?.status === 'sending' && !media.inFlight(convId, id)) {
      messages.markFailed(convId, id, LEFT_BEHIND)
    }
  }

  async function sendAgain(db: Db, item: OutboxItem, earlyFor?: number): Promise<void> {
    const { id, convId, payload } = item
    if (inFlight.has(id)) return // so is a file, for as long as it has its place among the texts
    if (media.isMediaPayload(media.message(convId, id)?.text ?? payload.text)) {
      return handOver(db, item)
    }
    if (!messages.conversations().some((conversation) => conversation.id === convId)) {
      console.warn(`[outbox] 会话已不存在,丢弃 ${id}`)
      return remove(db, id)
    }
    begin(id, db, earlyFor)
    // Nobody waits: the next text may go to somebody who can be reached.
    // An attempt that breaks off must end too, or the texts behind it would wait for good.
    messages.resend(item).catch((error) => fail(convId, id, messageOf(error)))
  }

  /** `early`: what need not wait until it is due. */
  async function sendDue(early: ReadonlySet<string> = new Set()): Promise<void> {
    const db = store.current()
    if (!db) return
    const isCurrent = watch(db)
    const now = serverTimeNow()
    for (const item of (await store.due(db, now, early).catch(logFailure)) ?? []) {
      if (!isCurrent()) return
      const isEarly = item.nextAt > now && item.nextAt <= now + LONGEST_WAIT_MS
      await sendAgain(db, item, isEarly ? item.nextAt : undefined).catch(logFailure)
    }
  }

  /** Also tries what was cut off. The wakeups do without that: an outage brings one for each failure. */
  async function tick(): Promise<void> {
    let early = new Set<string>()
    if (connected()) [early, cutOff] = [cutOff, early]
    await sendDue(early)
  }

  /** A text that waits is tried now, beside its own attempts, and asks for its turn in the same way. */
  async function sendEarlier(db: Db, msgId: string): Promise<void> {
    const isCurrent = watch(db)
    for (let passed: string | undefined; ; ) {
      const earlier = await store.before(db, msgId).catch(logFailure)
      // The same one again has left, and only its row could not be deleted.
      if (!earlier || earlier.id === passed) return
      if (!isCurrent()) throw new Error(STOPPED)
      const early = earlier.nextAt > serverTimeNow() ? earlier.nextAt : undefined
      const sending = sendAgain(db, earlier, early).catch(logFailure)
      const [reason] = await Promise.all([inFlight.get(earlier.id)?.end.promise, sending])
      if (reason !== undefined) throw new Error(reason)
      passed = earlier.id
    }
  }

  return {
    fail,
    tick,
    /** Until it has left, has failed or was deleted by itself. */
    isOnItsWay: (msgId: string): boolean => inFlight.has(msgId),

    /** For whoever knows that something can be reached again: the next tick may be seconds away. */
    async sendCutOff(): Promise<void> {
      if (cutOff.size > 0) await tick()
    },

    /**
     * No text overtakes an earlier one of its conversation: completes when those have left or were
     * given up, and fails while they cannot leave. Nothing for a text that is known to be the first.
     */
    turnOf(convId: string, msgId: string): Promise<void> | undefined {
      const db = store.current()
      const [first] = [...queued].find(([, of]) => of === convId) ?? []
      const isFirst = first === msgId && leftOver?.size === 0
      return db && !isFirst ? sendEarlier(db, msgId) : undefined
    },

    get generation() {
      return generation
    },

    enqueue(convId: string, msgId: string, text: string): void {
      const db = store.current()
      // A text that is sent again from here has its place, which may be that of an earlier run.
      if (!inFlight.has(msgId)) {
        begin(msgId, db)
        queued.set(msgId, convId)
      }
      if (!db) return
      const payload = encodeOutboxPayload({ msgId, text })
      const nextAt = serverTimeNow() + (backoffMs(0) ?? 0)
      const stored = store.enqueue(db, { id: msgId, convId, payload, nextAt })
      stored.catch(logFailure)
      const attempt = inFlight.get(msgId)
      if (attempt) attempt.stored = stored
    },

    /**
     * Runs before the text leaves: sent again under its number, it is seen once, even if the program
     * ends before anybody can tell whether it arrived.
     */
    async rememberSeq(msgId: string, seq: number): Promise<void> {
      const db = store.current()
      const queue = inFlight.get(msgId)?.db
      if (queue && queue !== db)
        throw new Error('account library not open: cannot store the number')
      // Without its row a text has no place among those that wait, and may be ahead of its turn.
      if (db) await Promise.all([inFlight.get(msgId)?.stored, store.rememberSeq(db, msgId, seq)])
    },

    /**
     * The text has left, or is not to leave. Until its message is written it stays queued: what is on
     * the disk would otherwise look as if it had never been sent.
     */
    done(msgId: string, written?: Promise<void>): void {
      wakeups.cancel(msgId)
      const forget = () => {
        remove(store.current(), msgId).catch(logFailure)
        end(msgId)
      }
      if (written === undefined) {
        forget()
        return
      }
      queued.delete(msgId)
      inFlight.get(msgId)?.end.resolve(undefined)
      void written.then(forget)
    },

    /** The texts that waited for the group's key can go now. */
    async flushForGroup(groupId: string): Promise<void> {
      const db = store.current()
      const convId = messages.conversationIdForGroup(groupId)
      if (!db || !convId) return
      await store.markConversationDue(db, convId).catch(logFailure)
      await tick()
    },

    async resume(): Promise<void> {
      const db = store.current()
      if (!db) return
      const isCurrent = watch(db)
      const stored = (await store.ids(db).catch(logFailure)) ?? new Set()
      if (!isCurrent()) return
      leftOver = new Set([...stored].filter((id) => !queued.has(id)))
      cutOff = new Set(stored) // nobody knows any more why it waits
      for (const { id: convId, messages: rows } of messages.conversations()) {
        for (const { id, status, text } of rows) {
          if (status !== 'sending' || inFlight.has(id)) continue
          if (stored.has(id) && !media.isMediaPayload(text)) continue
          if (media.inFlight(convId, id)) continue // begun since the start
          console.warn('[outbox] 上次退出时卡在发送中,落失败:', id)
          messages.markFailed(convId, id, LEFT_BEHIND)
        }
      }
      await tick()
      if (isCurrent()) ticking ??= setInterval(() => void tick(), OUTBOX_TICK_MS)
    },

    stop(): void {
      generation++
      for (const attempt of inFlight.values()) attempt.end.resolve(STOPPED)
      media.stopAll()
      wakeups.clear()
      clearInterval(ticking)
      ticking = undefined
    },
  }
}
