/*
 * Plays the announcement state through runs of the program that may share one disk, to see when a
 * banner appears and what survives a restart or a clearing. A view is set first and its seen
 * record loaded after, and the banner id follows from both. Its leading number counts the texts
 * shown on this device, not the group's meta version.
 */
import { expect, it } from 'vitest'
import { createDisk, secretsOn } from '../../../storage/testing/disk.ts'
import { immortal } from '../../../storage/testing/life.ts'
import { ALICE } from '../../message/testing/account.ts'
import { createAnnouncementState } from './announcement-state.ts'

const GROUP = '1'.repeat(32)
const HEX = ALICE.slice('did:vq:'.length)

const viewOf = (text: string, metaVersion: number) => ({
  hasEnc: true,
  plain: { text, by: '', at: 5 },
  metaVersion,
})

/** One run of the program, as the group's announcement is shown in it. */
function announcements(disk = createDisk()) {
  const state = createAnnouncementState(secretsOn(disk, immortal))
  return {
    disk,
    ...state,
    banner: () => state.getAnnouncementBannerId(ALICE, GROUP),
    async show(text: string, metaVersion: number) {
      // Until the record is loaded, setting a view leaves no note of it; the loading below then
      // picks up the cached view. Later calls take note here at once.
      state.setAnnouncement(GROUP, viewOf(text, metaVersion), ALICE)
      await state.hydrateAnnouncementSeen(ALICE, GROUP)
    },
  }
}

it('announces a text until it was read, and again only when it has changed', async () => {
  const first = announcements()
  await first.show('Meet at 8', 1)
  const banner = first.banner() ?? ''
  expect(banner).toMatch(/^1\.[0-9a-f]{64}$/)
  await first.show('Meet at 9', 2)
  // The banner names revision 1 while revision 2 is shown, so nothing is marked as read.
  expect(await first.markAnnouncementBodySeen(ALICE, GROUP, banner)).toBe(false)
  expect(await first.markAnnouncementBodySeen(ALICE, GROUP, first.banner() ?? '')).toBe(true)

  // Same disk, empty memory. The text read before stays read under version 7, as its digest is
  // unchanged.
  const next = announcements(first.disk)
  await next.show('Meet at 9', 7)
  // An unreadable view leaves the seen record alone, and version 6 after 8 is ignored.
  next.setAnnouncement(GROUP, { hasEnc: true, plain: null, metaVersion: 8 }, ALICE)
  next.setAnnouncement(GROUP, viewOf('Meet at 7', 6), ALICE)
  expect(next.getAnnouncement(GROUP)).toMatchObject({ plain: null, metaVersion: 8 })
  expect(next.banner()).toBeUndefined()
  await next.show('Meet at 10', 9)
  expect(next.banner()).toMatch(/^3\./)
})

// A bare number is the meta version last read: 3 against 3 is read, 3 against 4 is new. The
// damaged record counts as 0, so its text is new.
it.each([
  ['the version that was read', '3', 3, false],
  ['a later version', '3', 4, true],
  ['a first text', '0', 3, true],
  ['a damaged record', '{"digest":"x","revision":1,"seenDigest":""}', 3, true],
])('goes on from what earlier versions kept: %s', async (_, stored, metaVersion, isNew) => {
  const { disk, show, banner } = announcements()
  disk.secrets.set(`ann-seen.${HEX}.${GROUP}`, stored)
  await show('Meet at 8', metaVersion)
  expect(banner() !== undefined).toBe(isNew)
})

it('forgets a group at once, even one that it is reading', async () => {
  const state = announcements()
  const key = { epoch: 4, key: new Uint8Array(32).fill(7) }
  await state.putAnnouncementKey(ALICE, GROUP, key)
  expect(await state.getAnnouncementKey(ALICE, GROUP)).toEqual(key)
  // Not awaited, so the clearing overtakes the load, which must then drop what it read and write
  // nothing.
  const reading = state.show('Meet at 8', 1)
  await state.clearAnnouncement(ALICE, GROUP)
  await reading
  expect([state.banner(), state.getAnnouncement(GROUP).hasEnc]).toEqual([undefined, false])
  expect(state.disk.secrets.size).toBe(0)
  // The count starts again at 1, since the old record is gone.
  await state.show('Welcome back', 2)
  expect(state.banner()).toMatch(/^1\./)
})
