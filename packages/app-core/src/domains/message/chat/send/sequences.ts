import { createSerialQueue } from '../../../../lib/index.ts'
import type { MessageDeps } from '../dependencies.ts'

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

  return {
    /** A sender is a device, or in a privacy group a signing key, in hex. */
    nextSeq: (senderHex: string): Promise<number> =>
      inTurn(async () => {
        const key = `chat.seq.v1.${senderHex}`
        const seq = (last.get(key) ?? (await readLast(key))) + 1
        const store = () => chatKv().set(key, seq)
        await store().catch(store)
        last.set(key, seq)
        return seq
      }),
  }
}
