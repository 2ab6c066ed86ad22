import { frameContactCard, frameInviteCard, type InviteCard } from '@quorl/app-core/domains/message'
import { expect, it, vi } from 'vitest'
import { aliceAndBob, alone, type Chat, chatWith, eventually, receive, refused } from './chats.ts'
import { found, groupsOf, type Kind, managementOf, memberOf } from './groups.ts'

const invitesIn = async (chat: Chat) =>
  (await chat.rows()).flatMap(({ body }) => (body.kind === 'group-invite' ? [body.state] : []))

it('shows a recommended person under the given name, else the short DID', async () => {
  const { desk, peer, chat } = await alone(0)
  const did = `did:vq:${'c'.repeat(32)}`
  const names = [' Carol ', undefined, 'x'.repeat(80_000)]
  for (const [index, name] of names.entries()) {
    receive(desk, peer, index + 1, frameContactCard({ did, name }))
  }
  const bodies = (await chat.rows()).map(({ body }) => body)
  expect(bodies).toMatchObject([{ did, name: 'Carol' }, { name: 'ccc…ccc' }, { did }])
  expect(bodies[0]).toHaveProperty('avatarUrl')
  expect(JSON.stringify(bodies[2]).length).toBeLessThan(1000)
})

it.each<Kind>(['group', 'privacy'])(
  'follows what becomes of an invitation into a %s',
  async (kind) => {
    const { alice, bob } = await aliceAndBob()
    const { groupId } = await found(alice.desk, kind)
    const isPrivacy = kind === 'privacy'
    const { ver, link } = await groupsOf(alice.desk).services.invites.loadGroupInvite({
      groupId,
      selfDid: alice.did,
      privacy: isPrivacy,
      name: 'Friends',
    })
    const card: InviteCard = {
      gid: groupId,
      ver,
      name: 'Friends',
      count: 1,
      link: isPrivacy ? link : undefined,
    }
    const { conversationId } = alice.chat
    alice.desk.data().actions.sendText(conversationId, frameInviteCard(card))
    await eventually(async () => expect(await invitesIn(bob.chat)).toEqual(['open']))
    expect(await invitesIn(alice.chat)).toEqual(['open'])

    const cardId = (await bob.chat.rows()).at(-1)?.id
    const groups = groupsOf(bob.desk)
    await groups.ready()
    await groups
      .joinWith(() => {})
      .completeGroupInviteJoin({ groupId, ver, link: card.link, selfDid: bob.did, cardId })
    await eventually(async () => expect(await invitesIn(bob.chat)).toEqual(['joined']))

    await managementOf(memberOf(alice.desk, groupId), kind).dissolve()
    alice.desk.data().actions.sendText(conversationId, frameInviteCard(card))
    await eventually(async () => expect(await invitesIn(bob.chat)).toHaveLength(2))
    const reopened = await chatWith(bob.desk, alice.did)
    await eventually(async () => expect(await invitesIn(reopened)).toEqual(['joined', 'expired']))
  },
)

it('asks no store for an invitation that cannot be true', async () => {
  const { net, desk, peer, chat } = await alone(0)
  const gid = 'ab'.repeat(16)
  const asked = net.faults.on({ path: '/v1/groups/get' }, 'cut')
  receive(desk, peer, 1, frameInviteCard({ gid: 'none', ver: 1, name: '', count: 0 }))
  receive(desk, peer, 2, frameInviteCard({ gid, ver: 1, name: '', count: 0, link: 'none' }))
  expect(await invitesIn(chat)).toEqual(['expired', 'expired'])
  expect(asked.hits).toBe(0)
})

it('asks once in a chat whether an invitation holds, and keeps that it does not', async () => {
  const { desk, peer, chat } = await alone(0)
  const getGroup = vi.spyOn(groupsOf(desk).services.gateway, 'getGroup')
  const offline = new Error('offline')
  getGroup.mockRejectedValueOnce(offline)
  for (const seq of [1, 2, 3]) {
    receive(desk, peer, seq, frameInviteCard({ gid: 'ab'.repeat(16), ver: 1, name: '', count: 0 }))
    expect(await invitesIn(chat)).toEqual(Array(seq).fill('open'))
  }
  expect(getGroup).toHaveBeenCalledTimes(1)

  const expired = Array(3).fill('expired')
  const second = await chatWith(desk, peer)
  await eventually(async () => expect(await invitesIn(second)).toEqual(expired))
  getGroup.mockRejectedValue(offline)
  await eventually(async () => {
    expect(await invitesIn(await chatWith(desk, peer))).toEqual(expired)
  })
})

it('opens web addresses through the system, and none that hides where it leads', async () => {
  const { desk } = await alone(0)
  const { account, generation } = desk.session()
  const session = { account: account ?? '', generation }
  const open = (url: string) => desk.files.openLink({ session, url })
  expect(await open('HTTPS://Example.org')).toEqual({ ok: true })
  expect(desk.openedUrls).toEqual(['https://example.org/'])
  for (const url of ['https://bank.example@evil.example', 'mailto:a@b.example', 'file:///etc']) {
    expect(await open(url)).toEqual(refused('ERR_ARGUMENT'))
  }
  expect(await open('example')).toEqual(refused('ERR_FILE_UNAVAILABLE'))
  session.generation++
  expect(await open('https://example.org')).toEqual(refused('ERR_STALE_SESSION'))
  expect(desk.openedUrls).toHaveLength(1)
})
