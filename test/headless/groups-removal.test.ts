import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { immortal, type Life, mortal } from '../../packages/app-core/src/storage/testing/life.ts'
import { connected, eventually, openNetwork, signedIn } from './chats.ts'
import { type Desk, startDesk } from './desk.ts'
import {
  agree,
  found,
  groupsOf,
  join,
  type Kind,
  keysOf,
  type Member,
  managementOf,
  memberOf,
} from './groups.ts'
import { createMachine } from './machine.ts'

/** Writes that the keys depend on. Those of rows and sessions in between are many, and change nothing. */
const OF_KEYS = /^(group|privacy-key-step|publish|\/v1\/(privacy-)?groups\/)/

/** Starts a program again that can be told how many of these writes it has left. */
async function doomed(net: ServiceNetwork, { disk }: Pick<Desk, 'disk'>) {
  let fate: Life = immortal
  const life: Life = {
    read: (make) => fate.read(make),
    write: (what, make) => (OF_KEYS.test(what) ? fate.write(what, make) : fate.read(make)),
  }
  const machine = createMachine({ disk, life })
  const desk = await startDesk(net, machine)
  await connected(desk)
  return {
    desk,
    kill: machine.kill,
    doom(writes: number): Promise<string> {
      const end = mortal(writes)
      fate = end.life
      return end.death
    },
  }
}

/** A group whose first change is about to be the removal of one of them, where its kind allows that. */
async function groupOf(kind: Kind, owner: Desk, others: readonly Desk[]) {
  if (kind === 'privacy') {
    const alice = await found(owner, kind)
    const members: Member[] = []
    for (const desk of others) members.push(await join(alice, desk, kind))
    return [alice, ...members]
  }
  const alice = await found(owner, kind, others)
  const members = others.map((desk) => memberOf(desk, alice.groupId))
  await agree(alice, ...members)
  return [alice, ...members]
}

it.each(['group', 'privacy'] as const)(
  'keeps a removed member out of a group of the kind "%s", wherever its owner dies',
  async (kind) => {
    const net = await openNetwork()
    const people = await Promise.all([signedIn(net), signedIn(net), signedIn(net), signedIn(net)])
    const [owner, second, third, fourth] = people.map(({ desk }) => desk)
    await owner.stop()

    let last: Pick<Desk, 'disk'> = owner
    let hasDied = true
    for (let writes = 0; hasDied; writes++) {
      const program = await doomed(net, last)
      const [alice, bob, carol] = await groupOf(kind, program.desk, [second, third])
      const death = program.doom(writes)
      const end = managementOf(alice, kind).remove(bob)
      hasDied = await Promise.race([death.then(() => true), end.then(() => false)])
      await program.kill()

      const again = await startDesk(net, createMachine(program.desk))
      await connected(again)
      const owning = memberOf(again, alice.groupId)
      await groupsOf(again).ready()
      // Whoever did not see it happen does it again.
      await managementOf(owning, kind).remove(bob)

      const dave = await join(owning, fourth, kind)
      dave.write('hello')
      await owning.shows('hello')
      await carol.shows('hello')
      const [newest] = await keysOf(dave)
      await bob.desk.core().messages.syncOffline({ afterCurrent: true })
      expect(await keysOf(bob), `dead after ${writes} writes`).not.toContain(newest)
      expect(bob.texts()).toEqual([])
      await eventually(() => expect(owning.texts()).toEqual(['hello']))
      await again.stop()
      last = again
    }
  },
  300_000,
)
