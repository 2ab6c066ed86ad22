import { expect, it } from 'vitest'
import { type MenuAnchor, placeMenu } from './place-menu.ts'

const menu = { width: 202, height: 300 }
const point = (x: number, y: number, more = {}): MenuAnchor => ({ kind: 'point', x, y, ...more })
const rect = (left: number, top: number, more = {}): MenuAnchor => ({
  kind: 'rect',
  left,
  top,
  right: left + 32,
  bottom: top + 32,
  ...more,
})

it.each<[string, MenuAnchor, number, number]>([
  ['where the point is', point(100, 100), 100, 100],
  ['on the other side of a point at the end', point(900, 700), 698, 400],
  ['above and left of the point', point(900, 700, { align: 'right', vertical: 'above' }), 698, 400],
  ['but not out of sight', point(100, 200, { align: 'right', vertical: 'above' }), 100, 200],
  ['below a button', rect(100, 100), 100, 132],
  ['above one at the bottom, flush with its end', rect(900, 700), 730, 400],
  ['flush with the end when asked', rect(500, 100, { align: 'right' }), 330, 132],
  ['flush with the start where that has no room', rect(10, 100, { align: 'right' }), 10, 132],
])('opens %s', (_, anchor, left, top) => {
  expect(placeMenu(anchor, menu, { width: 1000, height: 800 })).toMatchObject({ left, top })
})

it('stays in a window that is too small for it', () => {
  expect(placeMenu(point(50, 200), menu, { width: 150, height: 250 })).toEqual({
    left: 0,
    top: 0,
    maxWidth: 150,
    maxHeight: 250,
  })
})

it.each([
  ['a point that is none', point(Number.NaN, 0), menu],
  ['a size below zero', point(0, 0), { width: -1, height: 0 }],
])('refuses %s', (_, anchor, size) => {
  expect(() => placeMenu(anchor, size, menu)).toThrow('ERR_MENU_GEOMETRY')
})
