/*
 * Drives five overlapping sections through one lock and reads the order from a shared log, to show
 * that none overlap, high ones overtake and a failure does not block the rest.
 */
import { expect, it } from 'vitest'
import { createSessionLock } from './session-lock.ts'

it('runs one section at a time, those that somebody watches first, and survives failures', async () => {
  const withSessionLock = createSessionLock()
  const order: string[] = []
  const { promise: opened, resolve: open } = Promise.withResolvers<void>()
  const section = (name: string, priority?: 'high') =>
    withSessionLock(
      async () => {
        order.push(`${name} in`)
        await opened
        order.push(`${name} out`)
        if (name === 'b') throw new Error('b')
      },
      { priority },
    )

  const sections = [
    section('a'),
    section('b'),
    section('c'),
    section('d', 'high'),
    section('e', 'high'),
  ]
  // The first section enters in the call itself, as nothing is awaited while the lock is free.
  expect(order).toEqual(['a in'])
  open()
  const outcomes = await Promise.allSettled(sections)

  // While a runs, b and c queue as normal, d and e as high.
  expect(order).toEqual(['a', 'd', 'e', 'b', 'c'].flatMap((name) => [`${name} in`, `${name} out`]))
  expect(outcomes.map(({ status }) => status)).toEqual(
    ['a', 'b', 'c', 'd', 'e'].map((name) => (name === 'b' ? 'rejected' : 'fulfilled')),
  )
})
