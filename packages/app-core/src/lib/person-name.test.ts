/*
 * Covers the order of preference: missing, null and blank names give way to the next, and a
 * username gains an @.
 */
import { expect, it } from 'vitest'
import { personName } from './person-name.ts'

it.each([
  [{ remark: ' Bob ', nickname: 'bobby' }, 'Bob'],
  [{ remark: '  ', nickname: 'bobby', username: 'b' }, 'bobby'],
  [{ nickname: null, username: ' b ' }, '@b'],
  [{ username: ' ' }, 'somebody'],
])('calls %j by the nearest name', (person, name) => {
  expect(personName(person, 'somebody')).toBe(name)
})
