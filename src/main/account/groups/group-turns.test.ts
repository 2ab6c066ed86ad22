import { expect, it } from 'vitest'
import { createGroupTurns } from './group-turns.ts'

it('edits a group alone: after the refresh that runs, before the next, and no two at a time', async () => {
  const turns = createGroupTurns()
  const steps: string[] = []
  const [first, editing] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let reads = 0
  const { refresh } = turns.refreshing(async () => {
    const read = ++reads
    steps.push(`read ${read}`)
    if (read === 1) await first.promise
    steps.push(`end ${read}`)
  })

  const [one, shared] = [refresh('g'), refresh('g')]
  const left = new AbortController()
  const given = turns.edit('g', async () => steps.push('given up'), left.signal)
  left.abort(new Error('given up'))
  await expect(given).rejects.toThrow('given up')
  const { signal } = new AbortController()
  const edit = turns.edit(
    'g',
    async () => {
      steps.push('edit')
      await editing.promise
    },
    signal,
  )
  await expect(turns.edit('g', async () => {}, signal)).rejects.toThrow('ERR_BUSY')
  first.resolve()
  await Promise.all([one, shared])
  const later = refresh('g')
  editing.resolve()
  await Promise.all([edit, later, turns.edited()])
  expect(steps).toEqual(['read 1', 'end 1', 'edit', 'read 2', 'end 2'])
})
