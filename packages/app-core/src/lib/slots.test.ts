/*
 * Gives four tasks, settled by hand, to two slots and follows in `begun` which of them have
 * started.
 */
import { expect, it, vi } from 'vitest'
import { createSlots } from './index.ts'

it('gives the place of a task to the next one that waits, also after a failure', async () => {
  const inSlot = createSlots(2)
  const begun: number[] = []
  const tasks = Array.from({ length: 4 }, () => Promise.withResolvers<void>())
  const done = tasks.map(({ promise }, index) =>
    inSlot(() => {
      begun.push(index)
      return promise
    }),
  )
  // A task that finds a free slot is called at once, with no await before it, so this holds
  // synchronously.
  expect(begun).toEqual([0, 1])

  tasks[1].reject(new Error('no'))
  await expect(done[1]).rejects.toThrow('no')
  await vi.waitFor(() => expect(begun).toEqual([0, 1, 2]))
  for (const { resolve } of tasks) resolve()
  await Promise.all([done[0], done[2], done[3]])
  expect(await inSlot(() => 'free again')).toBe('free again')
})
