/*
 * Checks how a wished name becomes one that a file can be saved under: cleaned, kept off Windows
 * devices, cut to 255 bytes and numbered for copies.
 */
import { expect, it } from 'vitest'
import { fileSaveName } from './file-name.ts'

const family = '👨‍👩‍👧‍👦' // 25 bytes

// The ending is kept and the stem is cut. Eleven families and ".pdf" make 279 bytes; "….pdf" takes
// 7 of the 255, and of the 248 left nine families fill 225, where a tenth would need 250.
it.each([
  ['report.pdf', 'report.pdf'],
  ['a:b\tc/../d.txt', 'a_b_c_.._d.txt'],
  ['\ud800x\u007f 报告😀.pdf', '_x_ 报告😀.pdf'],
  ['..', 'fall_back'],
  ['  ', 'fall_back'],
  ['.profile', '.profile'],
  // Windows would open a device, or drop the dot.
  ['CON', '_CON'],
  ['nul.tar.gz', '_nul.tar.gz'],
  ['Com1 .txt', '_Com1 .txt'],
  ['console.txt', 'console.txt'],
  ['name.', 'name_'],
  // 255 bytes at most, cut between characters
  [`${'a'.repeat(300)}.pdf`, `${'a'.repeat(248)}….pdf`],
  [`${family.repeat(11)}.pdf`, `${family.repeat(9)}….pdf`],
  [`a.${'x'.repeat(251)}`, `a.${'x'.repeat(251)}`],
  [`nul.${'a'.repeat(300)}.pdf`, `_nul.${'a'.repeat(243)}….pdf`],
])('saves %j as %j', (name, saved) => {
  expect(fileSaveName(name, 'fall:back')).toBe(saved)
})

// The number goes before the extension and counts towards the limit: "… (2).pdf" is 11 bytes,
// which leaves 244 for the stem.
it.each([
  ['report.pdf', 'report (2).pdf'],
  ['.profile', '.profile (2)'],
  ['name.', 'name. (2)'],
  ['CON.txt', 'CON (2).txt'],
  [`${'a'.repeat(300)}.pdf`, `${'a'.repeat(244)}… (2).pdf`],
])('numbers the copies of %j', (name, saved) => {
  expect(fileSaveName(name, 'file', 2)).toBe(saved)
})

it('falls back to a plain name', () => {
  expect(['', '..', ' . '].map((fallback) => fileSaveName('', fallback))).toEqual(
    Array(3).fill('file'),
  )
})

// The extension alone is 252 bytes, and with the 3 of "…" nothing is left for the stem.
it('refuses what cannot be named', () => {
  expect(() => fileSaveName(`abcd.${'x'.repeat(251)}`, '')).toThrow('ERR_FILE_NAME_TOO_LONG')
  for (const sequence of [-1, 1.5, Number.NaN, 2 ** 53]) {
    expect(() => fileSaveName('a', '', sequence)).toThrow('ERR_FILE_NAME_SEQUENCE')
  }
})
