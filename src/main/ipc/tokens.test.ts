/*
 * Checks the tokens that stand for ids, and the cursors made from them for paging. Each call of
 * `createTokens` begins a flow of its own, so two of them show that a token repeats within its
 * flow and means nothing in another.
 */
import { expect, it } from 'vitest'
import { createTokens, createTokenTable, pageOf } from './tokens.ts'

it('gives the same thing the same token, which only its own flow can turn back', () => {
  const [mine, other] = [createTokens(), createTokens()].map((tokens) =>
    createTokenTable(tokens, 'member'),
  )
  const token = mine.tokenOf('alice')

  expect(token).toMatch(/^[0-9a-f]{64}$/)
  expect([mine.tokenOf('alice'), mine.idOf(token), other.idOf(token)]).toEqual([
    token,
    'alice',
    undefined,
  ])
  expect(other.tokenOf('alice')).not.toBe(token)

  // This forgets what the token stands for, not how it is made, so asking for alice again gives
  // the same one.
  mine.keepOnly(new Set(['bob']))
  expect(mine.idOf(token)).toBeUndefined()
  expect(mine.tokenOf('alice')).toBe(token)
})

it('keeps the parts of a token apart', () => {
  const tokens = createTokens()
  // Joining the parts would make some of these equal: 'a' and 'b' become 'ab', or 'a,b' with a
  // comma.
  const all = [
    tokens('a', 'b'),
    tokens('ab'),
    tokens('a,b'),
    tokens('a', 'b', null),
    tokens('a', 1),
  ]
  expect(new Set(all).size).toBe(all.length)
})

it('gives page after page, and refuses the cursor of another list', () => {
  const tokens = createTokens()
  const ids = Array.from({ length: 45 }, (_, index) => `m${index}`)
  const read = (rows: string[], cursor: string | null, query = '') =>
    pageOf(rows, { cursor, size: 20, cursorAfter: (id) => tokens('cursor', query, id) })

  const first = read(ids, null)
  // A row that came in before the cursor moves nothing.
  const second = read(['m', ...ids], first.nextCursor)
  // The 45 ids come as pages of 20, 20 and 5.
  const third = read(ids, second.nextCursor)

  expect([first, second, third].flatMap(({ items }) => items)).toEqual(ids)
  expect(third.nextCursor).toBeNull()
  // A list that exactly fills one page has nothing after it, so there is no cursor.
  expect(read(ids.slice(0, 20), null).nextCursor).toBeNull()
  expect(() => read(ids, first.nextCursor, 'm')).toThrow('ERR_CURSOR_INVALID')
  // The first page ended at m19, which this list no longer has, so there is no place to go on
  // from.
  expect(() => read(ids.slice(20), first.nextCursor)).toThrow('ERR_CURSOR_INVALID')
})
