import { expect, it } from 'vitest'
import { frameAlbum, frameMedia, frameReply } from '../../frames/index.ts'
import type { ChatMessage } from '../../timeline/index.ts'
import { createMediaAggregate } from './aggregate.ts'

const { collectMedia, collectLinks, countMedia } = createMediaAggregate({
  t: (_, { y, mon }) => `${y}-${mon}`,
})

const row = (id: string, ts: Date, text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  fromMe: false,
  text,
  ts: ts.getTime(),
  ...more,
})

const JANUARY = new Date(2024, 0, 31, 23, 59)
const FEBRUARY = new Date(2024, 1, 1)

const ref = { ck: 'k', nonce: 'n', sha256: 's', size: 1 }
const picture = { mime: 'image/png', ref }
const uploading = { mime: 'image/png', ref: { ...ref, ck: '' } }
const album = frameAlbum('image', [picture, uploading, picture])
const film = frameMedia({ ...picture, mediaType: 'video' })
const file = frameMedia({
  ...picture,
  mediaType: 'file',
  name: 'a',
  caption: 'http://caption.example',
})

it('lists what others can fetch, by the month of this time zone', () => {
  const rows = [
    row('album', JANUARY, album, { mediaUris: ['0', '1', '2'] }),
    row('film', FEBRUARY, film, { mediaUri: 'film' }),
    row('file', FEBRUARY, file),
    row('notice', FEBRUARY, film, { system: true }),
  ]
  expect(collectMedia(rows, 'media')).toMatchObject([
    { title: '2024-2', entries: [{ msgId: 'film', localUri: 'film' }] },
    {
      title: '2024-1',
      entries: [
        { msgId: 'album', index: 0, localUri: '0' },
        { msgId: 'album', index: 2, localUri: '2' },
      ],
    },
  ])
  expect(collectMedia(rows, 'file')).toMatchObject([{ entries: [{ msgId: 'file', name: 'a' }] }])
  expect(countMedia(rows)).toBe(4)
})

it('lists the links that people wrote, the one with its preview first', () => {
  const linkPreview = { url: 'http://b.example', title: 'B' }
  const quote = { id: 'd0:1', sender: 'Bob', digest: 'http://quoted.example' }
  const rows = [
    row('text', JANUARY, 'http://www.a.example, http://b.example.', { linkPreview }),
    row('answer', FEBRUARY, frameReply('see http://c.example', quote)),
    row('file', FEBRUARY, file),
    row('lost', FEBRUARY, 'http://d.example', { undecryptable: true }),
  ]
  const links = collectLinks(rows).map(({ entries }) => entries.map(({ preview }) => preview))
  expect(links).toEqual([
    [{ url: 'http://c.example', siteName: 'c.example' }],
    [linkPreview, { url: 'http://www.a.example', siteName: 'a.example' }],
  ])
})
