/*
 * Checks which local ids yield a device and number: the last colon divides them, and the number
 * must be a safe integer above zero.
 */
import { expect, it } from 'vitest'
import { anchorFromLocalId } from './local-id.ts'

it.each([
  ['ab:7', { deviceHex: 'ab', seq: 7 }],
  ['call:x:7', { deviceHex: 'call:x', seq: 7 }],
  ['m-17', null],
  [':7', null],
  ['ab:0', null],
  ['ab:-7', null],
  ['ab:7~1', null],
  ['ab:99999999999999999999', null],
])('reads from %s which message it is', (id, anchor) =>
  expect(anchorFromLocalId(id)).toEqual(anchor),
)
