/*
 * Checks the queue of leave notices and their wire form. The queue is filled, flushed through a
 * sender that fails for one group, then picked up by a second outbox on the same disk, which shows
 * that progress is stored after each notice. The wire form is checked in both directions and
 * against near misses.
 */
import { expect, it } from 'vitest'
import { utf8 } from '../../../lib/index.ts'
import { createDisk, secretsOn } from '../../../storage/testing/disk.ts'
import { immortal } from '../../../storage/testing/life.ts'
import { ALICE } from '../../message/testing/account.ts'
import {
  createPrivacyLeaveOutbox,
  decodePrivacyLeave,
  encodePrivacyLeave,
} from './privacy-leaves.ts'

const [G1, G2, G3] = ['1', '2', '3'].map((digit) => digit.repeat(32))
const ADMISSION = 'ab'.repeat(32)

it('tells of each leave once, and goes on where the network failed', async () => {
  const disk = createDisk()
  const outbox = createPrivacyLeaveOutbox(secretsOn(disk, immortal))
  // G1 comes twice with the same admission and is queued once, leaving G1, G2, G3.
  for (const groupId of [G1, G2, G3, G1]) await outbox.enqueue(ALICE, groupId, ADMISSION)
  const sent: string[] = []
  const failure = new Error('offline')
  const flaky = async (_: string, groupId: string) => {
    if (groupId === G2) throw failure
    sent.push(groupId)
  }
  // Both calls share one run, so both get the same error and G1 is sent only once.
  const flushes = [outbox.flush(ALICE, flaky), outbox.flush(ALICE, flaky)]
  await Promise.all(flushes.map((flush) => expect(flush).rejects.toBe(failure)))
  expect(sent).toEqual([G1])

  const restarted = createPrivacyLeaveOutbox(secretsOn(disk, immortal))
  await restarted.flush(ALICE, async (_, groupId) => void sent.push(groupId))
  // The flaky sender would throw if G2 were still queued.
  await restarted.flush(ALICE, flaky)
  expect([sent, disk.secrets.size]).toEqual([[G1, G2, G3], 0])
})

it('reads its own notices and nothing like them', () => {
  const notice = encodePrivacyLeave(G1, ADMISSION)
  expect(notice).toEqual(utf8(`quorl.private-group-left.v1/${G1}/${ADMISSION}`))
  expect(decodePrivacyLeave(notice)).toEqual({ groupId: G1, signPub: ADMISSION })
  // One digit too many, capital letters, and a trailing line break.
  const others = [`${G1}/${ADMISSION}0`, `${G1}/${ADMISSION.toUpperCase()}`, `${G1}/${ADMISSION}\n`]
  for (const body of others) {
    expect(decodePrivacyLeave(utf8(`quorl.private-group-left.v1/${body}`))).toBeUndefined()
  }
  expect(() => encodePrivacyLeave(G1, 'ab')).toThrow('ERR_PRIVACY_LEAVE_NOTICE')
})
