/*
 * Checks that two sends to one peer publish in the order of their calls, though the first is slow
 * and a send that never takes its turn comes between them.
 */
import { expect, it } from 'vitest'
import { createSendTurns } from './send-turns.ts'

it.each([
  ['a call signal, which does not wait', async () => {}],
  ['a send that fails before its turn', () => Promise.reject(new Error('ERR_NETWORK'))],
])('keeps two texts in order with something between them: %s', async (_, between) => {
  const inTurn = createSendTurns()
  const published: string[] = []
  const text = (name: string, prepared?: Promise<void>) =>
    inTurn('bob', async (awaitTurn) => {
      await prepared
      await awaitTurn()
      published.push(name)
    })
  const { promise: slow, resolve: answer } = Promise.withResolvers<void>()

  const first = text('first', slow)
  await inTurn('bob', between).catch(() => {})
  const second = text('second')
  // Gives the second text time to run ahead while the first is still held; if the send between had
  // freed the turn, 'second' would be pushed first.
  await new Promise(setImmediate)
  answer()
  await Promise.all([first, second])
  expect(published).toEqual(['first', 'second'])
})
