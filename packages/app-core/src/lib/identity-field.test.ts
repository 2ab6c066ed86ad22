/*
 * Checks that a field is limited in characters as readers count them, and that an edit which is
 * too long loses what was put in.
 */
import { expect, it } from 'vitest'
import { limitIdentityField, limitIdentityFieldEdit } from './identity-field.ts'

const FAMILY = '👩‍👩‍👧'

// With a limit of 4, "aXYZbc" shares the ending "bc" with "abc". That ending stays, and the two
// places left go to "aX".
it.each([
  ['what fits stays', 'abc', 'abcd', 'abcd'],
  ['what is typed at the end is cut', 'abcd', 'abcdef', 'abcd'],
  ['what is put in between is cut, and not the end', 'abc', 'aXYZbc', 'aXbc'],
  ['what stands in for a part is cut', 'abcd', 'aXYZd', 'aXYd'],
  ['a text that was too long comes into its limits', 'abcdef', 'abcdefg', 'abcd'],
  [
    'an emoji counts once and stays whole',
    'ab',
    `ab${FAMILY}${FAMILY}${FAMILY}`,
    `ab${FAMILY}${FAMILY}`,
  ],
])('limits an edit: %s', (_, previous, next, limited) => {
  expect(limitIdentityFieldEdit(previous, next, 4)).toBe(limited)
})

it('limits a text by what its readers count', () => {
  expect(limitIdentityField(`${FAMILY}bcde`, 4)).toBe(`${FAMILY}bcd`)
})
