import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { prepareAccountDatabaseDirectory } from './database-directory.ts'

/** A profile with these entries; those that end in a slash are directories. */
function profileWith(...entries: string[]): string {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-profile-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  for (const entry of entries) {
    if (entry.endsWith('/')) mkdirSync(join(profile, entry), { recursive: true })
    else writeFileSync(join(profile, entry), '')
  }
  return profile
}

it.each([
  ['nothing', [], []],
  ['a directory of something else', ['databases/', 'databases/other.db'], ['databases']],
  [
    'databases, one by its log alone',
    ['databases/', 'databases/kestro-ab.db-wal', 'databases/notes'],
    ['account-databases', 'account-databases/kestro-ab.db-wal', 'account-databases/notes'],
  ],
])('moves what an earlier version left, if it is databases: %s', (_, left, found) => {
  const profile = profileWith(...left)
  expect(prepareAccountDatabaseDirectory(profile)).toBe(join(profile, 'account-databases'))
  expect(readdirSync(profile, { recursive: true })).toEqual(expect.arrayContaining(found))
})

it.each([
  ['ERR_DESKTOP_LEGACY_DATABASE_DIRECTORY', ['databases']],
  [
    'ERR_DESKTOP_DATABASE_DIRECTORY_CONFLICT',
    ['databases/', 'databases/kestro-ab.db', 'account-databases/'],
  ],
])('touches nothing where both could be meant: %s', (code, left) => {
  const profile = profileWith(...left)
  const before = readdirSync(profile, { recursive: true })
  expect(() => prepareAccountDatabaseDirectory(profile)).toThrow(code)
  expect(readdirSync(profile, { recursive: true })).toEqual(before)
})

it('follows no link', () => {
  const profile = profileWith('elsewhere/', 'elsewhere/kestro-ab.db')
  symlinkSync('elsewhere', join(profile, 'databases'))
  expect(() => prepareAccountDatabaseDirectory(profile)).toThrow('ERR_DESKTOP_LEGACY')
})
