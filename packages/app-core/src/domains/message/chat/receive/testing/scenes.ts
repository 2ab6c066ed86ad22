import { onTestFinished, vi } from 'vitest'
import { createAccounts } from './accounts.ts'
import { diskOf, start, type World } from './installation.ts'

export function quiet(): void {
  const spies = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')]
  for (const spy of spies) spy.mockImplementation(() => {})
  onTestFinished(() => {
    for (const spy of spies) spy.mockRestore()
  })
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
    a: await start(world, disk),
    b: await start(world, bobsDisk),
    bobsDisk,
  }
}
