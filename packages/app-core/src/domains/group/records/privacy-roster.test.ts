/*
 * Follows one group's member count through a shared refresh, a failed one and an unchanged one,
 * watching how often the gateway is asked and listeners are called.
 */
import { expect, it, vi } from 'vitest'
import { genGk } from '../../../crypto/index.ts'
import { ALICE } from '../../message/testing/account.ts'
import { createPrivacyRoster } from './privacy-roster.ts'

it('counts the members with one question, and keeps the count where there is no answer', async () => {
  const getPrivacyRoster = vi.fn(async () => ({ count: 4, members: [] }))
  const roster = createPrivacyRoster({ getGk: async () => genGk(), getPrivacyRoster })
  const changes = vi.fn()
  roster.subscribe(changes)
  const refresh = () => roster.refreshPrivacyMemberCount(ALICE, 'g1')
  expect(roster.snapshot(ALICE, 'g1')).toBe(1)
  await Promise.all([refresh(), refresh()])
  expect(getPrivacyRoster).toHaveBeenCalledTimes(1)
  getPrivacyRoster.mockRejectedValueOnce(new Error('offline'))
  await refresh()
  await refresh()
  // Only the step from 1 to 4 is announced; the failure and the second answer of 4 change nothing.
  expect([roster.snapshot(ALICE, 'g1'), changes.mock.calls.length]).toEqual([4, 1])
})
