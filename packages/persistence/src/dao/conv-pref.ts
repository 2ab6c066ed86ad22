/*
 * Keeps conversation preferences in `conv_pref`, one row per session, and sync positions in
 * `sync_cursor`. Flags are stored as numbers and the draft is spread over four columns. Reading
 * rebuilds the draft from these and leaves out optional fields that are null.
 */
import type {
  ConversationDraft,
  ConversationPreference,
} from '@quorl/app-core/domains/conversation'
import { messageOf } from '@quorl/app-core/lib'
import type { DbWrite, DesktopDatabase } from '../database/index.ts'
import { upsert } from './upsert.ts'

interface ConvPrefRow {
  session_id: string
  pinned: number
  pinned_at: number | null
  muted: number
  mute_until: number | null
  read_watermark: number
  version: number
  updated_at: number
  hidden: number
  deleted: number
  draft_text: string | null
  draft_mentions: string | null
  draft_reply_to: string | null
  draft_updated_at: number | null
}

/**
 * Undefined for nothing stored, for broken JSON and for JSON that is no array, so a damaged value
 * costs the mentions but not the draft. Entries other than strings are dropped: `["a",1,"b"]`
 * gives a and b.
 */
function parseMentions(stored: string | null): string[] | undefined {
  if (!stored) return
  try {
    const mentions: unknown = JSON.parse(stored)
    if (Array.isArray(mentions)) return mentions.filter((mention) => typeof mention === 'string')
  } catch (error) {
    console.warn('[conv-prefs] 草稿 mentions 解析失败(当无提及):', messageOf(error))
  }
}

function draftOf(row: ConvPrefRow): ConversationDraft | undefined {
  // The text column alone decides whether there is a draft. An empty text still counts, since the
  // draft may hold mentions or a reply.
  if (row.draft_text === null) return
  const mentions = parseMentions(row.draft_mentions)
  return {
    text: row.draft_text,
    ...(mentions && { mentions }),
    ...(row.draft_reply_to !== null && { replyToMessageId: row.draft_reply_to }),
    updatedAt: row.draft_updated_at ?? 0,
  }
}

function recordOf(row: ConvPrefRow): ConversationPreference {
  const draft = draftOf(row)
  return {
    sessionId: row.session_id,
    pinned: row.pinned !== 0,
    ...(row.pinned_at !== null && { pinnedAt: row.pinned_at }),
    muted: row.muted !== 0,
    ...(row.mute_until !== null && { muteUntil: row.mute_until }),
    readWatermark: row.read_watermark,
    version: row.version,
    updatedAt: row.updated_at,
    hidden: row.hidden !== 0,
    deleted: row.deleted !== 0,
    ...(draft && { draft }),
  }
}

/**
 * Without `kept` columns, a null in the new row also clears what was stored, such as an earlier
 * `pinned_at`.
 */
const PREFERENCE = { table: 'conv_pref', key: ['session_id'] }

export function createConvPrefDao(dbWrite: DbWrite) {
  return {
    loadAllPrefs: (db: DesktopDatabase): Promise<ConversationPreference[]> =>
      dbWrite(async () =>
        (await db.getAllAsync<ConvPrefRow>('SELECT * FROM conv_pref')).map(recordOf),
      ),

    async upsertPref(db: DesktopDatabase, record: ConversationPreference): Promise<void> {
      const { draft } = record
      // An empty list of mentions is stored as null and comes back as absent. Without a draft all
      // four draft columns are null, which removes an earlier one. Nothing here compares
      // `version`, so the caller decides which record may replace another.
      const row = {
        session_id: record.sessionId,
        pinned: Number(record.pinned),
        pinned_at: record.pinnedAt ?? null,
        muted: Number(record.muted),
        mute_until: record.muteUntil ?? null,
        read_watermark: record.readWatermark,
        version: record.version,
        updated_at: record.updatedAt,
        hidden: Number(record.hidden),
        deleted: Number(record.deleted),
        draft_text: draft?.text ?? null,
        draft_mentions: draft?.mentions?.length ? JSON.stringify(draft.mentions) : null,
        draft_reply_to: draft?.replyToMessageId ?? null,
        draft_updated_at: draft?.updatedAt ?? null,
      }
      await dbWrite(() => upsert(db, PREFERENCE, row), record.sessionId, db)
    },

    readCursor: (db: DesktopDatabase, scope: string): Promise<{ cursor: string } | null> =>
      dbWrite(() => db.getFirstAsync('SELECT cursor FROM sync_cursor WHERE scope = ?', scope)),

    async writeCursor(
      db: DesktopDatabase,
      scope: string,
      cursor: string,
      updatedAt: number,
    ): Promise<void> {
      // The chat DAO notes deleted messages in this table too, with an id or name as the scope and
      // `deleted` as the cursor. A scope used here must differ from those, or it would overwrite
      // such a note.
      const row = { scope, cursor, updated_at: updatedAt }
      await dbWrite(() => upsert(db, { table: 'sync_cursor', key: ['scope'] }, row))
    },
  }
}
