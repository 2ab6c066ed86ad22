/*
 * Runs the store over a plain object in place of real preferences, to check how values turn into
 * JSON text and back.
 */
import { expect, it } from 'vitest'
import { createKv } from './kv.ts'

const kvOver = (stored: Record<string, string>) =>
  createKv({
    getString: async (key) => stored[key] ?? null,
    async setString(key, text) {
      stored[key] = text
    },
    async remove() {},
    keysWithPrefix: async () => [],
    async removeMany() {},
  })

// A stored `false` or `0` comes back as itself, since its text is not empty; missing or empty text
// reads as null.
it.each([
  ['a text', '"abc"', 'abc'],
  ['false', 'false', false],
  ['zero', '0', 0],
  ['nothing', undefined, null],
  ['an empty text', '', null],
])('reads %s', async (_, text, value) => {
  expect(await kvOver(text === undefined ? {} : { key: text }).get('key')).toBe(value)
})

it('writes JSON, and says so when it is damaged', async () => {
  const stored: Record<string, string> = { damaged: 'abc' }
  const kv = kvOver(stored)
  await kv.set('key', 'abc')
  expect(stored.key).toBe('"abc"')
  await expect(kv.get('damaged')).rejects.toThrow(SyntaxError)
})
