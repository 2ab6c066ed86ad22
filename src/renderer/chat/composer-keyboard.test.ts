import { expect, it } from 'vitest'
import { composerKeyAction } from './composer-keyboard.ts'

const ENTER = { key: 'Enter', keyCode: 13, shiftKey: false, repeat: false, isComposing: false }

it.each([
  ['Enter', {}, true, 'submit'],
  ['Enter with nothing to send', {}, false, 'block'],
  ['Enter that is held down', { repeat: true }, true, 'block'],
  ['Shift and Enter', { shiftKey: true }, true, 'native'],
  ['Enter that picks a candidate', { isComposing: true }, true, 'native'],
  ['Enter that an input method has taken', { keyCode: 229 }, true, 'native'],
  ['a letter', { key: 'a', keyCode: 65 }, true, 'native'],
])('decides about %s', (_, key, canSubmit, action) => {
  expect(composerKeyAction({ ...ENTER, ...key }, canSubmit)).toBe(action)
})
