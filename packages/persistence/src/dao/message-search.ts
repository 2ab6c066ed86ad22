/*
 * Finds messages by their search text, in one conversation or in all of them. Queries of three
 * characters or more go to the full-text index, shorter ones to a LIKE scan of the message table.
 * Both ways share one SELECT, whose rows hitOf turns into hits, and both leave out messages marked
 * undecryptable.
 */
import type { DesktopDatabase } from '../database/index.ts'
import { decodeBody } from '../migrations/index.ts'

/** The index holds every three characters that follow each other: less finds nothing in it. */
const INDEXED_LENGTH = 3

export interface SearchHit {
  id: string
  convId: string
  peerDid: string
  convName?: string
  text: string
  searchText: string
  ts: number
  sender?: string
  fromMe: boolean
}

interface HitRow {
  id: string
  conv_id: string
  peer_did: string | null
  title_cache: string | null
  body: string | null
  search_text: string | null
  ts: number
  sender: string | null
  from_me: number
}

const HIT = `m.id, m.conv_id, c.peer_did, c.title_cache, m.body, m.search_text, m.ts, m.sender,
  m.from_me`

const hitOf = (row: HitRow): SearchHit => ({
  id: row.id,
  convId: row.conv_id,
  peerDid: row.peer_did ?? '',
  ...(row.title_cache !== null && { convName: row.title_cache }),
  text: decodeBody(row.body),
  searchText: row.search_text ?? '',
  ts: row.ts,
  ...(row.sender !== null && { sender: row.sender }),
  fromMe: row.from_me !== 0,
})

export async function searchMessages(
  db: DesktopDatabase,
  query: string,
  limit: number,
  convId?: string,
): Promise<SearchHit[]> {
  const words = query.replaceAll('\0', '').trim() // SQLite would read up to the first NUL only
  // An empty pattern would become %% and match any search text.
  if (words === '') return []
  // Spreading counts code points, not UTF-16 units: two emoji have a length of 4 but count as 2,
  // so they take the LIKE way.
  const indexed = [...words].length >= INDEXED_LENGTH
  const source = indexed ? 'message_fts JOIN message m ON m.rowid = message_fts.rowid' : 'message m'
  const test = indexed ? 'message_fts MATCH ?' : "m.search_text LIKE ? ESCAPE '\\'"
  // The quotes make the query one phrase, so words such as OR are not read as operators. For LIKE,
  // 50% becomes %50\%%, which looks for a literal percent sign.
  const pattern = indexed
    ? `"${words.replaceAll('"', '""')}"`
    : `%${words.replace(/[\\%_]/g, '\\$&')}%`
  // Values are bound in the order of the placeholders: pattern, conversation, limit. An indexed
  // search over all conversations puts the best match first, the others the newest.
  const rows = await db.getAllAsync<HitRow>(
    `SELECT ${HIT} FROM ${source} JOIN conversation c ON c.id = m.conv_id
     WHERE ${test} AND m.undecryptable = 0 ${convId === undefined ? '' : 'AND m.conv_id = ?'}
     ORDER BY ${indexed && convId === undefined ? 'message_fts.rank' : 'm.ts DESC'} LIMIT ?`,
    convId === undefined ? [pattern, limit] : [pattern, convId, limit],
  )
  return rows.map(hitOf)
}
