import { createGroupVisibleFrom } from '@quorl/app-core/domains/group'
import type { Kv } from '@quorl/app-core/storage'
import { tryOut } from '@quorl/persistence/dao'
import type { DesktopSqlDriver } from '@quorl/persistence/database'
import { isDamaged } from '@quorl/platform-desktop/sql'
import type { SecureStore } from '@quorl/platform-desktop/storage'
import { tellCause } from '../../desktop/log/index.ts'
import { createAccountDatabase } from '../data/index.ts'
import { groupIdsOf } from './account-keys.ts'

export interface DamagedDatabasePorts {
  readonly kv: Kv
  readonly secureStorage: SecureStore
  createSqlDriver(): DesktopSqlDriver
}

/**
 * An account whose database is damaged begins with a new one when it signs in. The old one is kept
 * until the account is removed. Whatever else is wrong with it, the account itself will meet.
 */
export async function replaceDamagedDatabase(
  did: string,
  { kv, secureStorage, createSqlDriver }: DamagedDatabasePorts,
): Promise<void> {
  const database = createAccountDatabase(createSqlDriver(), secureStorage)

  /** To the new one all groups are new, and those would show nothing from before that moment. */
  async function keepGroupsOpen(): Promise<void> {
    const { setGroupVisibleFrom } = createGroupVisibleFrom(kv)
    for (const groupId of await groupIdsOf(secureStorage, did)) {
      await setGroupVisibleFrom(did, groupId, 0)
    }
  }

  try {
    if (await database.readThroughAccountDb(did)) await tryOut(await database.openAccountDb(did))
  } catch (error) {
    if (!isDamaged(error)) return
    tellCause(error)
    await keepGroupsOpen()
    await database.setAsideAccountDb(did)
    console.warn('[desktop-accounts] damaged_database_set_aside')
  } finally {
    await database.closeAccountDb()
  }
}
