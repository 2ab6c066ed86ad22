import { didKey, mapConcurrent } from '../../../lib/index.ts'

/** How many stores are looked up at once. Each lookup that nobody knows yet takes a connection. */
const LOOKUPS = 32

export interface StoreQuestion<Answer> {
  /** How many one request can be about. */
  readonly limit: number
  /** How many requests about single accounts may be on their way at once. */
  readonly concurrency: number
  resolveStoreForDid(did: string): Promise<string>
  /** Of accounts that this store holds, by their hex. */
  askMany(base: string, dids: readonly string[]): Promise<ReadonlyMap<string, Answer>>
  /** The store is too old to answer about many at once. */
  isTooOld(error: unknown): boolean
  askOne(did: string): Promise<Answer | undefined>
}

/**
 * What the stores say of many accounts, by their hex: one request for each store where it can be.
 * Whatever fails has no answer.
 */
export async function askStores<Answer>(
  dids: readonly string[],
  question: StoreQuestion<Answer>,
): Promise<Map<string, Answer>> {
  const { limit, concurrency, resolveStoreForDid, askMany, isTooOld, askOne } = question
  const answers = new Map<string, Answer>()
  const alone: string[] = []
  const shards = new Map<string, string[]>()

  async function sort(did: string): Promise<void> {
    const base = await resolveStoreForDid(did).catch(() => '')
    const shard = base === '' ? alone : (shards.get(base) ?? [])
    if (base !== '') shards.set(base, shard)
    shard.push(did)
  }

  async function askShard([base, shard]: [string, string[]]): Promise<void> {
    for (let start = 0; start < shard.length; start += limit) {
      const chunk = shard.slice(start, start + limit)
      try {
        for (const [hex, answer] of await askMany(base, chunk)) answers.set(hex, answer)
      } catch (error) {
        if (isTooOld(error)) alone.push(...chunk)
      }
    }
  }

  async function askAlone(did: string): Promise<void> {
    const answer = await askOne(did).catch(() => undefined)
    if (answer !== undefined) answers.set(didKey(did), answer)
  }

  await mapConcurrent(dids, LOOKUPS, sort)
  await Promise.all([...shards].map(askShard))
  await mapConcurrent(alone, concurrency, askAlone)
  return answers
}
