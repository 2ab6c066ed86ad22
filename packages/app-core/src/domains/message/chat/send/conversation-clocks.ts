import {
  asNumber,
  asRecord,
  type HlcValue,
  hlcReceive,
  hlcSendLocal,
  MAX_OFFSET_MS,
  messageOf,
} from '../../../../lib/index.ts'
import type { MessageDeps } from '../dependencies.ts'

const SAVE_AFTER_MS = 200
const START: HlcValue = { l: 0, c: 0 }

const keyOf = (addressHex: string): string => `chat.hlc.v1.${addressHex}`

export type ConversationClocks = ReturnType<typeof createConversationClocks>

/**
 * One hybrid clock for each conversation, by its address in hex. Receiving never waits for the
 * storage: a page of messages moves a clock fifty times and saves it once.
 */
export function createConversationClocks({ chatKv }: Pick<MessageDeps, 'chatKv'>) {
  const clocks = new Map<string, Promise<HlcValue>>()
  const unsaved = new Map<string, HlcValue>()
  let timer: ReturnType<typeof setTimeout> | undefined

  async function read(addressHex: string): Promise<HlcValue> {
    try {
      const { l, c } = asRecord(await chatKv().get(keyOf(addressHex)))
      return { l: asNumber(l), c: asNumber(c) }
    } catch (error) {
      console.warn('[clock] unreadable:', messageOf(error))
      return START
    }
  }

  async function saveOne(addressHex: string, clock: HlcValue): Promise<void> {
    try {
      await chatKv().set(keyOf(addressHex), clock)
    } catch (error) {
      console.warn('[clock] not saved:', messageOf(error))
    }
  }

  async function save(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const moved = [...unsaved]
    unsaved.clear()
    await Promise.all(moved.map((entry) => saveOne(...entry)))
  }

  /** Steps of one clock follow each other; one that fails leaves it as it was. */
  function step(
    addressHex: string,
    now: number,
    rule: (clock: HlcValue) => HlcValue,
  ): Promise<HlcValue> {
    const before = clocks.get(addressHex) ?? read(addressHex)
    const after = before.then((clock) => {
      // No step leaves a clock further ahead; one that is has followed a machine whose time was wrong.
      const next = rule(clock.l - now > MAX_OFFSET_MS ? START : clock)
      unsaved.set(addressHex, next)
      timer ??= setTimeout(save, SAVE_AFTER_MS)
      return next
    })
    clocks.set(
      addressHex,
      after.catch(() => before),
    )
    return after
  }

  return {
    /** `now` is the servers' time, here and below. */
    async advanceSendHlc(addressHex: string, now: number): Promise<HlcValue> {
      const next = await step(addressHex, now, (clock) => hlcSendLocal(clock, now))
      // Ahead of the time, only the stored clock keeps the next text behind this one after a crash.
      if (next.l > now) await save()
      return next
    },

    advanceRecvHlc: (addressHex: string, l: number, c: number, now: number): Promise<HlcValue> =>
      step(addressHex, now, (clock) => hlcReceive(clock, l, c, now)),

    /** Saves what still waits, for when the program ends. */
    close: save,
  }
}
