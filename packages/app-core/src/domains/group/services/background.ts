import { messageOf } from '../../../lib/index.ts'

/** For what nobody waits for: its failure is only logged. */
export function inBackground(area: string, work: () => unknown): void {
  const started = async () => work()
  started().catch((error) => console.warn(`[${area}]`, messageOf(error)))
}
