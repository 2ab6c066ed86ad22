/*
 * Checks when a picture is saved, with a current database that the tests can take away from the
 * DAO. Each scene starts with the row `first` stored, and the tests then try to replace it with
 * `second`.
 */
import { expect, it } from 'vitest'
import type { DesktopDatabase } from '../database/index.ts'
import { currentDatabase, dbWrite } from '../testing/database.ts'
import { type AvatarDisplayRow, createAvatarDisplayDao } from './avatar-display.ts'

const row = (ref: string): AvatarDisplayRow => ({ kind: 'user', id: 'a1', ref, uri: 'file:///a' })

async function scene() {
  const db = await currentDatabase()
  const open: { db: DesktopDatabase | null } = { db }
  const avatars = createAvatarDisplayDao({ dbWrite, getAccountDb: () => open.db })
  expect(await avatars.saveAvatarDisplay(db, row('first'), () => true)).toBe(true)
  return { db, open, avatars }
}

// Each call of `isCurrent` uses up one answer: one before the transaction, two inside it around
// the write, one after it. With two `true`s the check after the upsert throws and the write is
// rolled back to `first`; with three the row is committed, yet the caller still hears false.
it.each([
  ['before the write', [], 'first'],
  ['while the transaction waits', [true], 'first'],
  ['during it', [true, true], 'first'],
  ['just after it', [true, true, true], 'second'],
])('is not saved for a caller that loses interest %s', async (_, answers, kept) => {
  const { db, avatars } = await scene()
  const isCurrent = () => answers.shift() ?? false
  expect(await avatars.saveAvatarDisplay(db, row('second'), isCurrent)).toBe(false)
  expect(await avatars.loadAvatarDisplays(db)).toEqual([row(kept)])
})

it('leaves the database of an account that was left alone', async () => {
  const { db, open, avatars } = await scene()
  expect(await avatars.avatarDisplayUsesRef(db, 'second')).toBe(false)
  open.db = null
  expect(await avatars.saveAvatarDisplay(db, row('second'), () => true)).toBe(false)
  expect(await avatars.loadAvatarDisplays(db)).toEqual([])
  expect(await avatars.avatarDisplayUsesRef(db, 'second')).toBe(true)
  open.db = db
  expect(await avatars.loadAvatarDisplays(db)).toEqual([row('first')])
})
