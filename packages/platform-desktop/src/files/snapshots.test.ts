/*
 * Runs the file store and the plain save against real files in a fresh temporary directory for
 * each test. A store is made under a parent directory, captures a small file, and the tests then
 * look both at its answers and at what lies on the disk. Errors are matched by their code, which
 * is also their message. The `copies` helper lists the parent, so it works once a store has
 * created that directory.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, describe, expect, it } from 'vitest'
import { temporaryDirectory } from '../../../persistence/src/testing/database.ts'
import { createFileStore, fileError, saveFileBytes } from './index.ts'

/**
 * The size limit in bytes that each store here is given; the "too much" case below goes one byte
 * over it.
 */
const LIMIT = 1_000_000
/** SHA-256 of "abc", as published. */
const ABC = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad'
/**
 * Gives a plain `Uint8Array` of the UTF-8 bytes, the same type that `read` returns.
 */
const bytes = (text: string): Uint8Array => new Uint8Array(Buffer.from(text))

let home: string
let parent: string
let file: string

// The parent is named but not created, since `createFileStore` has to make it along with the
// missing `profile` above it.
beforeEach(async () => {
  home = temporaryDirectory()
  parent = join(home, 'profile', 'copies')
  file = join(home, 'what is this?.txt')
  await writeFile(file, 'abc')
})

/** All copies under the parent, whichever run they are of. */
const copies = async () =>
  (await readdir(parent, { recursive: true, withFileTypes: true })).filter((one) => one.isFile())

describe('copies', () => {
  it('hold what the file was, under a name that no file system refuses', async () => {
    const store = await createFileStore(parent, LIMIT)
    const snapshot = await store.capture(file)
    expect(snapshot).toMatchObject({
      original: file,
      name: 'what is this?.txt',
      size: 3,
      digest: ABC,
    })
    // `mkdtemp` adds six characters to the prefix, and the UUID has 36. Both spaces and the
    // question mark become underscores, while the dot of the extension stays.
    expect(snapshot.path).toMatch(/files-\w{6}\/[0-9a-f-]{36}-what_is_this_.txt$/)
    // The mask drops the bits for the file type and leaves the permissions: read and write for the
    // owner alone.
    expect((await stat(snapshot.path)).mode & 0o777).toBe(0o600)

    // The copy must keep the old bytes although the original has changed.
    await writeFile(file, 'other')
    expect(await store.read(snapshot)).toEqual(bytes('abc'))
    // A range includes its start and excludes its end, so 1 to 2 of "abc" is "b", and 3 to 3 is
    // empty but valid.
    expect(await store.read(snapshot, 1, 2)).toEqual(bytes('b'))
    expect(await store.read(snapshot, 3, 3)).toEqual(bytes(''))
    // For a size of 3 these are an end past the last byte, an end before the start, a negative
    // start and a fraction.
    for (const range of [
      [0, 4],
      [2, 1],
      [-1, 2],
      [0.5, 2],
    ]) {
      await expect(store.read(snapshot, ...range)).rejects.toThrow('ERR_ARGUMENT')
    }
    // The check compares digests, so "other" fails, and writing "abc" again makes the same
    // snapshot valid once more.
    await expect(store.validateOriginal(snapshot)).rejects.toThrow('ERR_FILE_UNAVAILABLE')
    await writeFile(file, 'abc')
    await store.validateOriginal(snapshot)
  })

  it('are made of bytes too, and go with their release', async () => {
    const store = await createFileStore(parent, LIMIT)
    // Each of the 200 characters takes three bytes in UTF-8, but becomes one underscore. Of the
    // resulting 204 characters the last 120 are kept, so the extension survives.
    const snapshot = await store.captureBytes(bytes('abc'), `${'长'.repeat(200)}.png`)
    expect(snapshot).toMatchObject({ size: 3, digest: ABC })
    // Without an original there is nothing to compare, and the check passes.
    await store.validateOriginal(snapshot)
    await store.release(snapshot)
    // A second release finds the path no longer owned and does nothing.
    await store.release(snapshot)
    expect(await copies()).toEqual([])
    await expect(store.read(snapshot)).rejects.toThrow('ERR_FILE_GRANT')
  })

  // Each row gives the title, the expected code and a function that puts something at the path. A
  // pipe matters because opening one for reading can wait for a writer without end.
  it.each([
    ['a link', 'ERR_FILE_UNAVAILABLE', (path: string) => symlink(file, path)],
    ['a pipe', 'ERR_FILE_UNAVAILABLE', async (path: string) => execFileSync('mkfifo', [path])],
    ['a directory', 'ERR_FILE_UNAVAILABLE', (path: string) => mkdir(path)],
    ['nothing', 'ENOENT', async () => {}],
    ['too much', 'ERR_FILE_TOO_LARGE', (path: string) => writeFile(path, Buffer.alloc(LIMIT + 1))],
  ])('are not made of %s', async (_, code, make) => {
    const store = await createFileStore(parent, LIMIT)
    const path = join(home, 'other')
    await make(path)
    await expect(store.capture(path)).rejects.toThrow(code)
    // The copy is created before the source is read, so a refused source must also take the empty
    // or partial copy with it.
    expect(await copies()).toEqual([])
  })

  // The first store is never closed, which leaves its directory behind as a crash would. The
  // second start removes it by its prefix.
  it('of a run that crashed are gone after the next start', async () => {
    const crashed = await createFileStore(parent, LIMIT)
    await crashed.capture(file)
    expect(await copies()).toHaveLength(1)
    await createFileStore(parent, LIMIT)
    expect(await copies()).toEqual([])
  })

  it('are all gone once the store is closed', async () => {
    const store = await createFileStore(parent, LIMIT)
    const [first, second] = [await store.capture(file), await store.capture(file)]
    // Not awaited, so this capture is still under way when `close` begins. It passed the first
    // check while the store was open and is stopped by a later one.
    const late = store.capture(file).catch(fileError)
    await store.close()
    expect(await late).toBe('ERR_FILE_GRANT')
    // Not just the copies but the store's own directory is gone.
    expect(await readdir(parent)).toEqual([])
    await expect(store.capture(file)).rejects.toThrow('ERR_FILE_GRANT')
    await expect(store.read(first)).rejects.toThrow('ERR_FILE_GRANT')
    // Releasing after the close must not throw, since the path is no longer owned.
    await store.release(second)
  })

  it('are all tried, even if one cannot be removed', async () => {
    const store = await createFileStore(parent, LIMIT)
    const { path } = await store.capture(file)
    await store.capture(file)
    // A directory in place of the copy makes its removal fail, because copies are removed without
    // recursion. The other copy must go all the same; `copies` counts files, so the directory is
    // not in its list.
    await rm(path)
    await mkdir(path)
    await expect(store.close()).rejects.toThrow('ERR_FILE_CLEANUP')
    expect(await copies()).toEqual([])
  })
})

describe('saving', () => {
  it('replaces a file as a whole, or leaves it', async () => {
    const store = await createFileStore(parent, LIMIT)
    const snapshot = await store.capture(file)
    const target = join(home, 'saved.txt')
    await store.save(snapshot, target)
    expect(await readFile(target, 'utf8')).toBe('abc')

    // Called after the temporary file is written and before the rename, so throwing here leaves
    // the target untouched.
    const revoked = () => {
      throw new Error('ERR_SESSION')
    }
    await expect(saveFileBytes(bytes('new'), target, revoked)).rejects.toThrow('ERR_SESSION')
    expect(await readFile(target, 'utf8')).toBe('abc')
    await saveFileBytes(bytes('new'), target)
    expect(await readFile(target, 'utf8')).toBe('new')
    // The full listing also proves that neither the failed nor the successful save left a
    // temporary file beside the target.
    expect((await readdir(home)).sort()).toEqual(['profile', 'saved.txt', 'what is this?.txt'])

    // Neither the user's original nor a copy the store owns may be overwritten through `save`.
    for (const path of [file, snapshot.path]) {
      await expect(store.save(snapshot, path)).rejects.toThrow('ERR_ARGUMENT')
    }
  })

  // `lstat` looks at the link itself, which is not a plain file, so the save is refused before
  // anything is written.
  it('follows no link', async () => {
    const link = join(home, 'link')
    await symlink(file, link)
    await expect(saveFileBytes(bytes('new'), link)).rejects.toThrow('ERR_ARGUMENT')
    expect(await readFile(file, 'utf8')).toBe('abc')
  })
})

// Each error gets a `code` property, as Node's own system errors have. A full disk and an
// exhausted quota are told alike.
it.each([
  ['ENOSPC', 'ERR_DISK_FULL'],
  ['EDQUOT', 'ERR_DISK_FULL'],
  ['EACCES', 'ERR_FILE_UNAVAILABLE'],
])('tells of %s as %s', (code, told) => {
  expect(fileError(Object.assign(new Error(code), { code }))).toBe(told)
})
