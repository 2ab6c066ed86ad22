/*
 * Checks the keyring through what it leaves on a test disk as well as through its answers. Some
 * tests seed the ring's entry with damaged text before the keyring first reads it, and one builds
 * a second keyring on the same disk to get past the in-memory caches. Between them they cover the
 * ring itself, the lent keys beside it, and input that must be refused or skipped.
 */
import { expect, it, vi } from 'vitest'
import { createDisk, secretsOn } from '../../../storage/testing/disk.ts'
import { immortal } from '../../../storage/testing/life.ts'
import { ALICE } from '../../message/testing/account.ts'
import { createGroupKeyring, GroupKeyConflictError } from './keyring.ts'

const GROUP = '1'.repeat(32)
/**
 * Has to equal the name that the keyring builds for its entry, or seeded text would never be read.
 */
const STORED = `groupkeys.${ALICE.slice('did:vq:'.length)}.${GROUP}`

const keyOf = (byte: number) => new Uint8Array(32).fill(byte)
const hexOf = (byte: string) => byte.repeat(32)

function ringOn(stored?: string) {
  const disk = createDisk()
  if (stored !== undefined) disk.secrets.set(STORED, stored)
  return { disk, keys: createGroupKeyring(secretsOn(disk, immortal)) }
}

it('keeps the keys of all epochs, and the first one of each for good', async () => {
  const { disk, keys } = ringOn()
  await Promise.all([5, 0, 1].map((epoch) => keys.putGroupKey(ALICE, GROUP, epoch, keyOf(epoch))))
  const stored = `{"0":"${hexOf('00')}","1":"${hexOf('01')}","5":"${hexOf('05')}"}`
  expect(disk.secrets.get(STORED)).toBe(stored)
  expect(await keys.currentGroupKey(ALICE, GROUP)).toEqual({ keyEpoch: 5, key: keyOf(5) })

  // Epoch 6 alone would be accepted. The conflict at epoch 5 throws before anything is written, so
  // 6 is not kept either.
  const forged = [
    { epoch: 6, key: keyOf(6) },
    { epoch: 5, key: keyOf(9) },
  ]
  await expect(keys.putGroupKeys(ALICE, GROUP, forged)).rejects.toThrow(GroupKeyConflictError)
  expect(disk.secrets.get(STORED)).toBe(stored)
})

it('keeps a lent key after a restart, until the ring has its epoch, and never writes with it', async () => {
  const { disk, keys } = ringOn()
  await keys.putGroupKey(ALICE, GROUP, 1, keyOf(1))
  for (const epoch of [2, 3]) {
    await keys.lendGroupKey(ALICE, GROUP, { epoch, key: keyOf(epoch) }, 'bob')
  }
  const again = createGroupKeyring(secretsOn(disk, immortal))
  expect(await again.lentGroupKeys(ALICE, GROUP, 2)).toEqual([keyOf(2)])
  expect(await again.currentGroupKey(ALICE, GROUP)).toMatchObject({ keyEpoch: 1 })
  // 'bob' lent the same key before the restart, so 'carol' is its second giver.
  expect(await again.lendGroupKey(ALICE, GROUP, { epoch: 2, key: keyOf(2) }, 'carol')).toBe(2)

  await again.putGroupKey(ALICE, GROUP, 2, keyOf(2))
  // Storing epoch 2 in the ring drops the lent keys of that epoch only; 3 is still missing from
  // the ring and stays.
  const left = [2, 3].map((epoch) => again.lentGroupKeys(ALICE, GROUP, epoch))
  expect(await Promise.all(left)).toEqual([[], [keyOf(3)]])
  await again.clearGroupKeyRing(ALICE, GROUP)
  expect(disk.secrets.size).toBe(0)
})

it('keeps what one member has lent, whatever another one gives', async () => {
  const { keys } = ringOn()
  await keys.lendGroupKey(ALICE, GROUP, { epoch: 2, key: keyOf(2) }, 'bob')
  // Fifty keys are more than the 32 that are kept. Each one replaces the last that 'mallory' alone
  // gave for this epoch, so the list never grows past two and the key from 'bob' is not pushed
  // out.
  for (let byte = 100; byte < 150; byte++) {
    await keys.lendGroupKey(ALICE, GROUP, { epoch: 2, key: keyOf(byte) }, 'mallory')
  }
  expect(await keys.lentGroupKeys(ALICE, GROUP, 2)).toEqual([keyOf(2), keyOf(149)])
})

it.each([0, 16, 33])('refuses a key of %i bytes, which nobody could write with', async (length) => {
  const { disk, keys } = ringOn()
  const put = keys.putGroupKey(ALICE, GROUP, 7, new Uint8Array(length))
  await expect(put).rejects.toMatchObject({ code: 'ERR_GROUP_KEY_LENGTH' })
  expect(disk.secrets.size).toBe(0)
})

it('passes over what is no key of an epoch', async () => {
  // Only epoch 2 passes: 'x' and '-1' are not plain digits, 'zz' and 'ab' are not 64 hex digits.
  // Upper case is accepted, so '0A' repeated gives bytes of 10.
  const damaged = { x: hexOf('01'), '-1': hexOf('01'), 2: hexOf('0A'), 3: 'zz', 9: 'ab' }
  const { keys } = ringOn(JSON.stringify(damaged))
  expect(await keys.heldGroupKeys(ALICE, GROUP)).toEqual([{ epoch: 2, key: keyOf(10) }])
})

it('neither writes over a ring that it cannot read, nor logs any of it', async () => {
  // The closing brace here ends the interpolation, so the stored text breaks off inside the string
  // and is no JSON.
  const damaged = `{"1":"${hexOf('5e')}`
  const { disk, keys } = ringOn(damaged)
  const warn = vi.spyOn(console, 'warn')
  // Reading for use falls back to an empty ring, while `putGroupKey` below reads strictly and
  // fails before it writes.
  expect(await keys.currentGroupKey(ALICE, GROUP)).toBeUndefined()
  const failure = await keys.putGroupKey(ALICE, GROUP, 2, keyOf(2)).catch(String)
  expect(disk.secrets.get(STORED)).toBe(damaged)
  expect(`${failure} ${warn.mock.calls.join()}`).not.toContain('5e5e')
  warn.mockRestore()
})
