import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { hasCode, messageOf } from '@quorl/app-core/lib'
import { SECURE_STORAGE_UNAVAILABLE } from '@quorl/app-core/storage'
import { localeTable, systemUiLocale, UI_LOCALES } from '@quorl/ui-shared/i18n'
import { openDialogs, type SafeStorage, systemLanguage } from '../../shell/index.ts'
import { isAccessDenied, isDiskFull } from '../desktop/log/index.ts'
import { createDesktopStorage } from '../desktop/storage/index.ts'
import { APPLICATION } from './application.ts'

/** With less, the page's engine may end before it has a page. */
const ENGINE_BYTES = 1 << 20

async function failureOf(work: () => unknown): Promise<unknown> {
  try {
    await work()
    return undefined
  } catch (error) {
    return error
  }
}

function writeAsTheEngine(profile: string): void {
  const folder = join(profile, 'engine')
  const path = join(folder, `${randomUUID()}.tmp`)
  try {
    mkdirSync(folder, { recursive: true })
    writeFileSync(path, Buffer.alloc(ENGINE_BYTES))
  } finally {
    rmSync(path, { force: true })
  }
}

/** Whether what is saved there would open again only if it were another file. */
const isUnreadable = (error: unknown): boolean =>
  hasCode(
    error,
    'ERR_SECURE_STORAGE_READ',
    'ERR_STORAGE_CORRUPT',
    'ERR_STORAGE_UNSAFE_DIRECTORY',
    'ERR_STORAGE_UNSAFE_FILE',
  )

/** Nothing where nobody could do anything about it. */
export async function explain(profile: string, error?: unknown, safe?: SafeStorage) {
  const locale = systemUiLocale(UI_LOCALES, systemLanguage(APPLICATION.languages))
  const texts = localeTable('DESKTOP_START_FAILED')[locale]
  const faults = [error]
  if (safe) {
    const { preferences, secureStorage } = createDesktopStorage(profile, safe)
    const settings = await failureOf(() => preferences.getString(''))
    const secrets = await failureOf(() => secureStorage.get(''))
    const storage = join(profile, 'storage')
    if (isUnreadable(settings)) return `${texts.settings}\n\n${join(storage, 'preferences')}`
    if (hasCode(secrets, SECURE_STORAGE_UNAVAILABLE)) {
      return localeTable('DESKTOP_KEYRING_MISSING')[locale]
    }
    if (isUnreadable(secrets)) return `${texts.secrets}\n\n${storage}`
    faults.push(settings, secrets)
  }
  faults.push(await failureOf(() => writeAsTheEngine(profile)))
  if (faults.some(isDiskFull)) return texts.diskFull
  return faults.some(isAccessDenied) ? texts.denied : undefined
}

async function tell(...failure: Parameters<typeof explain>): Promise<void> {
  // The program's own words are in English alone, but whoever clicked on its icon sees nothing else.
  const message = (await explain(...failure)) ?? messageOf(failure[1])
  const dialogs = await openDialogs(APPLICATION.productName)
  dialogs.error(APPLICATION.productName, message).catch(() => {})
}

let told: Promise<void> | undefined

/**
 * Says why the program ends: once, though several parts may fail of the same. The message stays until
 * it has been read; the program needn't wait for that. `safe` is given where it was the saved accounts
 * that did not come back.
 */
export function tellFailure(...failure: Parameters<typeof explain>): Promise<void> {
  told ??= tell(...failure).catch(() => {})
  return told
}
