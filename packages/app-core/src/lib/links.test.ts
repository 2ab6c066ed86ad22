/*
 * Checks how links are found in text: once as segments that together give back the whole text, and
 * once as the first address, in the form in which it would be fetched.
 */
import { expect, it } from 'vitest'
import { firstUrl, linkifySegments } from './links.ts'

const link = (url: string) => ({ text: url, url })

// Closing marks, brackets and Chinese text after a link go to the plain segment behind it. An
// empty text still gives one segment.
it.each([
  [
    'see https://a.example/b?c=1.',
    [{ text: 'see ' }, link('https://a.example/b?c=1'), { text: '.' }],
  ],
  ['HTTP://a.example看看', [link('HTTP://a.example'), { text: '看看' }]],
  ['https://a.example。好', [link('https://a.example'), { text: '。好' }]],
  ['(https://a.example)', [{ text: '(' }, link('https://a.example'), { text: ')' }]],
  [
    'https://a.example https://b.example',
    [link('https://a.example'), { text: ' ' }, link('https://b.example')],
  ],
  ['ftp://a.example', [{ text: 'ftp://a.example' }]],
  ['', [{ text: '' }]],
])('finds the links of %j', (text, segments) => {
  expect(linkifySegments(text)).toEqual(segments)
})

it.each([
  ['see HTTPS://A.example看看', 'https://a.example/'],
  ['(http://a.example/b) or http://b.example', 'http://a.example/b'],
  ['http://a.example.', 'http://a.example./'],
  ['ftp://a.example', null],
  ['http://[', null],
])('takes the first address of %j', (text, url) => {
  expect(firstUrl(text)).toBe(url)
})
