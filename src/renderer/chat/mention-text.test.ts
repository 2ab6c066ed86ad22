import { expect, it } from 'vitest'
import {
  carryMentions,
  insertMention,
  mentionSegments,
  mentionTrigger,
  orderedRanges,
} from './mention-text.ts'

const mention = (text: string, start: number, end: number) => ({
  key: `key ${start}`,
  start,
  end,
  label: text.slice(start, end),
})
const placesOf = (ranges: readonly { start: number; end: number }[]) =>
  ranges.map(({ start, end }) => [start, end])

it('cuts a text at its mentions, whatever ranges it is given', () => {
  const ranges = [
    { start: 4, end: 6 },
    { start: 0, end: 2 },
    { start: 1, end: 3 },
    { start: 3, end: 3 },
    { start: 2.5, end: 4 },
    { start: -1, end: 1 },
    { start: 6, end: 9 },
  ]
  expect(placesOf(orderedRanges('@a, @b!!', ranges))).toEqual([
    [0, 2],
    [4, 6],
  ])
  expect(mentionSegments('@a, @b!!', ranges).map(({ text }) => text)).toEqual([
    '@a',
    ', ',
    '@b',
    '!!',
  ])
  expect(mentionSegments('', [])).toEqual([{ text: '', mention: false }])
})

it.each([
  ['@', 1, ''],
  ['mail@x', 6, 'x'],
  ['@ab@c', 5, 'c'],
  ['@ab c', 5, undefined],
  ['@ab', 0, undefined],
  [`@${'x'.repeat(32)}`, 33, 'x'.repeat(32)],
  [`@${'x'.repeat(33)}`, 34, undefined],
])('finds who is being named in "%s"', (text, caret, query) => {
  expect(mentionTrigger(text, caret, [])?.query).toBe(query)
})

it('names nobody anew behind a mention', () => {
  expect(mentionTrigger('@abc', 4, [{ start: 0, end: 4 }])).toBeUndefined()
})

it.each([
  ['@abc x', [[0, 4]], '@ab x', []],
  ['@abb', [[0, 3]], '@ab', [[0, 3]]],
  ['@@ab', [[1, 4]], '@ab', [[0, 3]]],
  ['@abc', [[0, 4]], '@abcd', [[0, 4]]],
  ['@abc', [[0, 4]], 'x@abc', [[1, 5]]],
  [
    '@ab@ab',
    [
      [0, 3],
      [3, 6],
    ],
    '@ab',
    [[0, 3]],
  ],
  ['@abc', [[0, 4]], 'x', []],
])('carries mentions from "%s" %j to "%s"', (previous, places, next, expected) => {
  const mentions = places.map(([start = 0, end = 0]) => mention(previous, start, end))
  expect(placesOf(carryMentions(previous, next, mentions))).toEqual(expected)
})

it('inserts a mention between others', () => {
  const text = '@x @ab @y'
  const inserted = insertMention(
    text,
    [mention(text, 0, 2), mention(text, 7, 9)],
    { start: 3, end: 6 },
    { key: 'new', label: '@abc' },
  )
  expect(inserted).toMatchObject({ text: '@x @abc  @y', caret: 8 })
  expect(placesOf(inserted.mentions)).toEqual([
    [0, 2],
    [3, 7],
    [9, 11],
  ])
})
