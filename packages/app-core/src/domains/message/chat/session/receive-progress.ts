import { asRecord, type JsonRecord, messageOf } from '../../../../lib/index.ts'
import type { Kv } from '../../../../storage/index.ts'
import { progressNamespaces } from './storage-keys.ts'

/** Stands among the chains: up to this number, messages came before chains were kept. */
const CUTOFF_KEY = '#cut'
const MAX_CHAINS = 8

/** The next expected message of each of a device's ratchet chains, in the order they were first seen. */
type ChainProgress = Readonly<Record<string, number>>

const isNumber = (value: unknown): value is number => typeof value === 'number'

const onlyNumbers = (record: JsonRecord): ChainProgress =>
  Object.fromEntries(
    Object.entries(record).filter((entry): entry is [string, number] => isNumber(entry[1])),
  )

/**
 * How far each of a peer's devices has been received. Whoever reads too little here is offered
 * messages again, which does no harm, so failures stay inside.
 */
export function createReceiveProgress(
  kv: Pick<Kv, 'get' | 'set'>,
  keyFor: (namespace: string, peer: string, device: string) => string,
) {
  const { chain: chains, sequence } = progressNamespaces

  const readChains = async (peer: string, device: string): Promise<ChainProgress> =>
    onlyNumbers(asRecord(await kv.get(keyFor(chains, peer, device))))

  async function readPeerSeq(peer: string, device: string): Promise<number | undefined> {
    const seq = await kv.get(keyFor(sequence, peer, device))
    return isNumber(seq) ? seq : undefined
  }

  /** Answers nothing where the work failed. */
  async function quietly<T>(work: () => Promise<T>): Promise<T | undefined> {
    try {
      return await work()
    } catch (error) {
      console.warn('[session] receive progress:', messageOf(error))
    }
  }

  return {
    loadChainProgress: async (peer: string, device: string): Promise<ChainProgress> =>
      (await quietly(() => readChains(peer, device))) ?? {},

    saveChainProgress: (peer: string, device: string, chain: string, nextN: number) =>
      quietly(async () => {
        // What cannot be read is not replaced: the other chains stand there.
        const next = { ...(await readChains(peer, device)), [chain]: nextN }
        const oldest = Object.keys(next).filter((name) => name !== CUTOFF_KEY)
        const dropped = new Set(oldest.slice(0, -MAX_CHAINS))
        const kept = Object.entries(next).filter(([name]) => !dropped.has(name))
        await kv.set(keyFor(chains, peer, device), Object.fromEntries(kept))
      }),

    /** Fixed at the first call, and only for a device of which no chain has been kept yet. */
    migrationCutoff: (peer: string, device: string): Promise<number | undefined> =>
      quietly(async () => {
        const known = await readChains(peer, device)
        if (Object.keys(known).length > 0) return known[CUTOFF_KEY]
        const cutoff = await readPeerSeq(peer, device)
        if (cutoff === undefined) return
        await kv.set(keyFor(chains, peer, device), { [CUTOFF_KEY]: cutoff })
        return cutoff
      }),

    /** The highest number of the device whose message has reached the conversation. */
    loadPeerSeq: (peer: string, device: string) => quietly(() => readPeerSeq(peer, device)),
    /** `loadPeerSeq` for callers that must know whether it could be read. */
    readPeerSeq,
    savePeerSeq: (peer: string, device: string, seq: number) =>
      quietly(() => kv.set(keyFor(sequence, peer, device), seq)),
  }
}
