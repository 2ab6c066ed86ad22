/*
 * Feeds `clipboardFiles` payloads built in memory, one format at a time, and compares the paths it
 * returns. No real clipboard is involved.
 */
import { expect, it, vi } from 'vitest'
import { clipboardFiles } from './index.ts'

const wide = (text: string) => Buffer.from(text, 'utf16le')

/** The header of the drop-files structure, then the names. */
const dropped = (names: string, { offset = 20, isWide = 1 } = {}) => {
  // The offset stands at byte 0 and the wide flag at byte 16, both little-endian. An offset of 20
  // is the first byte behind the header.
  const header = Buffer.alloc(20)
  header.writeUInt32LE(offset)
  header.writeUInt32LE(isWide, 16)
  return Buffer.concat([header, wide(names)])
}
const list = (...paths: string[]) =>
  `<plist><array>${paths.map((path) => `<string>${path}</string>`).join('\n')}</array></plist>`

// A known format with unusable contents gives an empty list; null is left for a clipboard without
// any known format. In the property list "&amp;lt;" must become "&lt;" and not "<", which holds
// only if the ampersand is replaced last.
it.each([
  ['CF_HDROP', dropped('C:\\a b.png\0D:\\c\0\0'), ['C:\\a b.png', 'D:\\c']],
  ['CF_HDROP', dropped('C:\\a\0\0', { isWide: 0 }), []],
  ['CF_HDROP', dropped('C:\\a\0\0', { offset: 19 }), []],
  ['CF_HDROP', dropped('', { offset: 20 }), []],
  ['CF_HDROP', Buffer.alloc(19), []],
  ['FileNameW', wide('C:\\a\0'), ['C:\\a']],
  ['NSFilenamesPboardType', list('/a &amp; b', '/&amp;lt;'), ['/a & b', '/&lt;']],
  ['NSFilenamesPboardType', '<string>/a</string>', []],
  ['public.file-url', 'file:///a%20b', ['/a b']],
  ['x-special/gnome-copied-files', 'copy\nfile:///a\nfile://localhost/b', ['/a', '/b']],
  ['text/uri-list', '# from the file manager\r\nfile:///a\r\nfile:///b\r\n', ['/a', '/b']],
  ['text/uri-list', 'file:///a\r\nhttps://example.org/b', []],
  ['text/uri-list', 'file://server/a', []],
  ['text/uri-list', 'file:///a\r\nnot a url', []],
  ['text/uri-list', 'file:///a%2Fb', []],
  ['text/plain', '/a', null],
])('reads %s', async (format, payload, paths) => {
  const read = vi.fn(() => Buffer.from(payload))
  expect(await clipboardFiles(['text/html', format], read)).toEqual(paths)
  // "text/html" is offered first but must not be read.
  if (paths) expect(read).toHaveBeenCalledExactlyOnceWith(format)
})

it('asks the richest format alone, even where it holds nothing', async () => {
  const formats = ['text/uri-list', 'CF_HDROP']
  const payloads = new Map([['text/uri-list', 'file:///a']])
  // "CF_HDROP" wins although it is offered second. Its empty payload gives an empty list, with no
  // second try on the URL list.
  expect(await clipboardFiles(formats, (name) => Buffer.from(payloads.get(name) ?? ''))).toEqual([])
})
