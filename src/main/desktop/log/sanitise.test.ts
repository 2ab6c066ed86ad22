import { expect, it } from 'vitest'
import { sanitise } from './sanitise.ts'

const jwt = `eyJ${'a'.repeat(9)}.${'b'.repeat(8)}.c-`

it.each([
  ['refreshToken', 5, '***'],
  ['private-key', 'x', '***'],
  ['URL', 'x', '***'],
  ['ikSk', 'x', '***'],
  ['TASk', 'x', 'x'],
  ['urlPath', 'x', 'x'],
  ['token', null, null],
  ['list', [1], [1]],
  ['note', 'sent bearer  abc.D-e/f= to', 'sent Bearer *** to'],
  ['note', `got ${jwt} back`, 'got eyJ*** back'],
  ['note', 'sig=a;key="b" monkey=c ?Token=d&page=2', 'sig=***;key="b" monkey=c ?Token=***&page=2'],
  ['note', '{"myPrivateKey" : "a\\"b","n":"c"}', '{"myPrivateKey" : "***","n":"c"}'],
  ['note', 'at quorl-avatar://ab/user/1?x done', 'at <local resource> done'],
  ['note', 'x'.repeat(5000), 'x'.repeat(2000)],
])('keeps of %s: %j only what may be read', (name, value, kept) => {
  expect(sanitise(name, value)).toEqual(kept)
})
