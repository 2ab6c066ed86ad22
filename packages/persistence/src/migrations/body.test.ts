/*
 * Checks the stored form of texts in both directions, and that unreadable ones decode to nothing.
 */
import { expect, it } from 'vitest'
import { decodeBody, encodeBody } from './body.ts'

it.each([
  ['plain', 'hello', 'hello'],
  ['framed', '\0\0media:{"a":1}', '\u0001"\\u0000\\u0000media:{\\"a\\":1}"'],
  ['like an escaped one', '\u0001x', '\u0001"\\u0001x"'],
  ['empty', '', ''],
])('stores a text that is %s', (_, text, stored) => {
  expect(encodeBody(text)).toBe(stored)
  expect(decodeBody(stored)).toBe(text)
})

// After the escape, cut JSON fails to parse and 7 parses to a number.
it.each([null, '\u0001"cut', '\u00017'])('reads %j as no text', (stored) => {
  expect(decodeBody(stored)).toBe('')
})
