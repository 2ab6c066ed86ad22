import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { frameInviteCard, parseInviteCard } from '@quorl/app-core/domains/message'
import { expect, it, onTestFinished, vi } from 'vitest'
import {
  aliceAndBob,
  chatWith,
  eventually,
  type Person,
  refused,
  signedIn,
  skipTime,
} from '../../../../../test/headless/chats.ts'
import type { Desk } from '../../../../../test/headless/desk.ts'
import { openGroup, scopeOf } from '../../../../../test/headless/group-chat.ts'
import {
  found,
  groupsOf,
  join as joinGroup,
  type Kind,
  type Member,
  managementOf,
} from '../../../../../test/headless/groups.ts'
import { readCode } from '../../../../../tools/desktop/read-code.ts'
import { unpackThread } from '../../../../bridge/chat/index.ts'
import type { GroupThreadSnapshot } from '../../../../bridge/groups/index.ts'
import type { BridgeResult, ProductQueryHandle } from '../../../../bridge/index.ts'

vi.setConfig({ testTimeout: 60_000 })

let requests = 0

/** A form as the page drives it. */
async function opened<T, Command, H extends ProductQueryHandle<T, Command>>(
  opening: Promise<BridgeResult<H & ProductQueryHandle<T, Command>>>,
) {
  const answer = await opening
  if (!answer.ok) throw new Error(answer.error.code)
  const handle = answer.value

  async function view(): Promise<T> {
    const snapshot = await handle.getSnapshot()
    if (snapshot.ok) return snapshot.value.data
    throw new Error(snapshot.error.code)
  }
  return {
    ...handle,
    view,
    run: (command: Command) => handle.execute({ requestId: `request ${requests++}`, command }),
    shows: (expected: object) =>
      eventually(async () => expect(await view()).toMatchObject(expected)),
  }
}

const sessionOf = (desk: Desk) => {
  const { account, generation } = desk.session()
  return { account: account ?? '', generation }
}

const inviteOf = ({ desk, conversation }: Member) =>
  opened(
    desk.groupClients.management.invite({
      session: sessionOf(desk),
      conversationId: conversation()?.id ?? '',
    }),
  )

const joinFrom = (desk: Desk, conversationId: string, messageId: string) =>
  opened(
    desk.groupClients.management.join({
      session: sessionOf(desk),
      source: { kind: 'invite-card', conversationId, messageId },
    }),
  )

/** Opens the newest card that somebody was sent. */
async function openCard({ desk, chat }: Pick<Person, 'desk' | 'chat'>, after = 0) {
  const { id } = await eventually(async () => {
    const cards = (await chat.rows()).filter(({ body }) => body.kind === 'group-invite')
    expect(cards.length).toBeGreaterThan(after)
    return cards.at(-1) as { id: string }
  })
  return joinFrom(desk, chat.conversationId, id)
}

async function forward(invite: Awaited<ReturnType<typeof inviteOf>>, targetId: string) {
  await invite.run({ action: 'begin-forward' })
  await invite.targets({ source: 'recent', query: '', cursor: null })
  return invite.run({ action: 'submit-forward', targetIds: [targetId] })
}

it.each<Kind>(['group', 'privacy'])(
  'brings somebody into a %s by a card, until the link is another',
  async (kind) => {
    const { net, alice, bob } = await aliceAndBob()
    const group = await found(alice.desk, kind)
    const invite = await inviteOf(group)
    await invite.shows({
      canManage: true,
      link: { value: { status: 'active', expiry: { kind: 'permanent' } } },
    })
    expect(await forward(invite, alice.chat.conversationId)).toMatchObject({ ok: true })
    await invite.shows({ forward: { status: 'closed' } })

    const card = await openCard(bob)
    await card.shows({
      phase: 'preview',
      preview: { kind, name: 'Friends', mode: 'direct' },
    })
    expect(await card.run({ action: 'apply' })).toEqual(refused('ERR_INVALID_STATE'))
    await card.run({ action: 'join' })
    const joined = bob.desk
      .core()
      .messages.snapshot()
      .find(({ groupId }) => groupId)
    const conversationId = joined?.id
    await card.shows({ phase: 'open-conversation', reason: 'joined', conversationId })
    const again = await openCard(bob)
    await again.shows({ phase: 'open-conversation', reason: 'existing', conversationId })

    if (kind === 'privacy') {
      const scope = { session: sessionOf(bob.desk), conversationId: conversationId ?? '' }
      expect(await bob.desk.groupClients.management.invite(scope)).toEqual(refused('ERR_FORBIDDEN'))
    }

    const carol = await signedIn(net)
    const chat = await chatWith(alice.desk, carol.did)
    await chat.write('hello')
    await forward(invite, chat.conversationId)
    await invite.shows({ forward: { status: 'closed' } })
    const old = await openCard({ ...carol, chat: await chatWith(carol.desk, alice.did) })
    await old.shows({ phase: 'preview' })
    await invite.run({ action: 'request-regenerate' })
    expect(await invite.run({ action: 'confirm-regenerate' })).toMatchObject({ ok: true })
    await invite.shows({ regenerate: { status: 'idle' }, link: { value: { status: 'active' } } })
    await old.run({ action: 'join' })
    await old.shows({ phase: 'invalid' })
  },
)

it('opens the chat for somebody who was removed, has deleted it, and joins again', async () => {
  const { alice, bob } = await aliceAndBob()
  const group = await found(alice.desk, 'group')
  const invite = await inviteOf(group)
  await invite.shows({ link: { value: { status: 'active' } } })
  await forward(invite, alice.chat.conversationId)
  const member = await joinGroup(group, bob.desk, 'group')
  await managementOf(group, 'group').remove(member)
  await eventually(() => expect(member.permission()).toMatchObject({ allowed: false }))
  await bob.desk.conversations.perform({ action: 'delete', ...scopeOf(member) })
  await eventually(() => expect(member.conversation()).toBeUndefined())

  const card = await openCard(bob)
  await card.shows({ phase: 'preview' })
  await card.run({ action: 'join' })
  await card.shows({ phase: 'open-conversation', reason: 'joined' })
  expect((await (await openGroup(member)).view()).header).toMatchObject({ role: 'member' })
})

it('asks the owner where that is needed, and opens the chat once there is an answer', async () => {
  const { alice, bob } = await aliceAndBob()
  const group = await found(alice.desk, 'group')
  const { groupId } = group
  const { services, resolveApplication } = groupsOf(alice.desk)
  const avatarRef = 'builtin:animals-05'
  await services.normal.updateGroupMeta(groupId, { confirmJoin: true, avatarRef })
  const { ver } = await services.invites.loadGroupInvite({
    groupId,
    selfDid: alice.did,
    privacy: false,
    name: '',
  })
  // Other builds may write the id in another way. It is the same group.
  const shouted = { gid: groupId.toUpperCase(), ver, name: 'Old name', count: 1 }
  const { conversationId } = alice.chat
  alice.desk.data().actions.sendText(conversationId, frameInviteCard(shouted))

  const card = await openCard(bob)
  const avatarUrl = expect.stringContaining('animals-05')
  const preview = { name: 'Friends', mode: 'apply', avatarUrl }
  await card.shows({ phase: 'preview', preview, message: '' })
  await Promise.all(
    ['H', 'He', 'Hello '].map((message) => card.run({ action: 'set-message', message })),
  )
  expect(await card.view()).toMatchObject({ message: 'Hello ' })
  await card.run({ action: 'apply' })
  await card.shows({ phase: 'submitted' })
  const applications = await services.normal.listGroupApplications(groupId)
  expect(applications).toMatchObject([{ memo: 'Hello' }])
  card.close()
  const waiting = await openCard(bob)
  await waiting.shows({ phase: 'preview', preview: { mode: 'apply' } })
  await waiting.run({ action: 'set-message', message: 'Please' })
  await waiting.run({ action: 'apply' })
  await waiting.shows({ phase: 'submitted' })
  expect(await services.normal.listGroupApplications(groupId)).toMatchObject([{ memo: 'Please' }])

  await resolveApplication(groupId, bob.did, true)
  await waiting.shows({ phase: 'open-conversation', reason: 'joined' })
  expect(groupsOf(bob.desk).services.groups.getMyGroupIds()).toEqual([groupId])
})

it('changes until when a link holds, also where the answer is lost', async () => {
  const { net, alice } = await aliceAndBob()
  const invite = await inviteOf(await found(alice.desk, 'group'))
  await invite.shows({ link: { value: { status: 'active' } } })
  const choose = (days: number) =>
    invite.run({ action: 'set-expiry-draft', expiry: { kind: 'days', days } })
  const path = '/v1/groups/invite/expiry/update'

  await invite.run({ action: 'open-expiry' })
  const steps = await Promise.all([choose(3), choose(2), choose(7)])
  expect(steps.map(({ ok }) => ok)).toEqual([true, true, true])
  expect(await invite.run({ action: 'save-qr' })).toEqual(refused('ERR_INVALID_STATE'))
  const refusal = net.faults.on({ path }, { status: 403, code: 'ERR_FORBIDDEN' })
  await invite.run({ action: 'save-expiry' })
  expect(await invite.view()).toMatchObject({
    expiryEditor: { status: 'failed', current: { kind: 'permanent' }, draft: { days: 7 } },
  })
  refusal.lift()

  const lost = net.faults.on({ path, times: 1 }, 'cut-after-applying')
  await invite.run({ action: 'save-expiry' })
  expect(lost.hits).toBe(1)
  expect(await invite.view()).toMatchObject({
    link: { value: { status: 'active', expiry: { kind: 'days', days: 7 } } },
    expiryEditor: { status: 'closed' },
  })

  const saves = net.faults.on({ path }, { delay: 0 })
  await invite.run({ action: 'open-expiry' })
  await invite.run({ action: 'save-expiry' })
  expect([saves.hits, (await invite.view()).expiryEditor.status]).toEqual([0, 'closed'])

  skipTime(7 * 24 * 3600_000 - 2000)
  await alice.chat.write('it is another day')
  await invite.run({ action: 'open-expiry' })
  await invite.shows({ link: { value: { status: 'expired' } }, expiryEditor: { status: 'closed' } })
})

it('offers to try again where the store is slow, and sees what it has done unheard', async () => {
  const { net, alice } = await aliceAndBob()
  const group = await found(alice.desk, 'group')
  const { timeout } = AbortSignal
  const limit = new AbortController()
  const clock = vi.spyOn(AbortSignal, 'timeout')
  clock.mockImplementation((ms) => (ms === 20_000 ? limit.signal : timeout(ms)))
  onTestFinished(() => clock.mockRestore())
  const delay = net.faults.on({ path: '/v1/groups/invite/expiry/get' }, { delay: 1000 })
  const invite = await inviteOf(group)
  await eventually(() => expect(delay.hits).toBe(1))
  expect(await invite.run({ action: 'refresh' })).toEqual(refused('ERR_BUSY'))
  limit.abort()
  await invite.shows({ link: { status: 'failed', error: { code: 'ERR_GROUP_INVITE_LOAD' } } })
  delay.lift()
  clock.mockRestore()
  await invite.run({ action: 'refresh' })
  await invite.shows({ link: { value: { status: 'active' } } })

  net.faults.on({ path: '/v1/groups/invite/put', times: 1 }, 'cut-after-applying')
  await invite.run({ action: 'request-regenerate' })
  expect(await invite.run({ action: 'confirm-regenerate' })).toMatchObject({ ok: true })
  expect(await invite.view()).toMatchObject({
    link: { value: { qrPayload: expect.stringMatching(/count=1#2$/) } },
  })
})

it('saves a code that leads into the group, and sends no link that another device has ended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-invite-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'code.png')
  const save = vi.fn<(id: number, name: string) => Promise<string | null>>(async () => null)
  const { alice, bob } = await aliceAndBob({ fileHost: { save } })
  const group = await found(alice.desk, 'group')
  const { groupId } = group
  const member = await joinGroup(group, bob.desk, 'group')
  const invite = await inviteOf(member)
  await invite.shows({ canManage: false, link: { value: { status: 'active' } } })
  expect(await invite.run({ action: 'request-regenerate' })).toEqual(refused('ERR_FORBIDDEN'))

  await invite.run({ action: 'save-qr' })
  expect(await invite.view()).toMatchObject({ saveQr: { status: 'cancelled' } })
  save.mockResolvedValue(file)
  await invite.run({ action: 'save-qr' })
  expect(await invite.view()).toMatchObject({ saveQr: { status: 'saved' } })
  expect(save).toHaveBeenLastCalledWith(7, 'group-invite.png')
  const code = readCode(readFileSync(file))
  expect(code).toBe(`quorl://group/${groupId}?count=2#1`)

  const request = { groupId, selfDid: alice.did, privacy: false, name: '' }
  await groupsOf(alice.desk).services.invites.regenerateGroupInvite(request, 1)
  expect(await forward(invite, bob.chat.conversationId)).toEqual(refused('ERR_INVALID_STATE'))
  await invite.shows({ forward: { status: 'closed' }, link: { value: { status: 'active' } } })
  await forward(invite, bob.chat.conversationId)
  await eventually(() => {
    const { messages } = bob.desk.core()
    const texts = messages.getConversation(bob.chat.conversationId)?.messages ?? []
    expect(texts.map(({ text }) => parseInviteCard(text)?.ver)).toContain(2)
  })

  await managementOf(group, 'group').remove(member)
  await member.refresh()
  expect(await invite.getSnapshot()).toEqual(refused('ERR_STALE_SESSION'))
})

it('follows a card from a privacy group, whose page does not know its messages by their ids', async () => {
  const { alice, bob } = await aliceAndBob()
  const hidden = await found(alice.desk, 'privacy')
  const member = await joinGroup(hidden, bob.desk, 'privacy')
  const { groupId } = await found(alice.desk, 'group')
  const request = { groupId, selfDid: alice.did, privacy: false, name: '' }
  const { ver } = await groupsOf(alice.desk).services.invites.loadGroupInvite(request)
  hidden.write(frameInviteCard({ gid: groupId, ver, name: 'Friends', count: 1 }))
  await eventually(() => expect(member.texts()).toHaveLength(1))

  const scope = { session: sessionOf(bob.desk), conversationId: member.conversation()?.id ?? '' }
  const thread = await bob.desk.groupClients.groups.chat(scope)
  if (!thread.ok) throw new Error(thread.error.code)
  const snapshot = await unpackThread<GroupThreadSnapshot>(thread.value).getSnapshot()
  const messages = snapshot.ok ? snapshot.value.data.messages : undefined
  const shown = messages?.status === 'ready' ? messages.value.at(-1) : undefined
  const messageId = shown?.kind === 'message' ? shown.message.id : ''
  expect(member.rows().map(({ id }) => id)).not.toContain(messageId)
  const card = await joinFrom(bob.desk, scope.conversationId, messageId)
  await card.shows({ phase: 'preview', preview: { name: 'Friends' } })
})

it('joins at the next try where the answer was lost, and says that a group is full', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const invite = await inviteOf(await found(alice.desk, 'group'))
  await invite.shows({ link: { value: { status: 'active' } } })
  await forward(invite, alice.chat.conversationId)
  const { id } = await eventually(async () => {
    const sent = (await alice.chat.rows()).find(({ body }) => body.kind === 'group-invite')
    return sent ?? Promise.reject(new Error('no card'))
  })
  const own = await joinFrom(alice.desk, alice.chat.conversationId, id)
  await own.shows({ phase: 'failed', error: { code: 'ERR_GROUP_JOIN_LOAD' } })
  const path = '/v1/groups/join'
  const isFull = net.faults.on({ path }, { status: 409, code: 'ERR_MEMBER_CAP_EXCEEDED' })
  const first = await openCard(bob)
  await first.shows({ phase: 'preview' })
  await first.run({ action: 'join' })
  expect(await first.view()).toMatchObject({ phase: 'full', preview: { name: 'Friends' } })
  isFull.lift()

  const lost = net.faults.on({ path }, 'cut-after-applying')
  const second = await openCard(bob)
  await second.shows({ phase: 'preview' })
  await second.run({ action: 'join' })
  expect(await second.view()).toMatchObject({
    phase: 'failed',
    error: { code: 'ERR_GROUP_JOIN_SUBMIT' },
  })
  lost.lift()
  await second.run({ action: 'retry' })
  expect(await second.view()).toMatchObject({ phase: 'open-conversation', reason: 'joined' })
})
