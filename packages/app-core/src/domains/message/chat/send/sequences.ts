import { createSerialQueue } from '../../../../lib/index.ts'
import type { MessageDeps } from '../dependencies.ts'

const keyOf = (senderHex: string): string => `chat.seq.v1.${senderHex}`

/** Anybody can make up a number: so many messages it takes at least to come near the last one. */
const STEP_MAX = 100_000

export type Sequences = ReturnType<typeof createSequences>

/**
 * The numbers that name a sender's messages, from 1 on. Peers drop a number that they have seen, so
 * none is given out before it is stored, and none at all while the last one cannot be read.
 */
export function createSequences({ chatKv }: Pick<MessageDeps, 'chatKv'>) {
  const last = new Map<string, number>()
  const inTurn = createSerialQueue()

  async function readLast(key: string): Promise<number> {
    const stored = await chatKv().get(key)
    if (stored === null) return 0
    if (typeof stored === 'number') return stored
    throw new TypeError('the last message number is damaged')
  }

  async function save(key: string, seq: number): Promise<void> {
    const store = () => chatKv().set(key, seq)
    await store().catch(store)
    last.set(key, seq)
  }

  const lastOf = async (key: string): Promise<number> => last.get(key) ?? (await readLast(key))

  return {
    /** A sender is a device, or in a privacy group a signing key, in hex. */
    nextSeq: (senderHex: string): Promise<number> =>
      inTurn(async () => {
        const key = keyOf(senderHex)
        const seq = (await lastOf(key)) + 1
        await save(key, seq)
        return seq
      }),

    /**
     * The network has a message of this sender with the number `seq`. Where that was sent after the
     * copy was made from which this disk was put back, the next one goes on behind it.
     */
    noteSent: (senderHex: string, seq: number): Promise<void> =>
      inTurn(async () => {
        const key = keyOf(senderHex)
        const before = await lastOf(key)
        if (seq > before) await save(key, Math.min(seq, before + STEP_MAX))
      }),
  }
}
