import { expect, it } from 'vitest'
import { createRecoveryGate } from './recovery-gate.ts'

it('lets a group ask once in a while, also where the clock was set back', async () => {
  let now = 1_000_000
  let runs = 0
  const gate = createRecoveryGate({ serverTimeNow: () => now }, 20_000)
  const runsAt = async (time: number) => {
    now = time
    await gate.run('group', async () => void runs++)
    return runs
  }
  expect(await runsAt(1_000_000)).toBe(1)
  expect(await runsAt(1_019_999)).toBe(1)
  expect(await runsAt(500_000)).toBe(2)
  expect(await runsAt(510_000)).toBe(2)
  expect(await runsAt(520_000)).toBe(3)
})
