import { expect, it, onTestFinished, vi } from 'vitest'
import { allSignedIn, eventually, openNetwork, restart, signedIn, skipTime } from './chats.ts'
import { openGroup } from './group-chat.ts'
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
import { spyWithKeysOf } from './spy.ts'

/** Everybody has the group on the screen, and writes as soon as whoever has joined last can read. */
async function allAreHeard(round: string, members: readonly Member[], newcomer: Member) {
  const chats = await Promise.all(members.map(openGroup))
  await eventually(async () => expect(await keysOf(newcomer)).not.toEqual([]))
  const texts = members.flatMap((_, at) => [`${round} ${at}: one`, `${round} ${at}: two`])
  const sending = chats.map(async ({ write }, at) => {
    for (const text of texts.slice(2 * at, 2 * at + 2)) await write(text)
  })
  await Promise.all(sending)
  for (const member of members) {
    await eventually(() => expect(member.texts()).toEqual(expect.arrayContaining(texts)))
  }
}

it.each(['group', 'privacy'] as const)(
  'tells whoever comes by a card to a group of the kind "%s" all that is said from then on',
  async (kind: Kind) => {
    const [owner, ...others] = await allSignedIn(await openNetwork(), 5)
    const alice = await found(owner.desk, kind)
    const members = [alice]
    for (const { desk } of others) members.push(await join(alice, desk, kind))
    const [, bob, ...rest] = members
    await agree(...members)
    await allAreHeard('first', members, bob)

    const card = await cardOf(alice, kind)
    await managementOf(bob, kind).leave()
    await enterBy(card, bob.desk)
    await allAreHeard('back', members, bob)

    await managementOf(bob, kind).leave()
    await alice.desk.stop()
    await enterBy(card, bob.desk)
    await allAreHeard('without the owner', [bob, ...rest], bob)
  },
  180_000,
)

it('gives both their keys who come to a privacy group together while its owner is away', async () => {
  const [first, ...others] = await allSignedIn(await openNetwork(), 5)
  const alice = await found(first.desk, 'privacy')
  const [second, third, ...late] = others.map(({ desk }) => desk)
  for (const desk of [second, third]) await join(alice, desk, 'privacy')
  const card = await cardOf(alice, 'privacy')
  await alice.desk.stop()
  const begunAt = performance.now()
  const newcomers = await Promise.all(late.map((desk) => enterBy(card, desk)))
  for (const member of newcomers) {
    await eventually(async () => expect(await keysOf(member)).not.toEqual([]))
  }
  // The one whom the members take for answered asks again, long before anybody would by chance.
  expect(performance.now() - begunAt).toBeLessThan(20_000)
})

it('tells a group of each newcomer once and by name, whichever devices of its owner are there', async () => {
  const net = await openNetwork()
  const [{ desk: owner, phone }, { desk: member }] = await allSignedIn(net, 2)
  const alice = await found(owner, 'group')
  const bob = await join(alice, member, 'group')
  const also = memberOf((await signedIn(net, phone)).desk, alice.groupId)
  await agree(alice, also)
  const card = await cardOf(alice, 'group')
  const welcomed = () =>
    bob
      .notices()
      .flatMap((notice) => /(Carol|Dave|Erin).* 通过邀请链接加入群组/.exec(notice)?.[1] ?? [])

  /** Until these devices of the owner have nothing more to say about it. */
  async function settled(did: string, ...devices: readonly Member[]): Promise<void> {
    for (const { desk, groupId } of devices) {
      const { gateway, announcedJoins } = groupsOf(desk).services
      const { joinedEpoch = 0 } = (await gateway.getMembership(groupId, did)) ?? {}
      const isAnnounced = () =>
        announcedJoins.hasAnnouncedJoin(phone.did, groupId, did, joinedEpoch)
      await eventually(async () => expect(await isAnnounced()).toBe(true))
    }
  }

  async function welcome(nickname: string, ...devices: readonly Member[]): Promise<string> {
    const newcomer = await signedIn(net)
    net.phone.present(newcomer.phone, { nickname })
    await enterBy(card, newcomer.desk)
    await settled(newcomer.did, ...devices)
    await eventually(() => expect(welcomed()).toContain(nickname))
    return newcomer.did
  }

  await welcome('Carol', alice, also)
  await alice.desk.stop()
  const erin = await signedIn(net)
  net.phone.present(erin.phone, { nickname: 'Erin' })
  const gone = await enterBy(card, erin.desk)
  await agree(also, gone)
  await managementOf(also, 'group').remove(gone) // before anybody was told of her
  const dave = await welcome('Dave', also)
  const back = memberOf(await restart(net, alice.desk), alice.groupId)
  await settled(dave, back)
  back.write('welcome')
  await eventually(() => expect(bob.texts()).toContain('welcome'))
  expect(welcomed()).toEqual(['Carol', 'Dave'])
}, 180_000)

it.each(['group', 'privacy'] as const)(
  'has an owner who is back make the key that nobody has since a visitor left a group of the kind "%s"',
  async (kind) => {
    const net = await openNetwork()
    const { alice, bob } = await twoIn(net, kind)
    const card = await cardOf(alice, kind)
    const visitor = await signedIn(net)
    for (const { desk } of [alice, bob]) await desk.stop()
    await managementOf(await enterBy(card, visitor.desk), kind).leave()

    const { groupId } = alice
    const { groups, privacyGroups } = net.state
    const back = [await restart(net, alice.desk), await restart(net, bob.desk)]
    for (const desk of back) {
      const { keys } = groupsOf(desk).services
      await eventually(async () => {
        const newest = await keys.currentGroupKey(desk.data().accountDid, groupId)
        expect(newest?.keyEpoch).toBe((groups.get(groupId) ?? privacyGroups.get(groupId))?.epoch)
      })
    }
  },
)

it('seals nothing with a key from before it came back, though it starts again without another', async () => {
  const net = await openNetwork()
  const { alice, bob, carol, people } = await threeIn(net, 'group')
  const account = people[1].did
  const card = await cardOf(alice, 'group')
  const spy = await spyWithKeysOf(net, carol, 'group')
  net.faults.on({ path: '/v1/groups/members/list', account }, 'cut') // or he would find out
  for (const member of [bob, carol]) await managementOf(alice, 'group').remove(member)
  const unheard = net.faults.on({ push: true, account }, 'cut') // as he asks for the new key
  await enterBy(card, bob.desk)
  await eventually(() => expect(unheard.hits).toBeGreaterThan(0))
  await alice.desk.stop()
  unheard.lift()

  const silence = net.faults.on({ path: '/v1/groups/get' }, 'silent')
  const back = memberOf(await restart(net, bob.desk), alice.groupId)
  await back.canWrite()
  const log = vi.spyOn(console, 'log')
  onTestFinished(() => log.mockRestore())
  back.write('I am back')
  const waitsOrHasLeft = /群钥未就绪|群消息已发/
  await eventually(() => expect(log.mock.calls.join()).toMatch(waitsOrHasLeft))
  silence.lift()
  const again = memberOf(await restart(net, alice.desk), alice.groupId)
  skipTime(60_000) // so soon, nobody asks twice
  await back.desk.core().messages.syncOffline({ afterCurrent: true })
  await again.shows('I am back')
  expect(spy.texts()).not.toContain('I am back')
})

it('has a text wait for no other question to the store of its group that hangs', async () => {
  const net = await openNetwork()
  const { alice, bob } = await twoIn(net, 'group')
  const silence = net.faults.on({ path: '/v1/groups/get', times: 3 }, 'silent')
  // So many go at a time in the background.
  const { gateway } = groupsOf(bob.desk).services
  for (let read = 0; read < 3; read++) gateway.getGroup(bob.groupId).catch(() => {})
  await eventually(() => expect(silence.hits).toBe(3))
  const writtenAt = performance.now()
  bob.write('hello')
  await alice.shows('hello')
  expect(performance.now() - writtenAt).toBeLessThan(8_000) // its patience ends after 10 seconds
})
