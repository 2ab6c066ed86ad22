import { expect, it } from 'vitest'
import { eventually, openNetwork, restart, signedIn } from './chats.ts'
import { agree, found, groupsOf, managementOf, memberOf, threeIn } from './groups.ts'

const KINDS = ['group', 'privacy'] as const

it.each(KINDS)('lets three people live with a group of the kind "%s"', async (kind) => {
  const net = await openNetwork()
  const { alice, bob, carol } = await threeIn(net, kind)
  const all = [alice, bob, carol]
  const manage = managementOf(alice, kind)
  alice.write('welcome')
  for (const member of all) await member.shows('welcome')

  bob.write('helo')
  for (const member of all) await member.shows('welcome', 'helo')
  await eventually(() => expect(bob.status()).toBe('sent'))
  await bob.edit('helo', 'hello')
  await carol.react('welcome', '👍')
  for (const member of all) await member.shows('welcome', 'hello')
  const reactions = () => alice.rows().find(({ text }) => text === 'welcome')?.reactions
  await eventually(() => expect(Object.values(reactions() ?? {})).toEqual([['👍']]))
  carol.look()
  await eventually(() => expect(bob.status()).toBe('read'))

  await manage.rename('Best friends')
  if (kind === 'group') await eventually(() => expect(carol.name()).toBe('Best friends'))
  await manage.announce('We meet on Monday')
  for (const member of [bob, carol]) {
    await eventually(async () => {
      await member.refresh()
      expect([member.name(), member.announcement()]).toEqual(['Best friends', 'We meet on Monday'])
    })
  }

  const again = memberOf(await restart(net, bob.desk), bob.groupId)
  await again.shows('welcome', 'hello')
  await again.canWrite()
  again.write('back')
  for (const member of [alice, carol, again]) await member.shows('welcome', 'hello', 'back')

  await managementOf(carol, kind).leave()
  expect(carol.membership()).toBeUndefined()
  await eventually(() => expect(carol.conversation()).toBeUndefined())
  await manage.dissolve()
  await eventually(async () => {
    await again.refresh()
    expect(again.permission()).toEqual({ allowed: false, reason: 'dissolved' })
  })
})

it('lets an owner decide who joins a normal group, and who may write there', async () => {
  const net = await openNetwork()
  const [{ desk: first }, { desk: second, did }] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first, 'group')
  const { services, resolveApplication } = groupsOf(first)
  const { groupId } = alice
  await services.normal.updateGroupMeta(groupId, { confirmJoin: true })
  const ver = await services.normal.ensureInvite(groupId, first.data().accountDid)
  await groupsOf(second).services.normal.applyToJoin(groupId, ver, 'it is me')
  const applications = await services.normal.listGroupApplications(groupId)
  expect(applications).toMatchObject([{ memo: 'it is me' }])
  const bob = memberOf(second, groupId)
  expect(bob.membership()).toBeUndefined()
  await resolveApplication(groupId, did, true)
  await eventually(() => expect(bob.membership()?.role).toBe('member'))
  await agree(alice, bob)
  bob.write('thanks')
  await alice.shows('thanks')

  await services.normal.setGroupMuteAll(groupId, Date.now() + 3_600_000)
  await bob.refresh()
  expect(bob.permission()).toMatchObject({ reason: 'muted', mute: { scope: 'all' } })
  expect(() => bob.write('but')).toThrow('ERR_GROUP_MUTED')
  alice.write('quiet, please')
  await bob.shows('thanks', 'quiet, please')
})
