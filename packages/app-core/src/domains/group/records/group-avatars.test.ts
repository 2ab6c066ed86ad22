/*
 * Checks that shared references and locally chosen pictures are kept apart, and that only the
 * chosen ones reach the disk.
 */
import { expect, it, vi } from 'vitest'
import { createDisk, preferencesOn } from '../../../storage/testing/disk.ts'
import { immortal } from '../../../storage/testing/life.ts'
import { createGroupAvatars } from './group-avatars.ts'

it('keeps the pictures that the user chose, and tells of each change once', async () => {
  const disk = createDisk()
  disk.preferences.set('group-avatars.a1', '{"g1":"file:1","g2":7}')
  const avatars = createGroupAvatars(preferencesOn(disk, immortal))
  avatars.loadGroupAvatarsForDid('a1')
  const changes = vi.fn()
  avatars.subscribe(changes)
  // Setting and emptying count, the two repeats do not: 2 changes. The loop never pauses, so the
  // load begun above cannot add its own notice.
  for (const ref of ['avatar/1', 'avatar/1', '', undefined]) avatars.setGroupAvatarRef('g1', ref)
  expect([changes.mock.calls.length, avatars.getAvatarRef('g1')]).toEqual([2, null])

  // Set before the load is done; saving waits for it, so g1 survives and the non-text g2 is
  // dropped.
  avatars.setGroupAvatar('g3', 'file:3')
  const stored = () => JSON.parse(disk.preferences.get('group-avatars.a1') ?? '')
  await vi.waitFor(() => expect(stored()).toEqual({ g1: 'file:1', g3: 'file:3' }))
  expect(['g1', 'g2', 'g3'].map(avatars.getLocalAvatar)).toEqual(['file:1', null, 'file:3'])
  await avatars.clearGroupAvatarsForDid('a1')
  expect([avatars.getLocalAvatar('g1'), disk.preferences.size]).toEqual([null, 0])
})
