import { expect, it, vi } from 'vitest'
import type { Shell } from '../../../../shell/index.ts'
import { createNativeFileHost } from './native-host.ts'

const MIB = 1024 * 1024

/** A desktop on whose clipboard somebody has put this, under these names. */
function openHost(copied: Readonly<Record<string, string | number>> = {}) {
  const dialogs = {
    open: vi.fn(async () => ['/a', '/b']),
    save: vi.fn(async () => undefined),
    error: async () => {},
  }
  const clipboard: Shell['clipboard'] = {
    formats: async () => Object.keys(copied),
    async read(format, maxBytes) {
      const content = copied[format] ?? ''
      const bytes = typeof content === 'number' ? Buffer.alloc(content) : Buffer.from(content)
      if (bytes.length > maxBytes) throw new Error('ERR_SHELL_CLIPBOARD')
      return bytes
    },
    writeText: async () => {},
  }
  const page = { id: 7, destroyed: false, runHidden: vi.fn() }
  const openPath = () => Promise.reject(new Error('ERR_SHELL_OPEN'))
  const system: Partial<Shell['system']> = { openPath }
  return {
    dialogs,
    page,
    host: createNativeFileHost(
      { clipboard, dialogs, system: system as Shell['system'] },
      () => page,
    ),
  }
}

it.each([
  ['nothing', {}, { kind: 'empty' }],
  ['a text', { 'text/html': '<b>a</b>', 'text/plain': 'a' }, { kind: 'text', text: 'a' }],
  ['an empty text', { 'text/plain': '' }, { kind: 'empty' }],
  ['a picture with its address', { 'text/plain': 'a', 'image/png': 'png' }, { kind: 'image' }],
  [
    'a file with its picture',
    { 'image/png': 'png', 'text/uri-list': 'file:///a%20b' },
    { kind: 'files', paths: ['/a b'] },
  ],
  ['a link alone', { 'text/uri-list': 'https://a.example' }, { kind: 'files', paths: [] }],
  [
    'a link that a browser has copied',
    { 'text/uri-list': 'https://a.example', 'text/plain': 'https://a.example' },
    { kind: 'text', text: 'https://a.example' },
  ],
  [
    'a file of another machine',
    { 'x-special/gnome-copied-files': 'copy\nsftp://a/b', 'text/plain': 'sftp://a/b' },
    { kind: 'files', paths: [] },
  ],
  ['far too many files', { 'text/uri-list': 2 * MIB + 1 }, { kind: 'unsupported' }],
  ['what no chat can take', { 'application/x-cells': 'a' }, { kind: 'unsupported' }],
])('pastes %s', async (_, copied, pasted) => {
  expect(await openHost(copied).host.paste()).toMatchObject(pasted)
})

it.each([
  ['image/png', 100 * MIB + 1, 'ERR_FILE_TOO_LARGE'],
  ['text/plain', 4 * MIB + 1, 'ERR_ARGUMENT'],
])('refuses more than a chat can take as %s', async (format, size, code) => {
  await expect(openHost({ [format]: size }).host.paste()).rejects.toThrow(code)
})

it('asks in the window that wants to know', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
  const { host, dialogs } = openHost()
  expect(await host.pick(7, 'media')).toEqual(['/a', '/b'])
  expect(await host.save(7, 'a.txt')).toBeNull()
  expect(dialogs.save).toHaveBeenCalledWith({ path: expect.stringMatching(/^\/.+\/a\.txt$/) })
  await expect(host.pick(8, 'file')).rejects.toThrow('ERR_FILE_GRANT')
  vi.restoreAllMocks()
})

it('says that a file cannot be used which no program of the system opens', async () => {
  await expect(openHost().host.open('/a')).rejects.toThrow('ERR_FILE_UNAVAILABLE')
})
