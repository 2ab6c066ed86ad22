/*
 * Drives both stores against a real directory, and checks what callers get as well as what lies on
 * the disk. The paths are set anew before each test. Where a test needs a damaged or foreign file,
 * it first awaits a call of a store, which makes the directory, and then writes past the store.
 * The secrets run on the test cipher, parts of which are replaced to bring about a failure.
 */
import { link, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { temporaryDirectory } from '../../../persistence/src/testing/database.ts'
import { createDesktopPreferences, createDesktopSecureStorage } from './index.ts'
import { testEncryption } from './testing/encryption.ts'

let directory: string
let file: string

beforeEach(() => {
  // Nothing here creates these two levels: the store has to.
  directory = join(temporaryDirectory(), 'storage', 'preferences')
  file = join(directory, 'preferences.json')
})

const stored = async () => JSON.parse(await readFile(file, 'utf8')).entries
/**
 * The lowest nine bits are the permissions, the others tell the kind of file: 0o100600 leaves 600.
 */
const modeOf = async (path: string) => ((await stat(path)).mode & 0o777).toString(8)

describe('preferences', () => {
  it('keep the order of their keys, in a file for their owner alone', async () => {
    const preferences = createDesktopPreferences(directory)
    expect(await preferences.getString('a.1')).toBeNull()
    // Neither a read nor an empty removal may bring the file into being.
    await preferences.removeMany([])
    expect(await readdir(directory)).toEqual([])

    await preferences.setString('a.1', 'one')
    await preferences.setString('b', '')
    await preferences.setString('a.2', 'two')
    // A key that is set again keeps its place, so a.1 stays in front of b.
    await preferences.setString('a.1', 'first')
    expect(await preferences.getString('b')).toBe('')
    expect(await preferences.keysWithPrefix('a.')).toEqual(['a.1', 'a.2'])
    expect(await readFile(file, 'utf8')).toBe(
      '{"version":1,"entries":[["a.1","first"],["b",""],["a.2","two"]]}',
    )
    expect([await modeOf(directory), await modeOf(file)]).toEqual(['700', '600'])

    await preferences.removeMany(['a.1', 'unknown', 'b'])
    expect(await stored()).toEqual([['a.2', 'two']])
    expect(await readdir(directory)).toEqual(['preferences.json'])
  })

  // The first two fail in JSON.parse and the last in the decoder. The others fail in the checks of
  // `parseMap`: the key twice gives a map of size 1 for 2 entries.
  it.each([
    ['no JSON', '{"version":1,'],
    ['nothing', ''],
    ['another version', '{"version":2,"entries":[]}'],
    ['an entry of three', '{"version":1,"entries":[["a","b","c"]]}'],
    ['a number', '{"version":1,"entries":[["a",1]]}'],
    ['a key twice', '{"version":1,"entries":[["a","b"],["a","c"]]}'],
    ['bytes that are no text', Buffer.from('7b22ff', 'hex')],
  ])('leave a damaged file alone: %s', async (_, content) => {
    const preferences = createDesktopPreferences(directory)
    // Makes the directory, and lets the store remember that there was no file, so that it has to
    // notice the new one.
    await preferences.getString('a')
    await writeFile(file, content)
    // The write must fail too: it replaces the whole file, and would destroy what could not be
    // read.
    for (const call of [preferences.getString('a'), preferences.setString('a', 'b')]) {
      await expect(call).rejects.toThrow('ERR_STORAGE_CORRUPT')
    }
    expect(await readFile(file)).toEqual(Buffer.from(content))
  })

  // `lstat` does not follow the symbolic link, so that is no regular file. The hard link is one,
  // but its link count is 2.
  it.each([
    ['symbolic', symlink],
    ['hard', link],
  ])('neither read nor replace what a %s link leads to', async (_, make) => {
    const preferences = createDesktopPreferences(directory)
    await preferences.setString('a', 'own')
    const foreign = join(directory, 'foreign.json')
    await writeFile(foreign, '{"version":1,"entries":[["a","foreign"]]}')
    await rm(file)
    await make(foreign, file)
    for (const call of [preferences.getString('a'), preferences.setString('a', 'b')]) {
      await expect(call).rejects.toThrow('ERR_STORAGE_UNSAFE_FILE')
    }
    expect(await readFile(foreign, 'utf8')).toContain('foreign')
  })

  it('notice a second name that their own file gets while it is known', async () => {
    const preferences = createDesktopPreferences(directory)
    await preferences.setString('a', 'own')
    // A new link changes neither inode, size nor modification time, so the stamp stays the same
    // and only the link count gives it away.
    await link(file, join(directory, 'second'))
    await expect(preferences.getString('a')).rejects.toThrow('ERR_STORAGE_UNSAFE_FILE')
  })

  it('refuse a directory that is a link, from the start or later on', async () => {
    const preferences = createDesktopPreferences(directory)
    await preferences.setString('a', 'b')
    const linked = `${directory}-link`
    await symlink(directory, linked)
    // With a slash at the end, `lstat` would follow the link and see a directory. The store has to
    // refuse it all the same.
    const unsafe = createDesktopPreferences(`${linked}/`)
    await expect(unsafe.getString('a')).rejects.toThrow('ERR_STORAGE_UNSAFE_DIRECTORY')
    await expect(unsafe.close()).rejects.toThrow('ERR_STORAGE_UNSAFE_DIRECTORY')

    // Now `lstat` finds nothing at all, which is a failure of the disk and not an unsafe
    // directory.
    await rm(directory, { recursive: true })
    await expect(preferences.getString('a')).rejects.toThrow('ERR_STORAGE_IO')
  })

  it('see what others wrote into the file, through a store or past it', async () => {
    const [one, other] = [createDesktopPreferences(directory), createDesktopPreferences(directory)]
    await Promise.all([one.getString('a'), other.getString('a')])
    // Each store has its own codec and access, so these calls make three batches in one queue.
    // Each loads what the one before has written, and no entry is lost.
    await Promise.all([one.setString('a', '1'), other.setString('b', '2'), one.setString('c', '3')])
    expect(await stored()).toEqual(Object.entries({ a: '1', b: '2', c: '3' }))
    await other.setString('a', '4')
    expect(await one.getString('a')).toBe('4')

    // Only the stamp tells the store that the map it remembers is out of date.
    await writeFile(file, '{"version":1,"entries":[["a","from outside"]]}')
    expect(await one.getString('a')).toBe('from outside')
  })

  it('write nothing where the file would stay as it is', async () => {
    const preferences = createDesktopPreferences(directory)
    await preferences.setString('a', '1')
    await preferences.setString('b', '2')
    // A write puts a new file in the place of the old one while that still exists, so its inode
    // differs. The same inode means that nothing was written.
    const before = await stat(file, { bigint: true })
    await preferences.setString('a', '1')
    await Promise.all([preferences.remove('unknown'), preferences.removeMany(['unknown'])])
    // A new store brings a new codec, so the file is decoded again before the comparison.
    await createDesktopPreferences(directory).setString('b', '2')
    expect(await stat(file, { bigint: true })).toMatchObject({ ino: before.ino })

    // Removed and set again, the key moves to the end. The entries are the same but their order is
    // not, and that has to be written.
    await Promise.all([preferences.remove('a'), preferences.setString('a', '1')])
    expect(await stored()).toEqual(Object.entries({ b: '2', a: '1' }))
  })

  it('finish what was asked before they closed, and take nothing afterwards', async () => {
    const preferences = createDesktopPreferences(directory)
    // Not awaited, so that the store is closed with the write still to be finished.
    const before = preferences.setString('a', 'b')
    const closed = preferences.close()
    await expect(preferences.getString('a')).rejects.toThrow('ERR_STORAGE_CLOSED')
    expect(preferences.close()).toBe(closed)
    await closed
    expect(await stored()).toEqual([['a', 'b']])
    await before
  })
})

describe('secrets', () => {
  const open = (backend = testEncryption(), platform = 'linux') =>
    createDesktopSecureStorage({ directory, backend, platform })

  it('are never on the disk in the clear', async () => {
    const secrets = open()
    await secrets.set('device.session.v1.abc', 'the secret')
    // In latin1 each byte is one character, so the pattern searches the raw bytes.
    const bytes = await readFile(join(directory, 'secrets.bin'), 'latin1')
    expect(bytes).not.toMatch(/device|secret/)
    await secrets.removeByPrefixes(['device.'])
    expect(await secrets.get('device.session.v1.abc')).toBeNull()
  })

  // On Linux a backend must name a known keyring, and one that cannot name itself is refused as
  // well. A check that throws counts as no encryption, and an unlisted platform is refused
  // although its cipher would work.
  it.each([
    ['linux', { getSelectedStorageBackend: () => 'basic_text' }],
    ['linux', { getSelectedStorageBackend: undefined }],
    ['darwin', { isEncryptionAvailable: () => false }],
    ['win32', { isEncryptionAvailable: vi.fn().mockThrow(new Error('no session')) }],
    ['freebsd', {}],
  ])('need the encryption of the system: %s %o', async (platform, fault) => {
    const secrets = open({ ...testEncryption(), ...fault }, platform)
    for (const call of [secrets.get('a'), secrets.set('a', 'b')]) {
      await expect(call).rejects.toThrow('ERR_SECURE_STORAGE_UNAVAILABLE')
    }
    // The check comes before any look at the file, so none is made.
    expect(await readdir(directory)).toEqual([])
  })

  it('tell a keyring that changed from a damaged file', async () => {
    await open().set('a', 'b')
    const decryptString = () => {
      throw new Error('another key')
    }
    // `decodeMap` passes on the error of the codec with its own code. A write has to decrypt the
    // old map first, so it fails before it can replace anything.
    const foreign = open({ ...testEncryption(), decryptString })
    await expect(foreign.get('a')).rejects.toThrow('ERR_SECURE_STORAGE_READ')
    await expect(foreign.set('a', 'c')).rejects.toThrow('ERR_SECURE_STORAGE_READ')
    expect(await open().get('a')).toBe('b')
  })

  it('are not quoted by the error about a damaged file', async () => {
    await open().get('a')
    // This decrypts well but is no JSON, as the value lacks its quotes. A parser's message may
    // quote that place, and `inspect` would show it even in a cause.
    const damaged = testEncryption().encryptString('{"entries":[["a",hunter2]]}')
    await writeFile(join(directory, 'secrets.bin'), damaged)
    const error = await open()
      .get('a')
      .catch((error) => error)
    expect(error.code).toBe('ERR_STORAGE_CORRUPT')
    expect(inspect(error)).not.toContain('hunter2')
  })

  it('are decrypted once, however often they are read and written', async () => {
    await open().set('a', 'b')
    const decryptString = vi.fn(testEncryption().decryptString)
    const secrets = open({ ...testEncryption(), decryptString })
    // This loads and decrypts the file, then keeps the written map with its new stamp. The reads
    // after it find the same stamp and decrypt nothing.
    await secrets.set('c', 'd')
    expect([await secrets.get('a'), await secrets.get('c')]).toEqual(['b', 'd'])
    expect(decryptString).toHaveBeenCalledOnce()
  })

  it('share one write when they come together, and a failure hits its own caller alone', async () => {
    const { encryptString, ...rest } = testEncryption()
    // It sees the text of the whole map, so one refused value fails the write for all who share
    // it.
    const encrypt = vi.fn((text: string) => {
      if (text.includes('refused')) throw new Error('too much')
      return encryptString(text)
    })
    const secrets = open({ ...rest, encryptString: encrypt })
    await secrets.get('a')

    const calls = ['a', 'b', 'c'].flatMap((key) => [
      secrets.get(key),
      secrets.set(key, 'accepted'),
      secrets.get(key),
    ])
    // For each key, the read before the write finds nothing and the read after it the new value,
    // though one encryption serves all nine calls.
    const eachKey = [null, undefined, 'accepted']
    expect(await Promise.all(calls)).toEqual([...eachKey, ...eachKey, ...eachKey])
    expect(encrypt).toHaveBeenCalledOnce()

    // The shared write fails, so each call is tried alone: a is written, b fails, the read finds
    // the earlier b, and c is written.
    const outcomes = await Promise.allSettled([
      secrets.set('a', 'new'),
      secrets.set('b', 'refused'),
      secrets.get('b'),
      secrets.set('c', 'new'),
    ])
    expect(outcomes).toMatchObject([
      { status: 'fulfilled' },
      { reason: { code: 'ERR_SECURE_STORAGE_WRITE' } },
      { value: 'accepted' },
      { status: 'fulfilled' },
    ])
    expect([await secrets.get('a'), await secrets.get('c')]).toEqual(['new', 'new'])
  })
})
