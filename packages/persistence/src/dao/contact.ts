/*
 * Stores contacts as rows of the `contact` table and turns them back into `Contact` objects. On
 * writing, missing optional fields become null; on reading, those nulls are left out again, so
 * such a field is either set or absent. The database work, reads included, runs inside `dbWrite`.
 */
import type { Contact } from '@quorl/app-core/domains/conversation'
import type { DbWrite, DesktopDatabase } from '../database/index.ts'
import { upsert } from './upsert.ts'

export interface ContactDaoPorts {
  dbWrite: DbWrite
  serverTimeNow(): number
}

interface ContactRow {
  peer_did: string
  state: Contact['state']
  remark: string | null
  remark_at: number | null
  nickname: string | null
  username: string | null
  avatar_ref: string | null
  prev_state: Contact['prevState'] | null
  created_at: number
}

const contactOf = (row: ContactRow): Contact => ({
  did: row.peer_did,
  state: row.state,
  ...(row.remark !== null && { remark: row.remark }),
  remarkAt: row.remark_at ?? 0,
  ...(row.nickname !== null && { nickname: row.nickname }),
  ...(row.username !== null && { username: row.username }),
  ...(row.avatar_ref !== null && { avatarRef: row.avatar_ref }),
  ...(row.prev_state !== null && { prevState: row.prev_state }),
  addedAt: row.created_at,
})

/**
 * An existing row keeps its `created_at`: a contact added at 100 and written again with 400 still
 * has 100, and so holds its place in the list.
 */
const CONTACT = { table: 'contact', key: ['peer_did'], kept: ['created_at'] }

export function createContactDao({ dbWrite, serverTimeNow }: ContactDaoPorts) {
  return {
    /** The one added last comes first. */
    listContacts: (db: DesktopDatabase): Promise<Contact[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<ContactRow>(
          'SELECT * FROM contact ORDER BY created_at DESC',
        )
        return rows.map(contactOf)
      }),

    getContactByDid: (db: DesktopDatabase, did: string): Promise<Contact | null> =>
      dbWrite(async () => {
        // Case is ignored here, so `DID:vq:a1` finds `did:vq:A1`. The result carries the did as
        // stored.
        const sql = 'SELECT * FROM contact WHERE lower(peer_did) = lower(?)'
        const row = await db.getFirstAsync<ContactRow>(sql, did)
        return row && contactOf(row)
      }),

    async upsertContact(db: DesktopDatabase, contact: Contact): Promise<void> {
      // Nulls are written out rather than skipped, so that a remark which the new contact lacks is
      // cleared.
      const row = {
        peer_did: contact.did,
        state: contact.state,
        remark: contact.remark ?? null,
        remark_at: contact.remarkAt ?? 0,
        nickname: contact.nickname ?? null,
        username: contact.username ?? null,
        avatar_ref: contact.avatarRef ?? null,
        prev_state: contact.prevState ?? null,
        created_at: contact.addedAt,
        updated_at: serverTimeNow(),
      }
      await dbWrite(() => upsert(db, CONTACT, row), contact.did, db)
    },

    // The did must be spelled as stored: another case matches no row, and nothing reports that.
    async deleteContact(db: DesktopDatabase, did: string): Promise<void> {
      await dbWrite(() => db.runAsync('DELETE FROM contact WHERE peer_did = ?', did))
    },
  }
}
