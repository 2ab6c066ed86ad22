import { AppCoreError, hasCode } from '@quorl/app-core/lib'
import type { AccountDb, DesktopDatabase } from '../database/index.ts'
import { upsert } from './upsert.ts'

/** The picture that is shown for a user or group, in a file that was seen to be readable. */
export interface AvatarDisplayRow {
  kind: 'user' | 'group'
  id: string
  ref: string
  uri: string
}

const OBSOLETE = 'ERR_AVATAR_OBSOLETE'

export function createAvatarDisplayDao(accounts: Pick<AccountDb, 'dbWrite' | 'getAccountDb'>) {
  const { dbWrite, getAccountDb } = accounts

  return {
    loadAvatarDisplays: (db: DesktopDatabase): Promise<AvatarDisplayRow[]> =>
      dbWrite(async () => {
        if (getAccountDb() !== db) return []
        return db.getAllAsync(
          `SELECT entity_kind AS kind, entity_id AS id, avatar_ref AS ref, file_uri AS uri
           FROM avatar_display`,
        )
      }),

    /** Whether the row was written and is still wanted. The caller may lose interest meanwhile. */
    saveAvatarDisplay: (
      db: DesktopDatabase,
      { kind, id, ref, uri }: AvatarDisplayRow,
      isCurrent: () => boolean,
    ): Promise<boolean> =>
      dbWrite(async () => {
        if (getAccountDb() !== db || !isCurrent()) return false
        const assertCurrent = () => {
          if (!isCurrent()) throw new AppCoreError(OBSOLETE, 'another avatar is wanted by now')
        }
        const target = { table: 'avatar_display', key: ['entity_kind', 'entity_id'] }
        const row = { entity_kind: kind, entity_id: id, avatar_ref: ref, file_uri: uri }
        try {
          await db.withTransactionAsync(async () => {
            assertCurrent()
            await upsert(db, target, row)
            assertCurrent()
          })
        } catch (error) {
          if (hasCode(error, OBSOLETE)) return false
          throw error
        }
        return isCurrent()
      }),

    /** Says yes of a database that is no longer the current one, so that nobody deletes a file. */
    avatarDisplayUsesRef: (db: DesktopDatabase, ref: string): Promise<boolean> =>
      dbWrite(async () => {
        if (getAccountDb() !== db) return true
        const sql = 'SELECT 1 FROM avatar_display WHERE avatar_ref = ? LIMIT 1'
        return (await db.getFirstAsync(sql, ref)) !== null
      }),
  }
}
