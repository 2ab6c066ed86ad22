import { asHex, asList, asRecord, didKey, type JsonRecord } from '../lib/index.ts'
import { ServiceError } from './http/index.ts'

export const BATCH_LIMIT = 500

export interface BatchQuestion {
  /** Begins the warning about an answer that is out of place. */
  readonly label: string
  /** Where an answer names its account. */
  readonly member: string
  /** Thrown when the store cannot answer about many at once. */
  readonly Unavailable: new () => Error
  /** Asks about these accounts, given by their hex. */
  send(hexes: readonly string[]): Promise<JsonRecord>
}

/**
 * What one store answers about many accounts, by their hex. Only what stands in the place of the
 * account that was asked about counts.
 */
export async function askAboutMany(
  dids: readonly string[],
  { label, member, Unavailable, send }: BatchQuestion,
): Promise<Map<string, JsonRecord>> {
  const hexes = [...new Set(dids.map((did) => didKey(did.trim())).filter(Boolean))]
  if (hexes.length === 0) return new Map()
  if (hexes.length > BATCH_LIMIT) throw new ServiceError('ERR_BATCH_TOO_LARGE')

  const { views } = await send(hexes).catch((error) => {
    throw error instanceof ServiceError && error.status === 404 ? new Unavailable() : error
  })
  const answers = new Map<string, JsonRecord>()
  for (const [index, value] of asList(views).entries()) {
    const view = asRecord(value)
    const [expected = '', received] = [hexes[index], asHex(view[member])]
    if (received === expected) answers.set(expected, view)
    else {
      const [wanted, got] = [expected, received].map((hex) => hex.slice(0, 8))
      console.warn(`${label}第${index + 1}项与请求不同序,已丢弃(期望${wanted}得${got})`)
    }
  }
  return answers
}
