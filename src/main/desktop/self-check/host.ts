import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import type { StringEncryption } from '@quorl/platform-desktop/storage'
import { createDesktopStorage } from '../storage/index.ts'
import { createSelfCheck, DATABASE_FILE, type SelfCheck, SelfCheckError } from './self-check.ts'

/** The version that the build wrote beside the program. */
function readVersion(program: string): string {
  const { version } = JSON.parse(readFileSync(join(program, 'build-info.json'), 'utf8'))
  if (typeof version !== 'string') throw new SelfCheckError('ERR_SELF_CHECK_BUILD_INFO')
  return version
}

/** The check with stores of its own, apart from those of any account. */
export function createSelfCheckHost(
  profile: string,
  program: string,
  backend: StringEncryption,
): SelfCheck {
  const version = readVersion(program)
  const root = join(profile, 'diagnostics', 'b08')
  const directory = join(root, 'database')
  const storage = createDesktopStorage(root, backend)
  const exists = (suffix: string) => existsSync(join(directory, DATABASE_FILE + suffix))
  const check = createSelfCheck({
    storage,
    driver: createDesktopSqlDriver({ directory }),
    hasDatabase: () => exists(''),
    hasDatabaseFiles: () => ['', '-wal', '-shm', '-journal'].some(exists),
    version,
  })

  return {
    ...check,
    async close() {
      await check.close()
      await storage.close()
    },
  }
}
