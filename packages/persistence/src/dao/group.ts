/*
 * Stores the account's own groups, the ids of dissolved ones and the member rosters, with the
 * database calls of the returned methods run through the dbWrite that the factory is given. Rows
 * become records in memberOf, where NULL columns get defaults, and records become bound values in
 * valuesOf. Replacing a roster compares both sides in that form and then deletes and writes in
 * chunks. Adding or removing a single member uses the same two statements with a list of one.
 */
import type { GroupMember, MyGroup } from '@quorl/app-core/domains/group'
import type { DbWrite, DesktopDatabase, SqlValue } from '../database/index.ts'
import { upsert } from './upsert.ts'

interface MemberRow {
  group_id: string
  member_ref: string
  role: MyGroup['role'] | null
  joined_epoch: number | null
  status: GroupMember['status'] | null
  mute_until: number
}

/**
 * Keeps a statement below SQLite's limit on bound values: a full chunk of members binds 100 × 6 =
 * 600, a full chunk of deletions 101.
 */
const CHUNK = 100

/**
 * 250 items give slices of 100, 100 and 50. An empty list yields nothing, so no statement with an
 * empty VALUES list is built from it.
 */
function* chunksOf<T>(items: readonly T[]): Generator<readonly T[]> {
  for (let start = 0; start < items.length; start += CHUNK) yield items.slice(start, start + CHUNK)
}

const memberOf = (row: MemberRow): GroupMember => ({
  groupId: row.group_id,
  memberRef: row.member_ref,
  role: row.role ?? 'member',
  joinedEpoch: row.joined_epoch ?? 0,
  status: row.status ?? 'active',
  muteUntil: row.mute_until,
})

/**
 * The order must match the column list in writeMembers, as values are bound by position. An absent
 * muteUntil becomes 0, the same as a stored row that is not muted.
 */
const valuesOf = (member: GroupMember): SqlValue[] => [
  member.groupId,
  member.memberRef,
  member.role,
  member.joinedEpoch,
  member.status,
  member.muteUntil ?? 0,
]

/**
 * Compares what would be stored, not the objects, so a member without muteUntil equals one with 0.
 * A new column has to be added to valuesOf too, or a change in it would go unnoticed.
 */
const isSame = (a: GroupMember, b: GroupMember): boolean => {
  const others = valuesOf(b)
  return valuesOf(a).every((value, index) => value === others[index])
}

/**
 * The array of placeholder groups turns into text joined by commas, one group for each member. The
 * list must not be empty, or the SQL is invalid. A member already stored is overwritten in the
 * four columns outside the key.
 */
async function writeMembers(db: DesktopDatabase, members: readonly GroupMember[]): Promise<void> {
  await db.runAsync(
    `INSERT INTO group_member (group_id, member_ref, role, joined_epoch, status, mute_until)
     VALUES ${members.map(() => '(?, ?, ?, ?, ?, ?)')}
     ON CONFLICT (group_id, member_ref) DO UPDATE SET role = excluded.role,
       joined_epoch = excluded.joined_epoch, status = excluded.status,
       mute_until = excluded.mute_until`,
    members.flatMap(valuesOf),
  )
}

async function readMembers(db: DesktopDatabase, groupId: string): Promise<GroupMember[]> {
  const sql = 'SELECT * FROM group_member WHERE group_id = ?'
  return (await db.getAllAsync<MemberRow>(sql, groupId)).map(memberOf)
}

async function deleteMembers(
  db: DesktopDatabase,
  groupId: string,
  memberRefs: readonly string[],
): Promise<void> {
  await db.runAsync(
    `DELETE FROM group_member
     WHERE group_id = ? AND member_ref IN (${memberRefs.map(() => '?')})`,
    [groupId, ...memberRefs],
  )
}

export function createGroupDao(dbWrite: DbWrite) {
  return {
    loadMyGroups: (db: DesktopDatabase): Promise<MyGroup[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<{
          group_id: string
          role: MyGroup['role'] | null
          joined_at: number | null
          muted: number | null
        }>('SELECT * FROM my_group_ref')
        return rows.map(({ group_id, role, joined_at, muted }) => ({
          groupId: group_id,
          role: role ?? 'member',
          joinedAt: joined_at ?? 0,
          muted: Boolean(muted),
        }))
      }),

    loadDissolvedGroupIds: (db: DesktopDatabase): Promise<string[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<{ group_id: string }>(
          'SELECT group_id FROM local_group_dissolution',
        )
        return rows.map(({ group_id }) => group_id)
      }),

    loadGroupMembers: (db: DesktopDatabase, groupId: string): Promise<GroupMember[]> =>
      dbWrite(() => readMembers(db, groupId)),

    async upsertMyGroup(db: DesktopDatabase, group: MyGroup): Promise<void> {
      // An absent muted is written as 0, so the row holds a definite value.
      const row = {
        group_id: group.groupId,
        role: group.role,
        joined_at: group.joinedAt,
        muted: Number(group.muted ?? false),
      }
      await dbWrite(() => upsert(db, { table: 'my_group_ref', key: ['group_id'] }, row))
    },

    /** A group that is remembered as dissolved leaves the account's own groups by a trigger. */
    async removeMyGroup(db: DesktopDatabase, groupId: string, dissolved = false): Promise<void> {
      // The id is selected from the account's own groups, so an unknown group leaves no mark, and
      // OR IGNORE lets an id that is already marked pass without an error.
      const sql = dissolved
        ? `INSERT OR IGNORE INTO local_group_dissolution
           SELECT group_id FROM my_group_ref WHERE group_id = ?`
        : 'DELETE FROM my_group_ref WHERE group_id = ?'
      await dbWrite(() => db.runAsync(sql, groupId))
    },

    /** Makes the stored roster equal to this one, and touches only the rows that differ. */
    async replaceGroupMembers(
      db: DesktopDatabase,
      groupId: string,
      members: readonly GroupMember[],
    ): Promise<void> {
      // The map keeps one entry for a ref, so a repeated member shows as a smaller size: two rows
      // for one member give 1 against 2.
      const wanted = new Map(members.map((member) => [member.memberRef, member]))
      const complete =
        wanted.size === members.length && members.every((member) => member.groupId === groupId)
      // Thrown before the database is touched, so the stored roster stays as it was. An empty
      // roster passes the check and removes all stored members of the group.
      if (!complete) throw new Error('Invalid complete group roster')

      await dbWrite(async () => {
        // Calls readMembers directly, as loadGroupMembers would start a second dbWrite inside this
        // one.
        const stored = new Map(
          (await readMembers(db, groupId)).map((member) => [member.memberRef, member]),
        )
        const gone = [...stored.keys()].filter((memberRef) => !wanted.has(memberRef))
        const changed = members.filter((member) => {
          const before = stored.get(member.memberRef)
          return !before || !isSame(before, member)
        })
        if (gone.length === 0 && changed.length === 0) return
        // One transaction spans all chunks, so a failing statement does not leave the roster half
        // replaced.
        await db.withTransactionAsync(async () => {
          for (const memberRefs of chunksOf(gone)) await deleteMembers(db, groupId, memberRefs)
          for (const rows of chunksOf(changed)) await writeMembers(db, rows)
        })
      })
    },

    upsertGroupMember: (db: DesktopDatabase, member: GroupMember): Promise<void> =>
      dbWrite(() => writeMembers(db, [member])),

    removeGroupMember: (db: DesktopDatabase, groupId: string, memberRef: string): Promise<void> =>
      dbWrite(() => deleteMembers(db, groupId, [memberRef])),
  }
}
