/*
 * Checks the conversions between bytes, hex and base64 in both directions, including untidy input.
 */
import { expect, it } from 'vitest'
import { b64ToBytes, bytesToB64, bytesToHex, concat, hexToBytes, utf8 } from './bytes.ts'

it.each([
  ['', '', ''],
  ['f', '66', 'Zg=='],
  ['fo', '666f', 'Zm8='],
  ['foobar', '666f6f626172', 'Zm9vYmFy'],
  ['密?>', 'e5af863f3e', '5a+GPz4='],
])('writes %j as hex and base64, and reads both', (text, hex, b64) => {
  const bytes = utf8(text)
  expect([bytesToHex(bytes), bytesToB64(bytes)]).toEqual([hex, b64])
  expect([hexToBytes(hex), b64ToBytes(b64)]).toEqual([bytes, bytes])
})

it.each([
  ['0xFf0', 'ff'],
  ['aBcD', 'abcd'],
])('reads the hex text %s', (text, hex) => expect(bytesToHex(hexToBytes(text))).toBe(hex))

// Characters outside the standard alphabet are dropped, URL-style digits included: 'Z-m_9=v' is
// read as 'Zm9v'. In 'Zm9vY' the fifth digit holds no whole byte and is left out.
it.each([
  ['Zm9v\r\nYmFy', '666f6f626172'],
  [' Zg ', '66'],
  ['Z-m_9=v', '666f6f'],
  ['Zm9vY', '666f6f'],
])('reads the base64 text %j', (text, hex) => expect(bytesToHex(b64ToBytes(text))).toBe(hex))

it('joins bytes in order', () => {
  expect(concat(utf8('a'), new Uint8Array(), utf8('bc'))).toEqual(utf8('abc'))
})
