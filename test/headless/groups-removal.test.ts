import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished, vi } from 'vitest'
import { allSignedIn, eventually, openNetwork, restart, signedIn } from './chats.ts'
import { type Desk, startDesk } from './desk.ts'
import { startDoomable } from './doomable.ts'
import {
  agree,
  cardOf,
  enterBy,
  found,
  groupsOf,
  join,
  type Kind,
  keysOf,
  type Member,
  managementOf,
  memberOf,
  threeIn,
  twoIn,
} from './groups.ts'
import { createMachine } from './machine.ts'
import { spyWithKeysOf } from './spy.ts'

/** Writes that the keys depend on. Those of rows and sessions in between are many, and change nothing. */
const OF_KEYS = /^(group|privacy-key-step|publish|\/v1\/(privacy-)?groups\/)/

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

/** A group of three, whose owner's program can die as it is about to store a key. */
async function withMortalOwner(kind: Kind) {
  const net = await openNetwork()
  const people = await allSignedIn(net, 3)
  const [owner, second, third] = people.map(({ desk }) => desk)
  await owner.stop()
  const dying = await startDoomable(net, owner, /^groupkeys\./)
  return { net, dying, members: await groupOf(kind, dying.desk, [second, third]) }
}

/** The owner's program starts again. What they do at once is faster than the next key. */
async function returnBeforeKey(net: ServiceNetwork, dead: Desk, groupId: string, kind: Kind) {
  const path = `/v1/${kind === 'privacy' ? 'privacy-groups' : 'groups'}/members/update`
  const rekey = net.faults.on({ path }, { delay: 2000 })
  const back = memberOf(await startDesk(net, createMachine(dead)), groupId)
  await groupsOf(back.desk).ready()
  return { back, rekey }
}

it.each(['group', 'privacy'] as const)(
  'keeps a removed member out of a group of the kind "%s", wherever its owner dies',
  async (kind) => {
    const net = await openNetwork()
    const people = await allSignedIn(net, 4)
    const [owner, second, third, fourth] = people.map(({ desk }) => desk)
    await owner.stop()

    let program = await startDoomable(net, owner, OF_KEYS)
    for (let writes = 0, hasDied = true; hasDied; writes++) {
      const [alice, bob, carol] = await groupOf(kind, program.desk, [second, third])
      hasDied = await program.dieDuring(writes, () => managementOf(alice, kind).remove(bob))

      program = await startDoomable(net, program.desk, OF_KEYS)
      const owning = memberOf(program.desk, alice.groupId)
      await groupsOf(program.desk).ready()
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
    }
  },
  300_000,
)

it.each(['group', 'privacy'] as const)(
  'announces nothing that a removed member can read, in a group of the kind "%s", after a removal that was cut short',
  async (kind) => {
    const { net, dying, members } = await withMortalOwner(kind)
    const [alice, bob, carol] = members
    await agree(alice, bob, carol)
    const spy = await spyWithKeysOf(net, bob, kind)
    await managementOf(alice, kind).announce('he is here')
    expect(spy.announcement()).toBe('he is here')
    expect(await dying.dieDuring(0, () => managementOf(alice, kind).remove(bob))).toBe(true)

    const { back } = await returnBeforeKey(net, dying.desk, alice.groupId, kind)
    await managementOf(back, kind).announce('he is gone')
    expect(spy.announcement()).toBeUndefined()
    await eventually(async () => {
      await carol.refresh()
      expect(carol.announcement()).toBe('he is gone')
    })
  },
)

it.each(['group', 'privacy'] as const)(
  'writes nothing that a removed member can read, in a group of the kind "%s", before the new key',
  async (kind) => {
    const { net, dying, members } = await withMortalOwner(kind)
    const [alice, bob, carol] = members
    const hisKeys = await keysOf(bob)
    // The store has let him go, and the others have no other key yet.
    expect(await dying.dieDuring(0, () => managementOf(alice, kind).remove(bob))).toBe(true)

    const { back, rekey } = await returnBeforeKey(net, dying.desk, alice.groupId, kind)
    await eventually(() => back.write('he is gone'))
    await carol.shows('he is gone')
    expect(rekey.hits).toBeGreaterThan(0)
    expect(hisKeys).not.toContain((await keysOf(carol)).at(-1))
    await bob.desk.core().messages.syncOffline({ afterCurrent: true })
    expect(bob.texts()).toEqual([])
  },
)

it('has given the others the new key when a removal ends, for an owner who quits at once', async () => {
  const net = await openNetwork()
  const { alice, bob, carol } = await threeIn(net, 'group')
  const hisKeys = await keysOf(bob)
  const devices = net.faults.on({ path: '/v1/devices' }, { delay: 2000 })
  await managementOf(alice, 'group').remove(bob)
  await alice.desk.stop()

  carol.write('he is gone')
  await eventually(() => expect(carol.status()).toBe('sent'))
  expect(hisKeys).not.toContain((await keysOf(carol)).at(-1))
  expect(devices.hits).toBeGreaterThan(0)
})

it.each([
  ['group', 'a text'],
  ['group', 'an edit'],
  ['privacy', 'a text'],
  ['privacy', 'an edit'],
] as const)(
  'has whoever was away write nothing that a removed member can read: kind "%s", %s',
  async (kind, what) => {
    const net = await openNetwork()
    const { alice, bob, carol, people } = await threeIn(net, kind)
    carol.write('he is here')
    await bob.shows('he is here')
    await eventually(() => expect(carol.status()).toBe('sent'))
    await carol.desk.stop()
    // He goes on listening: nobody tells him.
    net.faults.on({ path: '/v1/groups/get', account: people[1].did }, 'cut')
    await managementOf(alice, kind).remove(bob)

    // It is written before the new key is here.
    net.faults.on({ path: '/v1/messages', account: people[2].did }, { delay: 2000 })
    const back = memberOf(await restart(net, carol.desk), alice.groupId)
    await back.canWrite()
    if (what === 'a text') back.write('he is gone')
    else await eventually(() => back.edit('he is here', 'he is gone'))
    await eventually(() => expect(alice.texts()).toContain('he is gone'))
    await bob.desk.core().messages.syncOffline({ afterCurrent: true })
    expect(bob.texts()).toEqual(['he is here'])
  },
)

it('has an edit wait for the key of a removal that its writer has heard of', async () => {
  const net = await openNetwork()
  const { alice, bob, carol, people } = await threeIn(net, 'group')
  const spy = await spyWithKeysOf(net, bob, 'group')
  carol.write('he is here')
  await alice.shows('he is here')
  await carol.react('he is here', '👍') // the store has been asked
  net.faults.on({ deliver: true, account: people[2].did }, { delay: 2000 })
  const removal = managementOf(alice, 'group').remove(bob)
  await eventually(() => expect(carol.notices().join()).toContain('移除'))
  await carol.edit('he is here', 'he is gone')
  await removal
  await alice.shows('he is gone')
  expect(spy.texts().join()).not.toContain('he is gone')
})

it.each(['group', 'privacy'] as const)(
  'has another device of the owner make the key that a removal still needs, in a group of the kind "%s"',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob, carol, people } = await threeIn(net, kind)
    const { desk: second } = await signedIn(net, people[0].phone)
    const also = memberOf(second, alice.groupId)
    await eventually(() => expect(also.membership()?.role).toBe('owner'))
    await agree(alice, also)
    const hisKeys = await keysOf(bob)
    // The store lets him go, and no key follows: the account's data are removed from this device.
    const path = `/v1/${kind === 'privacy' ? 'privacy-groups' : 'groups'}/members/update`
    const removal = net.faults.on({ path }, 'cut-after-applying')
    await managementOf(alice, kind)
      .remove(bob)
      .catch(() => {})
    await alice.desk.stop()
    removal.lift()

    const back = memberOf(await restart(net, second), alice.groupId)
    await back.canWrite()
    back.write('he is gone')
    await carol.shows('he is gone')
    expect(hisKeys).not.toContain((await keysOf(carol)).at(-1))
  },
)

/** What is said to this member is lost, until they hear again. */
function deafen({ faults }: ServiceNetwork, { groupId: group, desk }: Member) {
  const account = desk.data().accountDid
  const losses = [
    faults.on({ deliver: true, account }, 'drop'),
    faults.on({ deliver: true, group, account }, 'drop'),
  ]
  return {
    hasMissed: () => losses.some(({ hits }) => hits > 0),
    hear(): void {
      for (const { lift } of losses) lift()
    },
  }
}

const hasLeft = ({ rows }: Member, text: string) =>
  eventually(() => expect(rows().find((row) => row.text === text)?.status).not.toBe('sending'))

it.each(['group', 'privacy'] as const)(
  'waits once more for the key after a removal when it may have come, in a group of the kind "%s"',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob, carol, people } = await threeIn(net, kind)
    const { groupId } = alice
    const spy = await spyWithKeysOf(net, bob, kind)
    // The owner makes the key, and ends before it is out.
    const place = kind === 'privacy' ? { group: groupId } : { account: people[0].did }
    const loss = net.faults.on({ push: true, ...place }, 'cut')
    await managementOf(alice, kind)
      .remove(bob)
      .catch(() => {})
    await alice.desk.stop()
    loss.lift()
    carol.write('in vain')
    await hasLeft(carol, 'in vain')

    const { hasMissed, hear } = deafen(net, carol)
    const back = memberOf(await restart(net, alice.desk), groupId)
    await eventually(() => expect(hasMissed()).toBe(true))
    hear()
    const path = '/v1/messages'
    const pulls = net.faults.on({ path, account: people[2].did }, { delay: 1000 })
    void carol.desk.core().messages.syncOffline({ afterCurrent: true })
    await eventually(() => expect(pulls.hits).toBeGreaterThan(0))
    carol.write('he is gone')
    await back.shows('in vain', 'he is gone')
    expect(spy.texts()).toContain('in vain')
    expect(spy.texts()).not.toContain('he is gone')
  },
)

it.each(['group', 'privacy'] as const)(
  'lets a removed member read nothing from somebody who is back on a slow line, in a group of the kind "%s"',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob, carol, people } = await threeIn(net, kind)
    const account = people[2].did
    const path = kind === 'privacy' ? '/v1/privacy-groups/members/check' : '/v1/groups/get'
    const spy = await spyWithKeysOf(net, bob, kind)
    const outage = net.faults.on({ path }, 'silent')
    carol.write('in vain')
    await hasLeft(carol, 'in vain')
    outage.lift()

    const { hear } = deafen(net, carol)
    await managementOf(alice, kind).remove(bob)
    hear()
    net.faults.on({ path }, { delay: 2000 })
    net.faults.on({ path: '/v1/messages', account }, { delay: 1000 })
    await carol.desk.core().messages.reconnect()
    carol.write('he is gone')
    await alice.shows('in vain', 'he is gone')
    expect(spy.texts()).not.toContain('he is gone')
  },
)

/** Bob's program has ended when the last words come that he may read, and Alice removes him. */
async function removedWhileAway(net: ServiceNetwork, kind: Kind) {
  const { alice, bob } = await twoIn(net, kind)
  alice.write('hello')
  await bob.shows('hello')
  const card = await cardOf(alice, kind)
  const account = bob.desk.data().accountDid
  const signPub = groupsOf(bob.desk).facts.mySignPub(bob.groupId) ?? ''
  await bob.desk.stop()
  alice.write('last words')
  await hasLeft(alice, 'last words')
  const { removeMember, removeAnonymousMember } = groupsOf(alice.desk)
  if (kind === 'privacy') await removeAnonymousMember(alice.groupId, signPub)
  else await removeMember(alice.groupId, account)
  return { alice, bob, card, account }
}

it('has all that was said in a privacy group when it comes back at once after a removal', async () => {
  const net = await openNetwork()
  const { alice, bob, card, account } = await removedWhileAway(net, 'privacy')
  net.faults.on({ path: '/v1/messages', account }, { delay: 500 })
  const back = await enterBy(card, await restart(net, bob.desk))
  await agree(alice, back)
  alice.write('welcome')
  await back.shows('hello', 'last words', 'welcome')
  const again = memberOf(await restart(net, back.desk), back.groupId)
  await again.shows('hello', 'last words', 'welcome')
})

it.each(['group', 'privacy'] as const)(
  'lets nobody write to a group of the kind "%s" that has removed them, though they still read it',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob, card, account } = await removedWhileAway(net, kind)
    const outage = net.faults.on({ path: '/v1/messages', account }, 'cut')
    const back = memberOf(await restart(net, bob.desk), bob.groupId)
    await eventually(() =>
      expect(back.permission()).toEqual({ allowed: false, reason: 'not-member' }),
    )
    expect(back.membership()).toBeDefined()

    if (kind === 'privacy') await enterBy(card, back.desk)
    else await groupsOf(alice.desk).addMembers(alice.groupId, [account])
    await back.canWrite() // although nobody looks at the chat
    outage.lift()
    back.write('I am back')
    await alice.shows('hello', 'last words', 'I am back')
    if (kind === 'group') await back.shows('hello', 'last words', 'I am back')
  },
)

it.each(['group', 'privacy'] as const)(
  'sends nothing to a group of the kind "%s" that has removed its writer, though no store tells so again',
  async (kind) => {
    const net = await openNetwork()
    const { bob, account } = await removedWhileAway(net, kind)
    net.faults.on({ path: '/v1/messages', account }, 'cut')
    const back = memberOf(await restart(net, bob.desk), bob.groupId)
    await eventually(() => expect(back.permission()).toMatchObject({ reason: 'not-member' }))
    const store = kind === 'group' ? '/v1/groups' : '/v1/privacy-groups'
    for (const call of ['get', 'members/check', 'members/list', 'roster']) {
      net.faults.on({ path: `${store}/${call}` }, 'cut')
    }

    const again = memberOf(await restart(net, back.desk), bob.groupId)
    await again.canWrite()
    const log = vi.spyOn(console, 'log')
    onTestFinished(() => log.mockRestore())
    again.write('can you hear me?')
    await eventually(() => expect(log.mock.calls.join()).toMatch(/群钥未就绪|群消息已发/))
    expect(again.status()).toBe('sending')
  },
)
