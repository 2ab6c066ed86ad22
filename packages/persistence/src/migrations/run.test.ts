/*
 * Checks that migrations lead databases of different ages to one schema and keep their rows. A
 * test builds an older file with databaseAt, puts rows or foreign changes into it, runs
 * runMigrations and reads the result back through the same connection. The rows must go in before
 * the run, because the steps that fill search_text or change a conversation's kind work once, on
 * what they find. The remaining tests start from currentDatabase and look at the finished schema
 * or at the triggers of the search index.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { DesktopDatabase } from '../database/index.ts'
import { context, currentDatabase, databaseAt } from '../testing/database.ts'
import { runMigrations } from './run.ts'

// Step 8 logs and a too-new database warns. Fresh spies keep the output quiet and let a test count
// the calls of its own run only.
beforeEach(() => {
  const spies = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')]
  for (const spy of spies) spy.mockReturnValue()
  // Vitest runs a function returned from beforeEach after the test, which puts the real console
  // back.
  return () => {
    for (const spy of spies) spy.mockRestore()
  }
})

/** Every shape that others find in the file, without the search index's own tables. */
async function schemaOf(db: DesktopDatabase) {
  // Triggers appear with null columns, since group_concat over no rows gives NULL. Indexes are
  // left out, so a missing lookup index would not show here.
  const rows = await db.getAllAsync<{ name: string; columns: string }>(`
    SELECT s.name, (SELECT group_concat(name, ' ') FROM pragma_table_info(s.name)) AS columns
    FROM sqlite_schema s
    WHERE s.type <> 'index' AND s.name NOT LIKE 'message_fts_%'
    ORDER BY s.name`)
  return Object.fromEntries(rows.map(({ name, columns }) => [name, columns]))
}

/** Stands in for a program that is stopped in front of a statement. */
const dyingBefore = (word: string, db: DesktopDatabase): DesktopDatabase => ({
  ...db,
  // Only execAsync is replaced. Reading the version goes through getFirstAsync and still works, so
  // the failure comes at the write.
  async execAsync(script) {
    if (script.includes(word)) throw new Error('ERR_DIED')
    await db.execAsync(script)
  },
})

const conversation = (
  db: DesktopDatabase,
  id: string,
  kind = 'direct',
  group: string | null = null,
) =>
  db.runAsync(
    'INSERT INTO conversation (id, kind, group_id, updated_at) VALUES (?, ?, ?, 0)',
    id,
    kind,
    group,
  )

/**
 * Rows are always from_me = 1, which the test of own message ids depends on. The body is stored as
 * given, and search_text is not set.
 */
const message = (db: DesktopDatabase, id: string, conversationId: string, body: string | null) =>
  db.runAsync(
    'INSERT INTO message (id, conv_id, from_me, body, ts, created_at) VALUES (?, ?, 1, ?, 0, 0)',
    id,
    conversationId,
    body,
  )

/**
 * The quotes make the text one phrase. The trigram tokenizer needs at least three characters, so a
 * shorter text would find nothing even where it occurs.
 */
const found = (db: DesktopDatabase, text: string) =>
  db.getAllAsync(
    `SELECT m.id FROM message_fts JOIN message m ON m.rowid = message_fts.rowid
     WHERE message_fts MATCH ?`,
    `"${text}"`,
  )

it('gives a new database the schema that every build reads', async () => {
  const db = await currentDatabase()
  expect(await db.getFirstAsync('PRAGMA user_version')).toEqual({ user_version: 20 })
  // ALTER TABLE appends, so added columns stand at the end in the order of their steps: in
  // message, payload from step 7 comes before search_text from step 8.
  expect(await schemaOf(db)).toEqual({
    avatar_display: 'entity_kind entity_id avatar_ref file_uri',
    contact:
      'peer_did state remark nickname username avatar_ref prev_state dirty created_at updated_at remark_at',
    conv_pref:
      'session_id pinned pinned_at muted mute_until read_watermark version updated_at hidden deleted draft_text draft_mentions draft_reply_to draft_updated_at',
    conversation:
      'id kind peer_did group_id title_cache last_msg_id last_preview last_ts unread muted pinned updated_at last_read_ts',
    group_dissolution_remove_membership: null,
    group_member: 'group_id member_ref role joined_epoch status mute_until',
    group_membership_clear_dissolution: null,
    local_group_dissolution: 'group_id',
    message:
      'id conv_id sender from_me type body status key_epoch server_seq ts created_at order_l order_c order_dev order_seq sent_seq sent_dev undecryptable error reactions payload search_text sender_sign_pub pseudonym',
    message_ad: null,
    message_ai: null,
    message_au: null,
    message_fts: 'search_text',
    message_translation: 'message_id tgt_lang src_lang translation kind created_at',
    my_group_ref: 'group_id role joined_at muted',
    outbox: 'id conv_id payload retry next_at created_at sent_seq',
    pending_inbound:
      'id peer_did sender_hex device_hex seq message_type wire tries first_seen last_try plaintext reason gen',
    ratchet_session: 'peer_device_id blob updated_at',
    receipt_cache: 'peer_hex ack_dev kind w exclusions',
    receipt_exclusion: 'peer_hex sender_dev ranges open',
    sync_cursor: 'scope cursor updated_at',
  })
})

it.each([7, 10, 11, 13, 17])(
  'leads a database of version %i to the same schema',
  async (version) => {
    const db = await databaseAt(version)
    // databaseAt writes only the numbers of known steps. Version 11 is not among them, so its
    // number has to be set by hand.
    await db.execAsync(`PRAGMA user_version = ${version}`)
    await runMigrations(db, context)
    expect(await schemaOf(db)).toEqual(await schemaOf(await currentDatabase()))
  },
)

it('takes what another build has made of later steps as it is', async () => {
  const db = await databaseAt(10)
  await db.execAsync(`
    ALTER TABLE group_member ADD COLUMN mute_until INTEGER NOT NULL DEFAULT 0;
    CREATE TABLE message_translation (message_id TEXT, translation TEXT);
    INSERT INTO message_translation VALUES ('m1', 'hello');
    PRAGMA user_version = 11`)
  // Step 13 finds its table and leaves the narrower one with its row; step 18 finds mute_until and
  // returns. Without these checks either step would fail on the duplicate.
  await runMigrations(db, context)
  expect(await db.getFirstAsync('PRAGMA user_version')).toEqual({ user_version: 20 })
  expect(await db.getAllAsync('SELECT * FROM message_translation')).toHaveLength(1)
})

it('keeps the waiting texts, even if the program dies before the version is written', async () => {
  const db = await databaseAt(13)
  await db.runAsync('INSERT INTO outbox (id, payload) VALUES (?, ?)', 'm1', 'hello')

  // Step 14 adds sent_seq and then dies at its version number. The transaction must take the
  // column back, or the second run would stop at a duplicate column.
  await expect(runMigrations(dyingBefore('user_version', db), context)).rejects.toThrow('ERR_DIED')
  await runMigrations(db, context)

  const rows = await db.getAllAsync('SELECT id, payload, sent_seq FROM outbox')
  expect(rows).toEqual([{ id: 'm1', payload: 'hello', sent_seq: null }])
})

it('leaves a database of a later build alone', async () => {
  const db = await databaseAt(1)
  // 25 is above the highest known version, 20, so runMigrations warns and returns before any step.
  await db.execAsync('PRAGMA user_version = 25')
  const before = await schemaOf(db)
  await runMigrations(db, context)
  expect(await schemaOf(db)).toEqual(before)
  expect(console.warn).toHaveBeenCalledOnce()
})

it('searches old messages by what a person wrote in them', async () => {
  const db = await databaseAt(7)
  await conversation(db, 'c1')
  await message(db, 'm1', 'c1', 'media:5ec2e7 夏天的海边')
  // This body is in the encoded form. It must be decoded before searchableText sees it: the prefix
  // pattern is anchored at the start and would not match behind the leading control character.
  await message(db, 'm2', 'c1', '\u0001"media:5ec2e7 \\u0000winter"')
  await message(db, 'm3', 'c1', null)
  await runMigrations(db, context)

  expect(await found(db, '天的海')).toEqual([{ id: 'm1' }])
  expect(await found(db, 'winter')).toEqual([{ id: 'm2' }])
  // The query is long enough for the trigram index, so an empty answer means that the media prefix
  // was not indexed.
  expect(await found(db, '5ec2')).toEqual([])
  // The message without a body is counted too: the step visits every row.
  expect(console.log).toHaveBeenCalledWith('[db] v8 回填可搜索正文:', 3, '条')
})

it('finds the current texts only, whatever becomes of a message', async () => {
  const db = await currentDatabase()
  await conversation(db, 'c1')
  await message(db, 'm1', 'c1', null)
  for (const text of ['first text', 'second text']) {
    // Each update must remove the old text by its exact value before the new one is added. The
    // first starts from NULL.
    await db.runAsync('UPDATE message SET search_text = ?', text)
  }
  expect([await found(db, 'first'), await found(db, 'second')]).toEqual([[], [{ id: 'm1' }]])
  await db.execAsync('DELETE FROM conversation')
  // The index is asked directly. The join in found would hide an entry whose message is gone.
  expect(await db.getAllAsync("SELECT * FROM message_fts('second')")).toEqual([])
  // With rank 1, FTS5 also compares the index with the rows of message, and the statement fails if
  // they differ.
  await db.execAsync("INSERT INTO message_fts(message_fts, rank) VALUES ('integrity-check', 1)")
})

// Only 64 hex digits of either case, a colon and a number without leading zero count. The second
// id has 32 digits, so its colon falls within the first 64 characters and rules it out.
it.each([
  [`${'aB'.repeat(32)}:12`, 'privacy'],
  [`${'ab'.repeat(16)}:12`, 'group'],
  [`${'ab'.repeat(32)}:012`, 'group'],
  [`${'ab'.repeat(32)}:1x`, 'group'],
  [`${'xy'.repeat(32)}:12`, 'group'],
])('tells a privacy group by its own message %s: %s', async (id, kind) => {
  const db = await databaseAt(18)
  await conversation(db, 'c1', 'group', 'g1')
  await message(db, id, 'c1', 'hello')
  await runMigrations(db, context)
  expect(await db.getAllAsync('SELECT kind FROM conversation')).toEqual([{ kind }])
})

it.each([
  ['aB'.repeat(32), 'privacy'],
  ['ab'.repeat(31), 'group'],
  ['xy'.repeat(32), 'group'],
])('tells a privacy group by the key of a sender %s: %s', async (key, kind) => {
  const db = await databaseAt(18)
  await conversation(db, 'c1', 'group', 'g1')
  await message(db, 'm1', 'c1', 'hello')
  // With from_me = 0 the rule for own ids cannot apply, so the sender's key alone decides. 31
  // repeated pairs give 62 digits, two too few.
  await db.runAsync('UPDATE message SET from_me = 0, sender_sign_pub = ?', key)
  await runMigrations(db, context)
  expect(await db.getAllAsync('SELECT kind FROM conversation')).toEqual([{ kind }])
})
