/*
 * Checks that an event reaches the remaining listeners after one of them has thrown and removed
 * another.
 */
import { expect, it } from 'vitest'
import { createListeners } from './listeners.ts'

it('tells the others too when a listener fails or leaves', () => {
  const failures: unknown[] = []
  const heard: string[] = []
  const listeners = createListeners<[string]>((error) => failures.push(error))
  listeners.add((event) => {
    heard.push(`first ${event}`)
    removeSecond()
    throw new Error('first')
  })
  const removeSecond = listeners.add((event) => heard.push(`second ${event}`))
  listeners.add((event) => heard.push(`third ${event}`))

  // The second is removed before its turn, so it hears nothing, although it was listening when the
  // event began.
  listeners.emit('a')

  expect(heard).toEqual(['first a', 'third a'])
  expect(failures).toEqual([new Error('first')])
})
