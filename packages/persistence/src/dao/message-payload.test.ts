/*
 * Pins down the stored form of a message payload and how damaged payloads are read. Packing is
 * compared as an exact string, which makes the order of the keys part of the check. Reading is
 * given one damaged field beside a sound one, and just the sound one may come back.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { packPayload, unpackPayload } from './message-payload.ts'

// Zero, empty text and empty lists do not justify a payload by themselves, except for
// mediaSendSeq, where 0 counts. Once one field counts, the empty ones given with it are written
// too, as the last case shows.
it.each([
  [{ editedAt: 0, edits: [], mediaUri: '', pendingMediaUris: [] }, null],
  [{ mediaSendSeq: 0 }, '{"mediaSendSeq":0}'],
  [{ originalText: 'a', editedAt: 1 }, '{"editedAt":1,"originalText":"a"}'],
  [{ editTimes: { a: 1 }, nonce: 'b' }, '{"nonce":"b","editTimes":{"a":1}}'],
  [
    {
      translatedFrom: 'zh',
      originalText: '',
      linkPreview: { url: 'e' },
      reactionTimes: { d: 4 },
      editTimes: {},
      edits: [{ text: 'c', ts: 3 }],
      editedAt: 0,
      call: null,
      meeting: { b: 2 },
      mediaSendSeq: 1,
      mediaUri: 'a',
      pendingMediaUris: [],
    },
    '{"pendingMediaUris":[],"mediaUri":"a","mediaSendSeq":1,"meeting":{"b":2},"call":null,' +
      '"editedAt":0,"edits":[{"text":"c","ts":3}],"editTimes":{},"reactionTimes":{"d":4},' +
      '"linkPreview":{"url":"e"},"originalText":"","translatedFrom":"zh"}',
  ],
])('stores %j as %s', (payload, stored) => {
  expect(packPayload(payload)).toBe(stored)
})

// Ten files are one more than the limit of nine, and a single bad path discards the whole list.
it.each([
  ['ten files to send', { pendingMediaUris: Array(10).fill('file:///a') }],
  ['a file outside its folder', { pendingMediaUris: ['pending-media/a', 'pending-video/../a'] }],
  ['a file on the web', { pendingMediaUris: ['https://example.org/a'] }],
  ['a number below zero', { mediaSendSeq: -1 }],
  ['half a number', { mediaSendSeq: 0.5 }],
  ['versions without text or time', { edits: [{ text: 'a' }, { ts: 1 }, null] }],
  ['times that are none', { editTimes: { a: '1' }, reactionTimes: [] }],
  ['a preview without its link', { linkPreview: { title: 'a' } }],
  ['fields of other kinds', { mediaUri: 1, editedAt: '1', call: false, originalText: '' }],
])('reads past %s', (_, damaged) => {
  const sound = { translatedFrom: 'zh' }
  // The strict comparison also fails on a key that is present but undefined, so a damaged field
  // has to be absent.
  expect(unpackPayload(JSON.stringify({ ...damaged, ...sound }))).toStrictEqual(sound)
})

it('reads nothing where there is no JSON, and logs none of its words', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  // Puts the real console.warn back even when an expectation below fails.
  onTestFinished(() => warn.mockRestore())
  expect(unpackPayload('{"originalText":private}')).toEqual({})
  expect(warn).toHaveBeenCalledOnce()
  expect(warn.mock.calls.join()).not.toContain('private')
})
