/*
 * Runs replaceDamagedDatabase on one unreadable file in a temporary directory and compares the
 * file names left there. Each row overrides at most one method of the driver or the secret store,
 * so that a read that merely fails is told apart from real damage, which alone may move the file.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createKv } from '@quorl/app-core/storage'
import type { DesktopSqlDriver } from '@quorl/persistence/database'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import type { SecureStore } from '@quorl/platform-desktop/storage'
import { expect, it, onTestFinished } from 'vitest'
import {
  createDisk,
  preferencesOn,
  secretsOn,
} from '../../../../packages/app-core/src/storage/testing/disk.ts'
import { immortal } from '../../../../packages/app-core/src/storage/testing/life.ts'
import { replaceDamagedDatabase } from './damaged-database.ts'

const ACCOUNT = 'a'.repeat(32)

const failing = () => Promise.reject(new Error('EIO'))

it.each<[string, boolean, Partial<DesktopSqlDriver>, Partial<SecureStore>]>([
  ['its key is gone', true, {}, {}],
  ['the disk fails to read it', false, { readThrough: failing }, {}],
  ['the keyring does not answer', false, {}, { get: failing }],
])('is moved aside where %s: %s', async (_, isMoved, driver, secrets) => {
  const directory = mkdtempSync(join(tmpdir(), 'quorl-damaged-'))
  onTestFinished(() => rmSync(directory, { recursive: true }))
  // Plain text is no database, and nothing has stored a key for it on the new disk, so the first
  // row needs no override.
  writeFileSync(join(directory, `kestro-${ACCOUNT}.db`), 'locked with another key')
  const disk = createDisk()
  await replaceDamagedDatabase(`did:vq:${ACCOUNT}`, {
    kv: createKv(preferencesOn(disk, immortal)),
    secureStorage: { ...secretsOn(disk, immortal), close: async () => {}, ...secrets },
    createSqlDriver: () => ({ ...createDesktopSqlDriver({ directory }), ...driver }),
  })
  const name = isMoved ? `kestro-${ACCOUNT}-damaged-1.db` : `kestro-${ACCOUNT}.db`
  // Comparing the whole listing also rules out a second file beside it.
  expect(readdirSync(directory)).toEqual([name])
})
