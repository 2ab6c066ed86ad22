/*
 * Runs the avatar file system against a fresh temporary directory and, where a download is needed,
 * a real HTTP server on the loopback address. The hook builds a new file system before each test,
 * so no files carry over. A test that downloads calls `serve`, which starts its own server and
 * registers its shutdown for the end of that test. The tests follow a picture from download to
 * removal, then cancel, overflow and redirect a download, and finally try paths and schemes that
 * must be refused.
 */
import { stat } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { fileURLToPath } from 'node:url'
import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { temporaryDirectory } from '../../../persistence/src/testing/database.ts'
import { type AvatarFileSystem, createDesktopAvatarFileSystem } from './index.ts'

let files: AvatarFileSystem

beforeEach(() => {
  files = createDesktopAvatarFileSystem(temporaryDirectory())
})

/**
 * The stream pulls these one at a time, so little memory is held. The 26th megabyte is the one
 * that passes the limit of 25.
 */
function* endless() {
  for (;;) yield Buffer.alloc(1024 * 1024)
}

/** Serves two bytes at "/", where "/moved" leads, never ends "/slow" or "/huge", and knows no more. */
async function serve(): Promise<string> {
  // "/slow" gets one byte and no `end`, so its body stays open until one side closes the
  // connection.
  const server = createServer(({ url }, response) => {
    if (url === '/slow') response.write('A')
    else if (url === '/huge') Readable.from(endless()).pipe(response)
    else if (url === '/moved') response.writeHead(302, { location: '/' }).end()
    else response.writeHead(url === '/' ? 200 : 404).end('AB')
  })
  await new Promise<void>((done) => {
    // Port 0 lets the system pick a free port, which is read back from `address()` below.
    server.listen(0, '127.0.0.1', done)
  })
  onTestFinished(() => {
    // `close` alone would wait for the connections that "/slow" and "/huge" leave open.
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

it('downloads, moves, reads and removes', async () => {
  const base = await serve()
  const folder = `${files.documentDirectory}avatar-cache/a1/`
  await files.makeDirectoryAsync(folder)
  // The mask drops the bits for the kind of file and leaves the permissions.
  expect((await stat(fileURLToPath(folder))).mode & 0o777).toBe(0o700)
  const temporary = `${folder}x.tmp-1`

  expect(await files.createDownloadResumable(`${base}/none`, temporary).downloadAsync()).toEqual({
    status: 404,
  })
  // The 404 came with a body, yet only a successful answer opens the target file.
  expect(await files.getInfoAsync(temporary)).toEqual({ exists: false })
  expect(await files.createDownloadResumable(base, temporary).downloadAsync()).toEqual({
    status: 200,
  })
  await files.moveAsync({ from: temporary, to: `${folder}x` })
  await files.copyAsync({ from: `${folder}x`, to: `${folder}y` })
  // The default encoding is base64, and "QUI=" is "AB".
  expect(await files.readAsStringAsync(`${folder}y`)).toBe('QUI=')
  expect(await files.getInfoAsync(`${folder}x`)).toMatchObject({ isDirectory: false, size: 2 })
  await files.deleteAsync(`${folder}x`)
  // A second removal passes because `idempotent` defaults to true.
  await files.deleteAsync(`${folder}x`)
  await expect(files.deleteAsync(`${folder}x`, { idempotent: false })).rejects.toThrow('ENOENT')
  expect(await files.readDirectoryAsync(folder)).toEqual(['y'])
})

it('can give up a download in its middle', async () => {
  const base = await serve()
  await files.makeDirectoryAsync(files.cacheDirectory)
  const task = files.createDownloadResumable(`${base}/slow`, `${files.cacheDirectory}a`)
  // The handler is attached at once, so that the rejection caused by the cancelling is never
  // unhandled.
  const download = task.downloadAsync().catch((error) => error)
  const info = () => files.getInfoAsync(`${files.cacheDirectory}a`)
  // Waits until the one byte is on disk, so that the abort strikes the writing and not the
  // request.
  await expect.poll(info, { timeout: 30_000 }).toMatchObject({ size: 1 })
  await task.cancelAsync()
  expect(await download).toMatchObject({ name: 'AbortError' })
})

it('stops a download that has become too large', async () => {
  const base = await serve()
  await files.makeDirectoryAsync(files.cacheDirectory)
  const task = files.createDownloadResumable(`${base}/huge`, `${files.cacheDirectory}a`)
  await expect(task.downloadAsync()).rejects.toThrow('ERR_AVATAR_TOO_LARGE')
})

it('is led nowhere else', async () => {
  const target = `${files.cacheDirectory}x`
  const download = files.createDownloadResumable(`${await serve()}/moved`, target)
  await expect(download.downloadAsync()).rejects.toThrow('fetch failed')
})

it('stays inside its directory, and on the web', async () => {
  // `documentDirectory` lies one level below the root, so two steps up leave it. The single ".."
  // further down ends at the root itself, which is refused as well.
  const outside = `${files.documentDirectory}../../x`
  await expect(files.getInfoAsync(outside)).rejects.toThrow('ERR_AVATAR_PATH')
  await expect(files.getInfoAsync(`${files.documentDirectory}..`)).rejects.toThrow(
    'ERR_AVATAR_PATH',
  )
  const inside = `${files.cacheDirectory}x`
  await expect(files.moveAsync({ from: inside, to: outside })).rejects.toThrow('ERR_AVATAR_PATH')
  // The checks run when the task is created, not in `downloadAsync`, so this throws instead of
  // rejecting.
  expect(() => files.createDownloadResumable('https://a.example', outside)).toThrow(
    'ERR_AVATAR_PATH',
  )
  expect(() => files.createDownloadResumable('file:///etc/passwd', inside)).toThrow(
    'ERR_AVATAR_URL',
  )
})
