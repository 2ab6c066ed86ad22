/*
 * Tests the lowest layer, tags, varints and length-prefixed bytes, without any record on top.
 * Numbers are checked in both directions against the same hex; the reader is then tried on
 * skipping, on copying and on input that ends too early.
 */
import { describe, expect, it } from 'vitest'
import { Reader } from './reader.ts'
import { Writer } from './writer.ts'

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex')
const readerOf = (bytes: string) => new Reader(Buffer.from(bytes, 'hex'))

describe('Writer', () => {
  it('writes what it is asked for', () => {
    const out = new Writer()
      .varint(1, 300)
      .varint(4, 0)
      .bool(11, true)
      .bytes(1, new Uint8Array())
      .bytes(19, new Uint8Array([7]))
      .tag(2, 5)
    // Zero and empty bytes are written here as 2000 and 0a00; leaving them out is the work of the
    // field codecs.
    expect(hex(out.finish())).toBe('08ac02' + '2000' + '5801' + '0a00' + '9a010107' + '15')
  })

  it('grows with long values', () => {
    const out = new Writer().varint(1, 1).bytes(2, new Uint8Array(300).fill(7)).varint(3, 1)
    expect(hex(out.finish())).toBe(`080112ac02${'07'.repeat(300)}1801`)
  })
})

// The cases sit around the reader's split into two 32-bit halves. The fifth byte feeds both: in
// 8080808010 its 10 shifts right by four and sets the upper half to 1.
describe('64-bit numbers', () => {
  it.each([
    [0, '00'],
    [127, '7f'],
    [128, '8001'],
    [2 ** 28, '8080808001'],
    [2 ** 32 - 1, 'ffffffff0f'],
    [2 ** 32, '8080808010'],
    [2 ** 35, '808080808001'],
    [2 ** 53 - 1, 'ffffffffffffff0f'],
    [-1, 'ffffffffffffffffff01'],
    [-(2 ** 32), '80808080f0ffffffff01'],
    [-(2 ** 53) + 1, '81808080808080f0ff01'],
  ])('%d', (value, bytes) => {
    expect(hex(new Writer().varint(1, value).finish())).toBe(`08${bytes}`)
    expect(readerOf(bytes).int64()).toBe(value)
    // Read as unsigned, a negative number comes out 2 to the 64th higher, rounded to what a double
    // can hold.
    expect(readerOf(bytes).uint()).toBe(value < 0 ? value + 2 ** 64 : value)
  })

  it('lose what goes beyond 64 bits', () => {
    // The last two bytes of the first number, ff01, lie beyond bit 63. They are dropped but still
    // consumed, so the next read starts at 07.
    const reader = readerOf('85808080808080808080ff01' + '07')
    expect([reader.uint(), reader.uint()]).toEqual([5, 7])
  })
})

describe('Reader', () => {
  it('copies what it reads', () => {
    const input = Buffer.from('0201020a', 'hex')
    const value = new Reader(input).bytes()
    input.fill(9)
    expect(value).toEqual(new Uint8Array([1, 2]))
    // The copy owns just its two bytes, not the memory behind the input.
    expect(value.buffer.byteLength).toBe(2)
  })

  it.each([
    ['a number', 0, 'ac02'],
    ['8 bytes', 1, 'ffffffffffffffff'],
    ['a nested message', 2, '03080107'],
    ['4 bytes', 5, 'ffffffff'],
  ])('steps over %s', (_, wire, bytes) => {
    // The 2a that follows is a tag for field 5, wire type 2; it reads correctly only if the skip
    // ended exactly before it.
    const reader = readerOf(`${bytes}2a`)
    reader.skip(wire)
    expect([reader.position, reader.tag()]).toEqual([bytes.length / 2, { field: 5, wire: 2 }])
  })

  it.each([3, 4, 6, 7])('refuses wire type %d', (wire) => {
    expect(() => readerOf('00').skip(wire)).toThrow(`proto: unsupported wire type ${wire}`)
  })

  // Lengths are clamped to the input: four bytes remain where ten were announced, and all four are
  // returned.
  it.each([
    ['nothing', '', ''],
    ['a length without bytes', '0a', ''],
    ['fewer bytes than announced', '0a01020304', '01020304'],
    ['a length cut in its middle', '84', ''],
    ['a length that no number holds', 'ffffffffffffffffff0101', '01'],
  ])('ends at the end of damaged input: %s', (_, bytes, value) => {
    const reader = readerOf(bytes)
    expect(hex(reader.bytes())).toBe(value)
    expect([reader.eof, reader.position]).toEqual([true, bytes.length / 2])

    for (const wire of [0, 1, 2, 5]) {
      const skipping = readerOf(bytes)
      skipping.skip(wire)
      // Only an upper bound, because a skipped varint can stop early: in 0a01020304 it takes one
      // byte.
      expect(skipping.position).toBeLessThanOrEqual(bytes.length / 2)
    }
  })
})
