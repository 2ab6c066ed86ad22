/*
 * Checks that text is split into what readers see as characters, wherever the splitter's windows
 * end, and that the chat limit counts these characters.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { exceedsChatTextLimit, splitGraphemes } from './graphemes.ts'

const family = '👨‍👩‍👧‍👦'

it.each([
  ['families', family],
  ['flags', '🇩🇪'],
  ['skin tones', '👍🏽'],
  ['accents', 'e\u0301'],
  ['line ends', '\r\n'],
  ['one accent after another', `e${'\u0301'.repeat(3000)}`],
])('keeps characters whole in a long text: %s', (_, character) => {
  // Shifted by one at a time, so that every place in a character meets the end of a window.
  for (let shift = 0; shift < 12; shift++) {
    // About 5000 code units span several windows of 1024. The accented letter has 3001 of its own,
    // so its window must double twice, to 4096, before one comes out whole.
    const count = Math.ceil(5000 / character.length)
    const characters = [...'a'.repeat(shift), ...Array<string>(count).fill(character)]
    expect([...splitGraphemes(characters.join(''))]).toEqual(characters)
  }
})

it.each([
  ['', false],
  ['a'.repeat(20_000), false],
  ['a'.repeat(20_001), true],
  [family.repeat(20_000), false],
  [family.repeat(20_001), true],
])('counts characters as readers do', (text, exceeds) => {
  expect(exceedsChatTextLimit(text)).toBe(exceeds)
})

it('hands the segmenter a long text in small pieces, and one below the limit not at all', () => {
  const segment = vi.spyOn(Intl.Segmenter.prototype, 'segment')
  onTestFinished(() => segment.mockRestore())

  // These are 11,000 code units. A text never has more characters than code units, so its length
  // alone settles the answer.
  exceedsChatTextLimit(family.repeat(1000))
  expect(segment).not.toHaveBeenCalled()

  expect(exceedsChatTextLimit(family.repeat(20_001))).toBe(true)
  // A window has 1024 code units, or 1025 where it would end inside a surrogate pair; one that had
  // doubled would break this bound.
  expect(Math.max(...segment.mock.calls.map(([piece]) => piece.length))).toBeLessThan(2000)
})
