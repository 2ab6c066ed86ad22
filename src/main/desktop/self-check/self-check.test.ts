import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { testEncryption } from '../../../../packages/platform-desktop/src/storage/testing/encryption.ts'
import { createDesktopStorage } from '../storage/index.ts'
import { createSelfCheckHost } from './host.ts'

const KEY = 'b08.self-check.v1'

function openProfile(buildInfo: unknown = { version: '1.2' }, encryption = testEncryption()) {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-self-check-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  writeFileSync(join(profile, 'build-info.json'), JSON.stringify(buildInfo))
  const root = join(profile, 'diagnostics', 'b08')
  return {
    /** As at the next start of the program. */
    start: () => createSelfCheckHost(profile, profile, encryption),
    database: join(root, 'database', 'foundation-self-check.db'),
    async tamper(change: (storage: ReturnType<typeof createDesktopStorage>) => Promise<void>) {
      const storage = createDesktopStorage(root, encryption)
      await change(storage)
      await storage.close()
    },
  }
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  return () => vi.restoreAllMocks()
})

const good = { code: null, database: true, secureStorage: true, preferences: true }
const failed = (code: string) => ({
  phase: 'failed',
  code,
  restored: false,
  database: false,
  secureStorage: false,
  preferences: false,
})

it('finds after a restart what it wrote, until it is cleared', async () => {
  const { start, database } = openProfile()
  const first = start()
  expect(await first.execute('verify')).toMatchObject(failed('ERR_SELF_CHECK_EMPTY'))
  expect(await first.execute('write')).toMatchObject({ ...good, phase: 'written', restored: false })
  expect(await first.execute('write')).toMatchObject(failed('ERR_SELF_CHECK_EXISTS'))
  await first.close()
  expect(readFileSync(database).includes('self_check')).toBe(false)

  const second = start()
  onTestFinished(second.close)
  expect(await second.execute('verify')).toMatchObject({
    ...good,
    version: '1.2',
    phase: 'verified',
    restored: true,
  })
  expect(second.snapshot().instance).not.toBe(first.snapshot().instance)
  expect(await second.execute('clear')).toMatchObject({ phase: 'cleared', code: null })
  expect(await second.execute('verify')).toMatchObject(failed('ERR_SELF_CHECK_EMPTY'))
})

it.each<[string, Parameters<ReturnType<typeof openProfile>['tamper']>[0]]>([
  ['ERR_SELF_CHECK_INCOMPLETE', ({ preferences }) => preferences.remove(KEY)],
  [
    'ERR_SELF_CHECK_DATA',
    async ({ secureStorage }) => {
      const stored = (await secureStorage.get(KEY)) ?? ''
      await secureStorage.set(KEY, stored.replace(/[0-9a-f]{64}/, 'A'.repeat(64)))
    },
  ],
  [
    'ERR_SELF_CHECK_MISMATCH',
    ({ preferences }) => preferences.setString(KEY, '{"token":"other","writer":"other"}'),
  ],
  [
    'ERR_DB_UNLOCK',
    async ({ secureStorage }) => {
      const stored = (await secureStorage.get(KEY)) ?? ''
      await secureStorage.set(KEY, stored.replace(/[0-9a-f]{64}/, 'a'.repeat(64)))
    },
  ],
  ['ERR_SELF_CHECK_STORAGE', ({ preferences }) => preferences.setString(KEY, '{')],
])('tells what is wrong: %s', async (code, change) => {
  const { start, tamper } = openProfile()
  const writing = start()
  await writing.execute('write')
  await writing.close()
  await tamper(change)

  const check = start()
  onTestFinished(check.close)
  expect(await check.execute('verify')).toMatchObject(failed(code))
  expect(await check.execute('clear')).toMatchObject({ phase: 'cleared', code: null })
})

it('says so where the system keeps no secrets', async () => {
  const encryption = { ...testEncryption(), isEncryptionAvailable: () => false }
  const check = openProfile(undefined, encryption).start()
  onTestFinished(check.close)
  expect(await check.execute('write')).toMatchObject(failed('ERR_SECURE_STORAGE_UNAVAILABLE'))
})

it('does one thing at a time, and nothing once it is closed', async () => {
  const check = openProfile().start()
  const writing = check.execute('write')
  await expect(check.execute('clear')).rejects.toThrow('ERR_SELF_CHECK_BUSY')
  await check.close()
  expect(await writing).toMatchObject({ phase: 'written', lastOperation: 'write' })
  await expect(check.execute('clear')).rejects.toThrow('ERR_DESKTOP_STOPPED')
})

it('needs the build to say its version', () => {
  expect(openProfile({ commit: 'a' }).start).toThrow('ERR_SELF_CHECK_BUILD_INFO')
})
