/*
 * Checks where the card lands for both origins, when there is room and when the window forces it
 * elsewhere.
 */
import { expect, it } from 'vitest'
import { placePopover } from './place-popover.ts'

const avatar = (left: number, top: number) => ({ left, top, right: left + 36, bottom: top + 36 })
const card = { width: 340, height: 400 }
const window = { width: 960, height: 600 }

// Flush at the edge: 900 + 16 + 340 passes 960, so the card ends with the picture, at 936 - 340 =
// 596. Lowest top: 600 - 400 = 200.
it.each([
  ['below the header', 'conversation', avatar(360, 46), window, [376, 81]],
  ['flush with a picture at the edge', 'conversation', avatar(900, 46), window, [596, 81]],
  ['beside an author', 'message-author', avatar(360, 150), window, [406, 150]],
  ['on the other side', 'message-author', avatar(900, 150), window, [550, 150]],
  ['no lower than the window', 'message-author', avatar(360, 550), window, [406, 200]],
  [
    'in a window that is too small',
    'conversation',
    avatar(9, 9),
    { width: 300, height: 300 },
    [0, 0],
  ],
] as const)('puts the card %s', (_, origin, anchor, window, [left, top]) => {
  expect(placePopover(origin, anchor, card, window)).toEqual({ left, top })
})
