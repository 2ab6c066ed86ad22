/*
 * Checks the text frame that carries mentions: writing it, reading it back, and refusing what is
 * no frame. A broken frame gives null as a whole, while a single bad span is dropped and the rest
 * kept. The last tests cover who counts as mentioned and the search for members by name.
 */
import { expect, it } from 'vitest'
import {
  filterCandidates,
  frameMention,
  MENTION_ALL,
  mentionsDid,
  parseMention,
} from './mention.ts'

const span = { did: 'did:vq:a', start: 0, end: 4 }

it('frames a text with the members that it means', () => {
  expect(frameMention('@Ann hi', [])).toBe('@Ann hi')
  const framed = frameMention('@Ann hi', [span])
  expect(framed).toBe('\0\0mention:{"t":"@Ann hi","m":[{"d":"did:vq:a","s":0,"e":4}],"a":false}')
  expect(parseMention(framed)).toEqual({ text: '@Ann hi', mentions: [span], all: false })
})

it.each([
  ['one that reaches the end', { d: 'x', s: 0, e: 4 }, 1],
  ['one beyond the end', { d: 'x', s: 0, e: 5 }, 0],
  ['an empty one', { d: 'x', s: 2, e: 2 }, 0],
  ['one before the start', { d: 'x', s: -1, e: 2 }, 0],
  ['half a letter', { d: 'x', s: 0.5, e: 2 }, 0],
  ['nobody', { d: '', s: 0, e: 2 }, 0],
])('keeps the parts of the text that exist: %s', (_, entry, kept) => {
  // The text has four characters and the end of a span is exclusive, so an end of 4 is kept and 5
  // is dropped.
  const parsed = parseMention(`\0\0mention:${JSON.stringify({ t: '@Ann', m: [entry] })}`)
  expect(parsed?.mentions).toHaveLength(kept)
})

it.each([
  ['\0mention:{"t":""}', false],
  ['\0\0mention:{"t":', false],
  ['\0\0mention:[]', false],
  ['\0\0mention:{"t":"x","m":{}}', false],
  ['\0\0mention:{"t":"x","m":[null]}', false],
  ['\0\0mention:{"t":"x","m":"y"}', true],
  ['\0\0mention:{"t":"x","m":null}', true],
])('shows what is no frame as it is: %j', (raw, isFrame) => {
  // An m that is a string or null counts as an empty list, but an object, or a null inside the
  // list, spoils the frame.
  expect(parseMention(raw) !== null).toBe(isFrame)
})

it('means everyone by the word or by the mark, and nobody in particular by either', () => {
  const everyone = { did: MENTION_ALL, start: 0, end: 4 }
  const parsed = parseMention(frameMention('@all', [everyone]))
  expect(parsed?.all).toBe(true)
  expect(parseMention('\0\0mention:{"t":"x","a":true}')).toEqual({
    text: 'x',
    mentions: [],
    all: true,
  })
  expect(parsed && mentionsDid(parsed, String, MENTION_ALL)).toBe(false)
  const upper = { text: '@Ann', mentions: [{ ...span, did: 'AB' }], all: false }
  expect(mentionsDid(upper, (did) => did.toLowerCase(), 'ab')).toBe(true)
})

it('finds members by a part of their name', () => {
  const list = ['Anchor', 'Plan', 'Open'].map((label) => ({ label }))
  // The query is trimmed and lowered to 'an', which 'Anchor' and 'Plan' contain and 'Open' does
  // not.
  expect(filterCandidates(list, ' AN ')).toEqual(list.slice(0, 2))
  expect(filterCandidates(list, '')).toEqual(list)
})
