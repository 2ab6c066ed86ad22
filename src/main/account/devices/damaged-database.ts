import { createGroupVisibleFrom } from '@quorl/app-core/domains/group'
import { messageOf } from '@quorl/app-core/lib'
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
 * until the account is removed. Whatever else is wrong, the account itself will meet.
 */
export async function replaceDamagedDatabase(
  did: string,
  { kv, secureStorage, createSqlDriver }: DamagedDatabasePorts,
): Promise<void> {
  const database = createAccountDatabase(createSqlDriver(), secureStorage)

  async function hasDamage(): Promise<boolean> {
    try {
      if (await database.readThroughAccountDb(did)) await tryOut(await database.openAccountDb(did))
      return false
    } catch (error) {
      if (isDamaged(error)) tellCause(error)
      return isDamaged(error)
    } finally {
      await database.closeAccountDb()
    }
  }

  /** All groups are new to the new one, and would show nothing from before that moment. */
  async function keepGroupsOpen(): Promise<void> {
    const { setGroupVisibleFrom } = createGroupVisibleFrom(kv)
    for (const groupId of await groupIdsOf(secureStorage, did)) {
      await setGroupVisibleFrom(did, groupId, 0)
    }
  }

  if (!(await hasDamage())) return
  try {
    await keepGroupsOpen()
    await database.setAsideAccountDb(did)
    console.warn('[desktop-accounts] damaged_database_set_aside')
  } catch (error) {
    console.warn('[desktop-accounts] damaged_database_stays', messageOf(error))
  }
}
