/*
 * Pins the byte layout of a receipt body by comparing it with hand-written hex. The writing table
 * goes from marks to hex, and the reading table goes from hex back to marks and exclusions, with
 * cut and unknown input among its rows. The last two tests cover the limit on ranges and the older
 * body that begins with a group.
 */
import { expect, it } from 'vitest'
import { bytesToHex, hexToBytes } from '../../../../lib/index.ts'
import {
  decodeGroupReceipt,
  decodeReceipt,
  encodeReceipt,
  type ReceiptMark,
} from './receipt-body.ts'

const A = 'aa'.repeat(16)
const B = 'bb'.repeat(16)
/**
 * The device's 16 bytes, then the number in eight bytes, high half first: 2 ** 32 + 5 is 00000001
 * 00000005, so a reader that kept only 32 bits would answer 5.
 */
const markA = `${A}0000000100000005`
const markB = `${B}0000000000000002`
const marks: ReceiptMark[] = [
  { deviceHex: A, seq: 2 ** 32 + 5 },
  { deviceHex: B, seq: 2 },
]
const range = '00000000000000070000000000000009'

it.each([
  ['nothing at all', [], undefined, '00'],
  ['marks alone', marks, undefined, `02${markA}${markB}`],
  ['no exclusions', [marks[0]], { [B]: [] }, `01${markA}b3710100`],
  ['exclusions', [marks[0]], { [A]: [[7, 9]] }, `01${markA}b3710101${A}01${range}`],
] as [string, ReceiptMark[], Record<string, [number, number][]> | undefined, string][])(
  'writes %s',
  (_, given, exclusions, hex) => expect(bytesToHex(encodeReceipt(given, exclusions))).toBe(hex),
)

// Marks survive a bad extension, which turns only the exclusions into null. The ff after a whole
// extension is ignored.
it.each([
  ['nothing', '', [], null],
  ['fewer marks than announced', `03${markA}${markB}`, marks, null],
  ['a mark that was cut', `02${markA}${markB.slice(0, -2)}`, [marks[0]], null],
  ['an empty extension', `02${markA}${markB}b3710100`, marks, {}],
  ['an extension', `00b3710101${A}01${range}ff`, [], { [A]: [[7, 9]] }],
  ['an extension of a later version', '00b3710200', [], null],
  ['an extension without its count', '00b37101', [], null],
  ['an extension cut in its second device', `00b3710102${A}01${range}${B}`, [], null],
  ['an extension cut in a range', `00b3710101${A}02${range}`, [], null],
])('reads %s', (_, hex, read, exclusions) =>
  expect(decodeReceipt(hexToBytes(hex))).toEqual({ marks: read, exclusions }),
)

it('tells no more than fits, so that the rest can still be read', () => {
  // One more range than 255 would not fit the single count byte, so 300 are cut to the first 255.
  const ranges = Array.from({ length: 300 }, (_, i): [number, number] => [3 * i, 3 * i])
  expect(decodeReceipt(encodeReceipt(marks, { [A]: ranges }))).toEqual({
    marks,
    exclusions: { [A]: ranges.slice(0, 255) },
  })
})

it('reads which group an old receipt is about', () =>
  expect(decodeGroupReceipt(hexToBytes(`${B}01${markA}`))).toEqual({
    groupId: B,
    marks: [marks[0]],
  }))
