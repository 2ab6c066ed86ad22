/*
 * Sets up the people and devices that chat tests run on: accounts live in one shared world, a
 * device is a disk with its session, database and storage, and `start` turns it into a running
 * installation.
 */
import { onTestFinished, vi } from 'vitest'
import { createJobQueue } from '../../../../../../../persistence/src/database/job-queue.ts'
import { currentDatabase } from '../../../../../../../persistence/src/testing/database.ts'
import { createDisk } from '../../../../../storage/testing/disk.ts'
import { memoryStorage } from '../../session/testing/storage.ts'
import { type Account, addDevice, createAccounts } from './accounts.ts'
import { type Disk, start, type World } from './installation.ts'

export function quiet(): void {
  const spies = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')]
  for (const spy of spies) spy.mockImplementation(() => {})
  // Registers with the test that is running, so `quiet` works inside a test or a `beforeEach`, not
  // at module level.
  onTestFinished(() => {
    for (const spy of spies) spy.mockRestore()
  })
}

/** A new device of the account. */
export async function diskOf(account: Account, deviceId?: string): Promise<Disk> {
  const disk = createDisk()
  return {
    session: await addDevice(account, deviceId),
    db: await currentDatabase(),
    dbWrite: createJobQueue(),
    // Closes over the one disk, so a device that is started again gets its storage over the same
    // disk object.
    storage: (life) => memoryStorage(disk, life),
  }
}

/** Two people with a device each, who have not met. */
export async function aliceAndBob() {
  const accounts = createAccounts()
  const world: World = { accounts, stored: [] }
  const alice = accounts.createAccount('a')
  const bob = accounts.createAccount('b')
  const [disk, bobsDisk] = [await diskOf(alice), await diskOf(bob)]
  return {
    world,
    alice: alice.did,
    bob: bob.did,
    alicesAccount: alice,
    a: await start(world, disk),
    b: await start(world, bobsDisk),
    bobsDisk,
  }
}
