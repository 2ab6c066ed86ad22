import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { localeTable } from '@quorl/ui-shared/i18n'
import { expect, it, onTestFinished, vi } from 'vitest'
import { testEncryption } from '../../../packages/platform-desktop/src/storage/testing/encryption.ts'
import type { SafeStorage } from '../../shell/index.ts'
import { explain } from './tell-failure.ts'

const KEYRING = localeTable('DESKTOP_KEYRING_MISSING').de
const { settings, secrets, diskFull, denied } = localeTable('DESKTOP_START_FAILED').de

const safe = { getSelectedStorageBackend: () => 'gnome_libsecret', ...testEncryption() }
const locked: SafeStorage = { ...safe, isEncryptionAvailable: () => false }
const coded = (code: string) => Object.assign(new Error(code), { code })

it.each<[string, string | undefined, string | undefined, string?, SafeStorage?, unknown?]>([
  ['emptied preferences', settings, 'storage/preferences', 'preferences/preferences.json', safe],
  ['secrets of another keyring', secrets, 'storage', 'secure/secrets.bin', safe],
  ['a locked keyring', KEYRING, undefined, 'secure/secrets.bin', locked],
  ['a full disk', diskFull, undefined, undefined, safe, coded('ENOSPC')],
  ['a missing right', denied, undefined, undefined, undefined, coded('EACCES')],
  ['what no user can mend', undefined, undefined, undefined, safe, coded('ERR_SHELL_ENGINE')],
])('tells of %s, and names a folder only for what does not open', async (...row) => {
  const [, sentence, folder, emptied, keyring, error] = row
  vi.stubEnv('LANGUAGE', 'de')
  onTestFinished(() => void vi.unstubAllEnvs())
  const profile = mkdtempSync(join(tmpdir(), 'quorl-profile-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  if (emptied) {
    const file = join(profile, 'storage', emptied)
    mkdirSync(join(file, '..'), { recursive: true })
    writeFileSync(file, '')
  }

  const told = await explain(profile, error, keyring)

  expect(told).toBe(folder ? `${sentence}\n\n${join(profile, folder)}` : sentence)
})
