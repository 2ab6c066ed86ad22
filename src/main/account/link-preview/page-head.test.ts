/*
 * Checks what is read from a page's head: tags before `<title>`, entities, limits on length, and
 * picture addresses. The last group feeds in huge unfinished markup to show that parsing stays
 * quick.
 */
import { expect, it } from 'vitest'
import { isPreviewWorthSending, ogImageUrl, parseOgTags } from './page-head.ts'

const url = 'https://www.a.example/b/c'
const siteName = 'a.example'

// Entities are decoded once, so `&amp;amp;` becomes `&amp;`, and the title is cut to 100 only
// afterwards. The emoji takes two UTF-16 units, 100 and 101; the cut drops it whole and leaves 99
// letters.
it.each([
  [
    `<head><title>Other</title><META property="og:title" content=" Bob's &amp;amp; Ann&#39;s ">
    <meta content='A "new" one > all' name='description'/><meta name="og:site_name" content="A">`,
    { title: "Bob's &amp; Ann's", desc: 'A "new" one > all', siteName: 'A' },
  ],
  ['<title lang="en">\n  A\n  page </title><title>B</title>', { title: 'A\n  page', siteName }],
  [
    '<meta name="og:title" content=""><meta name="x" content="y"><title>A</title>',
    { title: 'A', siteName },
  ],
  [`<title>${'&lt;'.repeat(150)}</title>`, { title: '<'.repeat(100), siteName }],
  [`<title>${'a'.repeat(99)}&#128512;</title>`, { title: 'a'.repeat(99), siteName }],
  ['<title>&#9999999999;</title>', { title: '&#9999999999;', siteName }],
  ['<title>never closed', { siteName }],
  ['<p data-name="og:title" content="A">', { siteName }],
])('reads what a page says of itself: %s', (html, preview) => {
  expect(parseOgTags(html, url)).toEqual({ url, ...preview })
  expect(isPreviewWorthSending(parseOgTags(html, url))).toBe('title' in preview)
})

// Relative addresses are resolved against the page; what is not http or https, or does not parse,
// gives null.
it.each([
  ['/d.png?e=1&amp;f=2', 'https://www.a.example/d.png?e=1&f=2'],
  ['http://other.example/d.png', 'http://other.example/d.png'],
  ['data:image/png;base64,AA', null],
  ['http://[', null],
  ['', null],
])('finds the picture %j', (content, image) => {
  expect(ogImageUrl(`<meta property="og:image" content="${content}">`, url)).toBe(image)
})

it.each([
  '<meta ',
  '<title ',
  '<title>',
  '<meta name="',
  '<meta content=" name=\'',
  ' name',
  ' content= ',
  '&#1',
  ' ',
])('is not held up by a page full of %j', (part) => {
  // About a million characters whatever the part's length. A parser that rescans the rest at each
  // part would run into the test's timeout.
  const html = `<meta name${part.repeat(1_000_000 / part.length)}`
  expect(parseOgTags(html, url).title).toBeUndefined()
})
