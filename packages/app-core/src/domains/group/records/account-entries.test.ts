/*
 * Runs the group-visibility times and the announced joins against a key-value store on a test
 * disk. Both keep one stored value per account, so a case seeds that value under its key, calls
 * the state, then checks the answers and often the value left behind. The cases turn on what must
 * survive: entries already there, a value that could not be read, and notes without an epoch.
 */
import { expect, it } from 'vitest'
import { createKv } from '../../../storage/index.ts'
import { createDisk, preferencesOn } from '../../../storage/testing/disk.ts'
import { immortal } from '../../../storage/testing/life.ts'
import { ALICE, BOB } from '../../message/testing/account.ts'
import { createAnnouncedJoinState } from './announced-joins.ts'
import { createGroupVisibleFrom } from './visible-from.ts'

const HEX = ALICE.slice('did:vq:'.length)

const storage = () => createKv(preferencesOn(createDisk(), immortal))

it('hides what came before the account joined here, however often that is set', async () => {
  const kv = storage()
  const stored = `group-visible-from.v1.${HEX}`
  await kv.set(stored, { g1: 100, g2: 'soon' })
  const visible = createGroupVisibleFrom(kv)
  // Neither call waits for the other; 300 comes first and 400 must not replace it.
  await Promise.all([300, 400].map((since) => visible.setGroupVisibleFrom(ALICE, 'g3', since)))
  await visible.setGroupVisibleFrom(ALICE, 'g1', 200)
  // The write replaces the whole value, so 'soon', which is no time, is gone with it.
  expect(await kv.get(stored)).toEqual({ g1: 100, g3: 300 })
  // The bound itself is visible: with 100 set, 99 is hidden and 100 is not.
  expect([99, 100].map((time) => visible.isBeforeVisibleFrom('g1', time))).toEqual([true, false])
  expect(visible.isBeforeVisibleFrom('g2', 0)).toBe(false)
})

it('does not write over what it could not read', async () => {
  const kv = storage()
  const stored = `group-visible-from.v1.${HEX}`
  await kv.set(stored, { g1: 100 })
  let isDown = true
  const get = async (key: string) => {
    if (isDown) throw new Error('unreadable')
    return kv.get(key)
  }
  // Writing still works here, so a wrongful write would show in the stored value.
  const visible = createGroupVisibleFrom({ ...kv, get })
  await visible.setGroupVisibleFrom(ALICE, 'g2', 200)
  expect(visible.isBeforeVisibleFrom('g2', 199)).toBe(true)
  expect(await kv.get(stored)).toEqual({ g1: 100 })
  isDown = false
  // With reading restored, this call joins the stored g1, the g2 held in memory meanwhile and its
  // own g3.
  await visible.setGroupVisibleFrom(ALICE, 'g3', 300)
  expect(await kv.get(stored)).toEqual({ g1: 100, g2: 200, g3: 300 })
})

it('announces nobody who was there at first, and no stay twice', async () => {
  const kv = storage()
  const joins = createAnnouncedJoinState(kv)
  await joins.baselineAnnouncedJoins(ALICE, 'g1', [{ memberRef: ALICE, joinedEpoch: 0 }])
  // The first call left `g1|*|*`, so this one adds nothing and Bob's stay at epoch 1 is still to
  // be announced.
  await joins.baselineAnnouncedJoins(ALICE, 'g1', [{ memberRef: BOB, joinedEpoch: 1 }])
  const areAnnounced = () => {
    const restarted = createAnnouncedJoinState(kv)
    // The index serves as the epoch: Alice at 0, Bob at 1 and 2. Bare hex in capitals must find
    // the same stay as her DID.
    const dids = [HEX.toUpperCase(), BOB, BOB]
    return Promise.all(
      dids.map((did, epoch) => restarted.hasAnnouncedJoin(ALICE, 'g1', did, epoch)),
    )
  }
  expect(await areAnnounced()).toEqual([true, false, false])
  await joins.markAnnouncedJoin(ALICE, 'g1', BOB, 1)
  expect(await areAnnounced()).toEqual([true, true, false])
})

const CAROL = `did:vq:${'ca'.repeat(16)}`

it('takes what an earlier version has announced for the present stay, and no later one', async () => {
  const kv = storage()
  const [alice, bob, carol] = [ALICE, BOB, CAROL].map((did) => did.slice('did:vq:'.length))
  await kv.set(`group.announcedJoin.v1.${alice}`, ['g1|*', `g1|${alice}`, `g1|${bob}`])
  const joins = createAnnouncedJoinState(kv)
  const isAnnounced = (did: string, joinedEpoch: number) =>
    joins.hasAnnouncedJoin(ALICE, 'g1', did, joinedEpoch)
  expect([await isAnnounced(bob, 3), await isAnnounced(carol, 4)]).toEqual([true, false])

  const present = [
    { memberRef: BOB, joinedEpoch: 3 },
    { memberRef: CAROL, joinedEpoch: 4 },
  ]
  // `g1|*` is there but no `g1|` entry for Carol, so she is left out and still owed; Bob's stay at
  // 3 is noted.
  await joins.baselineAnnouncedJoins(ALICE, 'g1', present)
  expect([await isAnnounced(bob, 3), await isAnnounced(carol, 4)]).toEqual([true, false])
  expect(await isAnnounced(bob, 5)).toBe(false)
})
