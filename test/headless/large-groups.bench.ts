import type { BenchRow } from '../../tools/bench/compare.ts'
import { groupRows, openFarNetwork } from './far-away.ts'

export default async function largeGroups(): Promise<BenchRow[]> {
  const far = await openFarNetwork()
  const rows = await groupRows(far, 480, { making: 170, removing: 80 }, 1)
  await far.net.close()
  return rows
}
