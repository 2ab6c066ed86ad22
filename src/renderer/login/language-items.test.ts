/*
 * Pins what the language search accepts: both names of an entry, any letter case, full-width
 * letters and outer blanks, with an empty list where nothing fits.
 */
import { loginText } from '@quorl/ui-shared/i18n'
import { expect, it } from 'vitest'
import { filterLanguageItems, languagePickerItems } from './language-items.ts'

const items = languagePickerItems('en', loginText('en').language)

it.each([
  ['its own name', ' DEUT ', ['de']],
  ['its name in the language of the page', 'german', ['de']],
  ['full-width letters', 'Ｇｅｒｍａｎ', ['de']],
  ['what follows the system', 'automatic', ['system']],
  ['nothing that there is', 'klingon', []],
])('finds a language by %s', (_, query, codes) => {
  expect(filterLanguageItems(items, query).map(({ code }) => code)).toEqual(codes)
})

it('shows all of them for a blank search', () => {
  // A blank query trims to an empty string, which each name includes: 18 locales and the system
  // entry make 19.
  expect(filterLanguageItems(items, '  ')).toHaveLength(19)
})
