/*
 * Tests the chat files through their public calls, with real files in a temporary directory, real
 * picture decoding and a faked desktop. Each test opens its own set with `openFiles`, whose
 * helpers queue the answer of a dialog and then make the call. Window 7 is the one in use, and 8
 * is a stranger to it. The checks look at results and error codes, and also at which copies are
 * left on disk.
 */
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { appendFile, mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { AppCore } from '@quorl/app-core/api'
import sharp from 'sharp'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { temporaryDirectory } from '../../../../../packages/persistence/src/testing/database.ts'
import type { FilePick } from '../../../../bridge/media/index.ts'
import { createDesktopOwner } from '../../../account/owner/index.ts'
import { photoPreview } from '../../../desktop/pictures/index.ts'
import { createChatFiles } from './create-chat-files.ts'
import type { PasteResult } from './native-host.ts'

const WINDOW = 7
/**
 * What the faked video probe reports, whatever bytes the film holds.
 */
const FILM = { width: 640, height: 360, durationMs: 1500 }

/**
 * One flat colour compresses very well, so even a picture of 9000 by 9000 makes a small file. Each
 * test picks the encoding itself.
 */
const plain = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'red' } })

/** Two accounts, and a desktop whose dialogs choose what the test has put there. */
async function openFiles() {
  const home = temporaryDirectory()
  const directory = join(home, 'copies')
  // The cast lets two methods pass for the whole core, so a test that needs more of it has to add
  // it here.
  const core = { start() {}, async stop() {} } as unknown as AppCore
  const owner = createDesktopOwner(async () => core)
  await owner.switchAccount('alice')

  // By default the pick dialog is cancelled, the clipboard is empty and saving goes to the home
  // directory. Pictures go through the real `photoPreview`, so its limits count in these tests.
  const host = {
    pick: vi.fn(async (): Promise<string[] | null> => null),
    save: vi.fn(async (_: number, name: string): Promise<string | null> => join(home, name)),
    paste: vi.fn(async (): Promise<PasteResult> => ({ kind: 'empty' })),
    image: photoPreview,
    video: vi.fn(async () => ({ ...FILM, thumbnail: new Uint8Array([1]) })),
    open: vi.fn(async (_: string) => {}),
    reveal: vi.fn(async (_: string) => {}),
    copy: vi.fn(async () => {}),
    openLink: vi.fn(async () => {}),
  }
  const files = createChatFiles({ owner, directory, host })
  onTestFinished(files.dispose)
  // Asked anew at each call, because switching the account replaces the session. A test that wants
  // an outdated one keeps the value itself.
  const session = () => owner.session()

  async function make(name: string, content: Uint8Array | string = 'text'): Promise<string> {
    const path = join(home, name)
    await writeFile(path, content)
    return path
  }

  // Throws with the kind that came instead, so a cancelled or unsupported result names itself in
  // the failure.
  function selected(pick: FilePick | Awaited<ReturnType<typeof files.paste>>) {
    if (pick.kind !== 'selection') throw new Error(pick.kind)
    return pick.selection
  }

  return {
    ...{ home, owner, host, files, session, make, selected },
    // Names are relative to the directory, and those with a slash lie inside a subdirectory. The
    // subdirectories themselves are left out of the count.
    copies: async () =>
      (await readdir(directory, { recursive: true })).filter((name) => name.includes('/')),
    async pick(mode: 'media' | 'file', ...paths: string[]) {
      // Called without paths, the dialog answers with an empty list, which is a selection of
      // nothing and not a cancellation.
      host.pick.mockResolvedValueOnce(paths)
      return selected(await files.pick(WINDOW, session(), mode))
    },
    async download(name: string, content: Uint8Array | string) {
      const path = await make(name, content)
      const { selection } = await files.registerDownloaded(WINDOW, session(), path, name)
      const [item] = selection.items
      if (!item) throw new Error('nothing was registered')
      return item.id
    },
  }
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Vitest runs the returned function after each test, which also undoes the changed clock of the
  // drop test.
  return () => vi.restoreAllMocks()
})

describe('chosen files', () => {
  it('are shown by what they are, and whatever cannot be sent is named', async () => {
    const { home, make, pick, files } = await openFiles()
    // Orientation 6 means a quarter turn, so the stored 900 by 600 is expected as 600 by 900
    // below.
    const photo = await plain(900, 600).jpeg().withMetadata({ orientation: 6 }).toBuffer()
    // 81 million pixels in a small file. It is too much to decode, yet it stays an image: the size
    // comes from the header, and there is no `displayUrl`.
    const bomb = await plain(9000, 9000).png().toBuffer()
    // A complete `ftyp` box of 16 bytes, as its first four say: length, type, brand and version.
    // That is enough to be recognised by content.
    const heif = Buffer.from('\0\0\0\x10ftypheic\0\0\0\0', 'latin1')
    const paths = [
      await make('photo.jpg', photo),
      await make('bomb.png', bomb),
      await make('new.heic', heif),
      join(home, 'folder'),
      join(home, 'link.jpg'),
      join(home, 'missing.png'),
    ]
    await mkdir(join(home, 'folder'))
    // The link leads to a good picture and is refused all the same. `missing.png` is never made.
    await symlink('photo.jpg', join(home, 'link.jpg'))

    const { items, rejected } = await pick('media', ...paths)
    expect(items).toMatchObject([
      { name: 'photo.jpg', mime: 'image/jpeg', width: 600, height: 900, sendAs: 'image' },
      { name: 'bomb.png', width: 9000, sendAs: 'image' },
    ])
    expect(rejected).toEqual([
      { name: 'new.heic', code: 'ERR_MEDIA_UNSUPPORTED' },
      ...['folder', 'link.jpg', 'missing.png'].map((name) => ({
        name,
        code: 'ERR_FILE_UNAVAILABLE',
      })),
    ])
    expect(items[1]).not.toHaveProperty('displayUrl')
    const shown = await files.resource(items[0]?.displayUrl ?? '')
    expect(await sharp(shown.bytes).metadata()).toMatchObject({ format: 'png', width: 320 })

    // Chosen as files, the same three all get in, the HEIC one too, since nothing has to be shown.
    const asFiles = await pick('file', ...paths.slice(0, 3))
    expect(asFiles.items.map(({ sendAs }) => sendAs)).toEqual(['file', 'file', 'file'])
  })

  it('are sent as films only if they can be played', async () => {
    const { host, make, pick } = await openFiles()
    // A film that ends before it has begun.
    const film = await make('film.mp4', Buffer.from('\0\0\0\x10ftypisom\0\0\0\0', 'latin1'))
    const [played] = (await pick('media', film)).items
    expect(played).toMatchObject({ ...FILM, sendAs: 'video', displayUrl: expect.any(String) })
    // The format is supported but the probe fails, so the film is not refused and goes as a file
    // without being played.
    host.video.mockRejectedValueOnce(new Error('ERR_PREVIEW_FAILED'))
    const [damaged] = (await pick('media', film)).items
    expect(damaged).toMatchObject({ name: 'film.mp4', sendAs: 'file' })
  })

  it('belong to one window and session, and leave nothing behind', async () => {
    const { make, pick, files, session, owner, copies } = await openFiles()
    const photo = await make('photo.png', await plain(9, 9).png().toBuffer())
    const { selectionId, items } = await pick('media', photo)
    const url = items[0]?.displayUrl ?? ''

    expect([files.allowedResource(url, WINDOW), files.allowedResource(url, 8)]).toEqual([
      true,
      false,
    ])
    // The session is right and the window is wrong, which is enough to be refused.
    await expect(files.release(8, session(), selectionId)).rejects.toThrow('ERR_FILE_GRANT')
    files.resetWindow(WINDOW)
    expect(files.allowedResource(url, WINDOW)).toBe(false)
    await expect(files.resource(url)).rejects.toThrow('ERR_FILE_GRANT')
    // `resetWindow` does not wait for the copies to be deleted, hence the polling.
    await expect.poll(copies).toEqual([])

    // Kept from before the switch, to show that a session does not outlive its account.
    const before = session()
    await pick('media', photo)
    await owner.switchAccount('bob')
    await expect.poll(copies).toEqual([])
    await expect(files.pick(WINDOW, before, 'file')).rejects.toThrow('ERR_STALE_SESSION')
    await owner.switchAccount(null)
    await expect(files.pick(WINDOW, session(), 'file')).rejects.toThrow('ERR_UNAUTHENTICATED')
  })

  it('are sent as they were chosen, also when their window is gone', async () => {
    const { make, pick, files, session, copies } = await openFiles()
    const [kept, changed] = [await make('kept'), await make('changed')]
    const { selectionId, items } = await pick('file', kept, changed)
    // Changed after it was chosen: four bytes have become five, so it no longer is what the user
    // picked.
    await appendFile(changed, '!')
    const lease = (...sent: number[]) => {
      const ids = sent.map((index) => items[index]?.id ?? '')
      return files.retainForSend(WINDOW, session(), selectionId, new Set(ids))
    }
    // The changed file alone leaves nothing to lease. Asking for no files at all, on the next
    // line, fails with another code.
    await expect(lease(1)).rejects.toThrow('ERR_FILE_UNAVAILABLE')
    await expect(lease()).rejects.toThrow('ERR_FILE_GRANT')

    const { leaseId, items: sent } = await lease(0, 1)
    // With both asked for, the changed one is left out and the other still goes.
    expect(sent).toMatchObject([{ name: 'kept' }])
    const [{ token } = { token: '' }] = sent
    files.resetWindow(WINDOW)
    // The window has let go, and the one copy that remains is held by the lease.
    await expect.poll(copies).toHaveLength(1)
    expect(await readFile(files.sendSource(leaseId, token).path, 'utf8')).toBe('text')
    await files.releaseSend(leaseId)
    // Read without polling, because `releaseSend` is awaited and the copy is gone when it returns.
    expect(await copies()).toEqual([])
    expect(() => files.sendSource(leaseId, token)).toThrow('ERR_FILE_GRANT')
  })

  it('can be dropped once, by a ticket that only its window can use, and soon', async () => {
    const { make, files, session, selected } = await openFiles()
    const path = await make('a.txt')
    const ticket = files.captureDrop(WINDOW, [path])
    const drop = (windowId: number, id = ticket) => files.drop(windowId, session(), id)

    // A stranger's attempt does not use up the ticket: the right window can still drop with it on
    // the next line, and then no more.
    await expect(drop(8)).rejects.toThrow('ERR_FILE_GRANT')
    expect(selected(await drop(WINDOW)).items).toMatchObject([{ name: 'a.txt', sendAs: 'file' }])
    await expect(drop(WINDOW)).rejects.toThrow('ERR_FILE_GRANT')

    const late = files.captureDrop(WINDOW, [path])
    // Moves the clock 30,001 milliseconds on, so the test sees an expired ticket without waiting
    // for it.
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 30_001)
    await expect(drop(WINDOW, late)).rejects.toThrow('ERR_FILE_GRANT')
  })

  it('come from the clipboard as files or as a picture', async () => {
    const { make, host, files, session, selected } = await openFiles()
    const paste = () => files.paste(WINDOW, session())
    // The same bytes come in twice below. As a clipboard picture they are sent as an image, as a
    // copied file they stay a file.
    const bytes = await plain(9, 9).png().toBuffer()
    host.paste.mockResolvedValueOnce({ kind: 'image', bytes })
    expect(selected(await paste())).toMatchObject({
      source: 'paste-image',
      items: [{ name: 'Screenshot.png', sendAs: 'image' }],
    })
    host.paste.mockResolvedValueOnce({ kind: 'files', paths: [await make('a.png', bytes)] })
    expect(selected(await paste()).items).toMatchObject([{ name: 'a.png', sendAs: 'file' }])
    // The clipboard claims to hold files but names none, which counts as unsupported and not as an
    // empty selection.
    host.paste.mockResolvedValueOnce({ kind: 'files', paths: [] })
    expect(await paste()).toEqual({ kind: 'unsupported' })
  })

  it('are limited in number, until some are let go', async () => {
    const { make, pick, files, session } = await openFiles()
    const path = await make('a')
    const { selectionId } = await pick('file', path)
    // Empty selections take a place too: the first and these 63 make 64, and the next one is
    // refused. Releasing one makes room again.
    for (let held = 1; held < 64; held++) await pick('file')
    await expect(pick('file', path)).rejects.toThrow('ERR_BUSY')
    await files.release(WINDOW, session(), selectionId)
    await pick('file', path)
  })

  it('do not keep the program from ending while a dialog is open', async () => {
    const { host, files, session, home } = await openFiles()
    const dialog = Promise.withResolvers<string[]>()
    // The dialog stays open until the test resolves it, so the first pick is pending during the
    // lines that follow.
    host.pick.mockReturnValueOnce(dialog.promise)
    const picking = files.pick(WINDOW, session(), 'file')
    await expect(files.pick(WINDOW, session(), 'file')).rejects.toThrow('ERR_BUSY')
    // If disposal waited for the dialog, this line would hang, for the dialog is answered after
    // it.
    await files.dispose()
    dialog.resolve([])
    await expect(picking).rejects.toThrow('ERR_FILE_GRANT')
    // The directory itself is still there, but with nothing in it.
    expect(await readdir(join(home, 'copies'))).toEqual([])
  })
})

describe('received files', () => {
  it('are viewed only if they can be drawn, and a heavy picture is made lighter', async () => {
    const { download, files, session } = await openFiles()
    const preview = async (name: string, content: Uint8Array) =>
      files.preview(WINDOW, session(), await download(name, content))

    const bomb = await plain(9000, 9000).png().toBuffer()
    await expect(preview('bomb.png', bomb)).rejects.toThrow('ERR_PREVIEW_FAILED')
    // A GIF under the name of a PNG: the answer follows the content and not the ending.
    const gif = await plain(9, 9).gif().toBuffer()
    expect(await preview('a.png', gif)).toEqual({ status: 'unsupported' })

    // 5000 × 1800 × 3 is 27,000,000 bytes of noise, stored without compression, while the limit
    // checked below is 26,214,400. The picture is therefore too heavy to be shown as it is.
    const [width, height] = [5000, 1800]
    const noise = sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } })
    const heavy = await preview('heavy.png', await noise.png({ compressionLevel: 0 }).toBuffer())
    if (heavy.status !== 'ready') throw new Error(heavy.status)
    // The preview reports the original size, although the picture behind the url has been scaled
    // to a width of 4096.
    expect(heavy).toMatchObject({ width, height })
    const { bytes, mime } = await files.resource(heavy.displayUrl)
    expect(mime).toBe('image/webp')
    expect(await sharp(bytes).metadata()).toMatchObject({ format: 'webp', width: 4096 })
    expect(bytes.length).toBeLessThan(25 * 1024 * 1024)

    files.closePreview(WINDOW, session(), heavy.displayUrl)
    await expect(files.resource(heavy.displayUrl)).rejects.toThrow('ERR_FILE_GRANT')
  })

  // The content is ten bytes long. An end beyond it is cut, so `0-99` gives everything, and `-3`
  // means the last three. A start at 10, an empty suffix, a range without numbers and a list of
  // two ranges are all refused.
  it.each([
    [undefined, '0123456789'],
    ['bytes=5-', '56789'],
    ['bytes=0-99', '0123456789'],
    ['bytes=2-3', '23'],
    ['bytes=-3', '789'],
    ['bytes=-0', 'ERR_RANGE'],
    ['bytes=10-', 'ERR_RANGE'],
    ['bytes=-', 'ERR_RANGE'],
    ['bytes=0-1,4-5', 'ERR_RANGE'],
  ])('are read by ranges: %s', async (range, expected) => {
    const { download, files, session } = await openFiles()
    const id = await download('voice', '0123456789')
    const url = files.voiceUrl(WINDOW, session(), id, 'audio/mp4')
    // Turns success and failure into a string alike, so one column of the table can hold either.
    const read = files.resource(url, range).then(
      ({ bytes, size }) => {
        // The size is that of the whole file, also when just a part was read.
        expect(size).toBe(10)
        return Buffer.from(bytes).toString()
      },
      (error) => error.code,
    )
    expect(await read).toBe(expected)
  })

  // Each row has the name received, the name saved and what the host is asked to do. Slashes
  // become underscores, so the copy stays in its folder. U+202E reverses the text after it on
  // screen and can hide the real ending, so that file is only revealed. The last name has 257
  // characters and is replaced by `file`.
  it.each([
    ['report.pdf', 'report.pdf', 'open'],
    ['../../.bashrc', '.._.._.bashrc', 'reveal'],
    ['a.desktop', 'a.desktop', 'reveal'],
    ['a.pdf\u202e.sh', 'a.pdf\u202e.sh', 'reveal'],
    [`a.${'x'.repeat(255)}`, 'file', 'reveal'],
  ] as const)('are opened as a copy of their own, or only shown: %s', async (...row) => {
    const [name, saved, way] = row
    const { home, make, host, files, session } = await openFiles()
    const cached = await make('cached.media')
    const open = () => files.openDownloaded(WINDOW, session(), cached, name, false, () => {})
    const copy = join(home, 'exports', 'cached.media', saved)

    await open()
    expect(host[way]).toHaveBeenCalledExactlyOnceWith(copy)
    // The mask covers the execute bits of owner, group and others, and none may be set.
    expect((await stat(copy)).mode & 0o111).toBe(0)
    // The user edits the exported copy. Opening again has to keep that edit, and the cached file
    // must not see it.
    await appendFile(copy, ' of the user')
    await open()
    expect(await readFile(copy, 'utf8')).toBe('text of the user')
    expect(await readFile(cached, 'utf8')).toBe('text')
    // One entry: the second opening made no further copy and left no temporary file behind.
    expect(await readdir(join(home, 'exports', 'cached.media'))).toEqual([saved])
  })

  it('are saved whole where the user wants them, unless the chat is left meanwhile', async () => {
    const { home, download, host, files, session } = await openFiles()
    const id = await download('a.txt', 'text')
    host.save.mockResolvedValueOnce(join(home, 'mine.txt'))
    expect(await files.saveAs(WINDOW, session(), id)).toEqual({ cancelled: false })
    expect(await readFile(join(home, 'mine.txt'), 'utf8')).toBe('text')

    // The window is reset from inside the dialog, after the path was asked for and before it is
    // returned. The save has to notice this afterwards and write nothing.
    host.save.mockImplementationOnce(async () => {
      files.resetWindow(WINDOW)
      return join(home, 'late.txt')
    })
    await expect(files.saveAs(WINDOW, session(), id)).rejects.toThrow('ERR_FILE_GRANT')
    expect(existsSync(join(home, 'late.txt'))).toBe(false)
  })
})

it('opens only web addresses', async () => {
  const { files, host, session } = await openFiles()
  const open = (url: string) => files.openLink(WINDOW, session(), url)
  await open('https://example.org')
  // The slash at the end shows that the host gets the normalised address and not the text that was
  // passed in.
  expect(host.openLink).toHaveBeenCalledExactlyOnceWith('https://example.org/')
  // In the second address, what reads like the host is a user name, and the real host follows the
  // `@`.
  for (const url of ['mailto:a@example.org', 'https://bank.example@evil.example', 'file:///etc']) {
    await expect(open(url)).rejects.toThrow('ERR_ARGUMENT')
  }
})
