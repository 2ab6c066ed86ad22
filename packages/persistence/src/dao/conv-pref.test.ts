/*
 * Checks that a preference survives the way into its row and back, that a new record replaces the
 * old one entirely, and that damaged draft mentions cost only the mentions. The last test covers
 * the sync cursors, which the same DAO keeps.
 */
import type { ConversationPreference } from '@quorl/app-core/domains/conversation'
import { expect, it } from 'vitest'
import { currentDatabase, dbWrite } from '../testing/database.ts'
import { createConvPrefDao } from './conv-pref.ts'

const prefs = createConvPrefDao(dbWrite)

const plain: ConversationPreference = {
  sessionId: 's1',
  pinned: false,
  muted: true,
  readWatermark: 3,
  version: 2,
  updatedAt: 1,
  hidden: false,
  deleted: true,
}

// The third value is what should be read back; where it is undefined, the default parameter takes
// the record itself.
it.each([
  ['without a draft', plain, plain],
  [
    'with everything',
    {
      ...plain,
      pinnedAt: 4,
      muteUntil: 5,
      draft: { text: '', mentions: ['a'], replyToMessageId: 'm1', updatedAt: 6 },
    } satisfies Required<ConversationPreference>,
    undefined,
  ],
  [
    'whose draft mentions nobody',
    { ...plain, draft: { text: 'hi', mentions: [], updatedAt: 6 } },
    { ...plain, draft: { text: 'hi', updatedAt: 6 } },
  ],
])('replaces a record by one %s', async (_, record, read = record) => {
  const db = await currentDatabase()
  // `pinnedAt` and the draft are there to be cleared: `plain` has neither, so a leftover would
  // fail the strict comparison.
  await prefs.upsertPref(db, { ...plain, pinnedAt: 9, draft: { text: 'old', updatedAt: 9 } })
  await prefs.upsertPref(db, record)
  expect(await prefs.loadAllPrefs(db)).toStrictEqual([read])
})

it.each([
  ['["a",1,"b"]', ['a', 'b']],
  ['{"a":1}', undefined],
  ['["a"', undefined],
])('keeps the draft whose mentions are stored as %s', async (stored, mentions) => {
  const db = await currentDatabase()
  await db.runAsync(
    "INSERT INTO conv_pref (session_id, draft_text, draft_mentions) VALUES ('s1', 'hi', ?)",
    stored,
  )
  const [{ draft }] = await prefs.loadAllPrefs(db)
  // `toEqual` treats an undefined `mentions` like a missing one. The insert sets no draft time,
  // hence the 0.
  expect(draft).toEqual({ text: 'hi', mentions, updatedAt: 0 })
})

it('remembers how far each scope is synchronised', async () => {
  const db = await currentDatabase()
  expect(await prefs.readCursor(db, 'conv_pref')).toBeNull()
  for (const cursor of ['7', '8']) await prefs.writeCursor(db, 'conv_pref', cursor, 1)
  expect(await prefs.readCursor(db, 'conv_pref')).toEqual({ cursor: '8' })
})
