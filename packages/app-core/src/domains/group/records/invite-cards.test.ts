/*
 * Runs the card state over a test disk, where a second state built on the same disk shows what was
 * really stored. The first test marks cards for two accounts and reads each back. The second takes
 * one group application through failure, waiting and settling, counting the calls of its mocks.
 */
import { expect, it, vi } from 'vitest'
import { createKv } from '../../../storage/index.ts'
import { createDisk, preferencesOn } from '../../../storage/testing/disk.ts'
import { immortal } from '../../../storage/testing/life.ts'
import { ALICE, BOB } from '../../message/testing/account.ts'
import { createInviteCardState } from './invite-cards.ts'

const GROUP = 'ab'.repeat(16)

async function cardsOf(did: string, disk = createDisk()) {
  const cards = createInviteCardState(createKv(preferencesOn(disk, immortal)))
  await cards.hydrateInviteCardUsed(did)
  return { cards, disk }
}

it('remembers of each card what became of it', async () => {
  const { cards, disk } = await cardsOf(ALICE)
  await cards.markInviteCardPending(ALICE, 'waits')
  // A pending card is not revoked: `mark` leaves it as it is, so 'waits' still reads 'pending'
  // below.
  await cards.markInviteCardRevoked(ALICE, 'waits')
  await cards.markInviteCardRevoked(ALICE, 'ended')
  await Promise.all(['joined', 'too'].map((card) => cards.markInviteCardUsed(ALICE, card)))
  await cards.markInviteCardRevoked(ALICE, 'joined')
  // BOB is not the loaded account, so each call reads his stored set first. Without the queue both
  // would start from the empty set, and one card would be lost.
  await Promise.all(['joined', 'too'].map((card) => cards.markInviteCardUsed(BOB, card)))

  for (const did of [ALICE, BOB]) {
    const { cards: next } = await cardsOf(did, disk)
    expect(['joined', 'too', 'waits'].map(next.inviteCardUsed)).toEqual([true, true, false])
    expect(['waits', 'ended', 'joined'].map(next.inviteCardLocalStatus)).toEqual(
      did === ALICE ? ['pending', 'revoked', 'open'] : ['open', 'open', 'open'],
    )
  }
})

it('applies once at a time, until the owner has decided', async () => {
  const { cards } = await cardsOf(ALICE)
  const submit = vi.fn(async () => {})
  const apply = () => cards.submitInviteApplication(ALICE, GROUP, 'card', submit)
  submit.mockRejectedValueOnce(new Error('offline'))
  await expect(apply()).rejects.toThrow('offline')
  expect(await cards.hasPendingInviteApplication(ALICE, GROUP)).toBe(false)
  // Both calls share the promise in `applying`, so they submit once; with the failed attempt that
  // makes two.
  await Promise.all([apply(), apply()])
  expect(submit).toHaveBeenCalledTimes(2)
  expect([cards.inviteCardLocalStatus('card'), cards.isApplying(GROUP)]).toEqual(['pending', true])
  await apply() // it may have been refused meanwhile
  expect(submit).toHaveBeenCalledTimes(3)

  const finish = vi.fn(() => true)
  const settle = () =>
    cards.settlePendingInviteApplication(ALICE, GROUP.toUpperCase(), async () => finish)
  finish.mockReturnValueOnce(false)
  await settle()
  expect(await cards.hasPendingInviteApplication(ALICE, GROUP)).toBe(true)
  // Whichever comes second finds the slot gone inside the queue and does not call `finish`. The
  // two calls counted are the refused one above and one here.
  await Promise.all([settle(), settle()])
  expect(finish).toHaveBeenCalledTimes(2)
  expect(cards.isApplying(GROUP)).toBe(false)
})
