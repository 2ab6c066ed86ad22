/*
 * Drives the members form from outside, with several signed-in accounts on one simulated network.
 * Most steps send a command through a form and compare the snapshot that follows, while others
 * look at the group from another account or count requests by means of network faults. The tests
 * cover adding, muting, removing, join requests, exits and refusals, including writes that took
 * effect although their answer was lost. `start` prepares the owner's group for the tests with
 * named people; the others build theirs step by step.
 */
import { hexToBytes } from '@quorl/app-core/lib'
import { expect, it, vi } from 'vitest'
import { eventually, openNetwork, refused, signedIn } from '../../../../../test/headless/chats.ts'
import type { Desk } from '../../../../../test/headless/desk.ts'
import { accountSession, given, openForm } from '../../../../../test/headless/forms.ts'
import {
  found,
  groupsOf,
  join,
  type Member,
  memberOf,
} from '../../../../../test/headless/groups.ts'
import { unpackThread } from '../../../../bridge/chat/index.ts'
import type { GroupMembersSnapshot, GroupThreadSnapshot } from '../../../../bridge/groups/index.ts'

// Applies to the whole file, as each test signs in one or more accounts and waits for changes to
// spread between them.
vi.setConfig({ testTimeout: 60_000 })

const scopeOf = ({ desk, conversation }: Member) => ({
  session: accountSession(desk),
  conversationId: conversation()?.id ?? '',
})

const membersOf = (member: Member) =>
  openForm(member.desk.groupClients.management.members({ ...scopeOf(member), view: undefined }))
const requestsOf = (member: Member) =>
  openForm(member.desk.groupClients.management.members({ ...scopeOf(member), view: 'requests' }))

type Form = Awaited<ReturnType<typeof membersOf>>

/**
 * Gives no rows until the roster is ready, so that a caller can keep asking instead of failing on
 * a loading state.
 */
const rowsOf = ({ roster }: GroupMembersSnapshot) =>
  roster?.status === 'ready' ? roster.value.items : []

/**
 * Keys belong to one form, so the key must be looked up in the form that will receive it. The
 * throw makes `eventually` try again until the row is there.
 */
const keyOf = (form: Form, wanted: string) =>
  eventually(async () => {
    const row = rowsOf(await form.view()).find(({ name }) => name === wanted)
    if (row) return row.key
    throw new Error(`${wanted} is no member`)
  })

const addContact = async (desk: Desk, did: string, remark: string) =>
  desk.data().contacts.contacts.addContact(did, remark)

/** Alice owns a normal group. She knows people, who may be in it from the beginning. */
async function start(names: readonly string[], members: readonly string[] = names) {
  // Everybody in `names` becomes a contact of the owner, but only those in `members` are in the
  // group from the start. With names Bob, Carol and Dave and members Bob, the last two remain to
  // be added.
  const net = await openNetwork()
  const { desk } = await signedIn(net)
  const people = new Map<string, Desk>()
  for (const name of names) {
    const person = await signedIn(net)
    people.set(name, person.desk)
    await addContact(desk, person.did, name)
  }
  const others = members.flatMap((name) => people.get(name) ?? [])
  const group = await found(desk, 'group', others)
  const { groupId } = group

  async function memberNamed(name: string): Promise<Member> {
    const member = memberOf(people.get(name) as Desk, groupId)
    // The person's own desk learns of the group later than the owner's, so the membership is
    // awaited before the refresh.
    await eventually(() => expect(member.membership()).toBeDefined())
    await member.refresh()
    return member
  }
  return { net, group, groupId, people, memberNamed, form: await membersOf(group) }
}

it('lets the owner add, mute and remove people, and shows when a mute ends', async () => {
  const { form, group, groupId, memberNamed } = await start(['Bob', 'Carol', 'Dave'], ['Bob'])
  // The total counts the owner too: Alice and Bob make 2.
  await form.shows({ roster: { value: { total: 2, items: [{ self: true }, { name: 'Bob' }] } } })

  const { items } = given(await form.addCandidates({ query: '', cursor: null }))
  // Bob is already in the group and is still listed, but cannot be selected.
  expect(items.map(({ name, selectable }) => [name, selectable])).toEqual([
    ['Bob', false],
    ['Carol', true],
    ['Dave', true],
  ])
  // Dropping Bob leaves Carol and Dave. Doubling that list gives four ids for two people, which is
  // refused as a whole, so nobody is added by it.
  const contactIds = items.slice(1).map(({ id }) => id)
  const twice = [...contactIds, ...contactIds]
  expect(await form.run({ action: 'add-members', contactIds: twice })).toEqual(
    refused('ERR_ARGUMENT'),
  )
  // The last argument is the request id, under which the outcome appears in `operations`.
  await form.run({ action: 'add-members', contactIds }, 'add')
  await form.run({ action: 'set-query', query: ' CAR ' })
  // The query narrows the items to Carol, whatever the case of the letters, while the total still
  // counts all four: Alice, Bob, Carol and Dave.
  expect(await form.view()).toMatchObject({
    operations: { add: { status: 'succeeded' } },
    query: 'CAR',
    roster: { value: { total: 4, items: [{ name: 'Carol', role: 'member' }] } },
  })
  // Bob's row is hidden by the query, and `keyOf` finds only rows that are shown.
  await form.run({ action: 'set-query', query: '' })

  const bob = await memberNamed('Bob')
  const bobKey = await keyOf(form, 'Bob')
  const mute = { action: 'mute-members', duration: '1h', memberKeys: [bobKey] } as const
  await form.run(mute)
  await form.shows({
    moderation: { status: { kind: 'members', count: 1 }, muted: { value: [{ name: 'Bob' }] } },
  })
  // Bob is muted already, so a second mute is refused instead of extending the first.
  expect(await form.run(mute)).toEqual(refused('ERR_INVALID_STATE'))
  await bob.refresh()
  expect(bob.permission()).toMatchObject({ reason: 'muted', mute: { scope: 'member' } })
  await form.run({ action: 'unmute', memberKey: bobKey })
  const isOff = { moderation: { status: { kind: 'off' }, muted: { value: [] } } }
  expect(await form.view()).toMatchObject(isOff)
  const { normal } = groupsOf(group.desk).services
  // Set through the service, not the form, to end four seconds from now. The form has to show it
  // first and then go back to off with no further command.
  await normal.setGroupMuteMember(groupId, bob.desk.data().accountDid, Date.now() + 4000)
  await form.shows({ moderation: { status: { kind: 'members', count: 1 } } })
  await form.shows(isOff)

  await form.run({ action: 'request-mute-all' })
  // Asking changes only the confirmation flag; nobody is muted until the confirming command.
  expect(await form.view()).toMatchObject({
    moderation: { muteAll: false, confirmingMuteAll: true },
  })
  await form.run({ action: 'confirm-mute-all' })
  expect(await form.view()).toMatchObject({
    moderation: { muteAll: true, confirmingMuteAll: false, status: { kind: 'all' } },
  })

  await form.run({ action: 'request-remove', memberKey: bobKey })
  expect((await form.view()).removal).toEqual({
    status: 'confirming',
    target: { key: bobKey, label: 'Bob' },
  })
  await form.run({ action: 'confirm-remove' })
  expect((await form.view()).removal).toEqual({ status: 'closed' })
  // The key stays known to this test after Bob has gone, but no longer names anybody in the group.
  expect(await form.run({ action: 'request-remove', memberKey: bobKey })).toEqual(
    refused('ERR_ARGUMENT'),
  )
  await bob.refresh()
  expect(bob.membership()).toBeUndefined()
})

it('keeps those who came in before the group was full, and adds only the others again', async () => {
  const { net, form } = await start(['Bob', 'Carol', 'Dave'], ['Bob'])
  const { items } = given(await form.addCandidates({ query: '', cursor: null }))
  const contactIds = items.flatMap(({ id, selectable }) => (selectable ? [id] : []))
  const path = '/v1/groups/members/update'
  // This fault does nothing and is used up by the first request, so the refusal registered after
  // it meets the second one.
  net.faults.on({ path, times: 1 }, { before() {} })
  const full = { status: 409, code: 'ERR_MEMBER_CAP_EXCEEDED' }
  const fault = net.faults.on({ path, times: 1 }, full)
  await form.run({ action: 'add-members', contactIds }, 'first')
  expect(fault.hits).toBe(1)
  // Carol came in before the group was full and is reported as added, so only Dave is missing. The
  // server's code reaches the page as ERR_GROUP_FULL.
  expect((await form.view()).operations).toMatchObject({
    first: {
      status: 'failed',
      error: { code: 'ERR_GROUP_FULL' },
      addedContactIds: [contactIds[0]],
    },
  })
  // The same two ids are sent again. Carol's presence is no error, and with Dave the total becomes
  // 4.
  await form.run({ action: 'add-members', contactIds }, 'second')
  expect(await form.view()).toMatchObject({
    operations: { second: { status: 'succeeded' } },
    roster: { value: { total: 4 } },
  })
})

it('shows the owner who wants to join, in all windows, and lets them in or not', async () => {
  const { net, group, groupId, form } = await start([])
  // The group does not ask for confirmation yet, so even its owner cannot open the requests view.
  await expect(requestsOf(group)).rejects.toThrow('ERR_FORBIDDEN')
  const { normal } = groupsOf(group.desk).services
  await normal.updateGroupMeta(groupId, { confirmJoin: true })
  await group.refresh()
  const ver = await normal.ensureInvite(groupId, group.desk.data().accountDid)
  const applicants: Member[] = []
  // Every applicant gets an account with its own nickname, since the owner has no remark for them
  // and the list is compared by name.
  for (const memo of ['first', 'second', 'third']) {
    const phone = net.phone.createAccount()
    net.phone.present(phone, { nickname: `the ${memo}` })
    const { desk } = await signedIn(net, phone)
    await groupsOf(desk).services.normal.applyToJoin(groupId, ver, memo)
    applicants.push(memberOf(desk, groupId))
  }

  // Two forms on the same requests stand for two windows.
  const [one, other] = [await requestsOf(group), await requestsOf(group)]
  const messages = async () => {
    const { requests } = await one.view()
    return requests?.status === 'ready' ? requests.value : []
  }
  await eventually(async () =>
    expect((await messages()).map(({ name }) => name)).toEqual([
      'the first',
      'the second',
      'the third',
    ]),
  )
  const [first] = await messages()
  const decision = { action: 'approve', requestId: first?.id ?? '' } as const
  // All three are sent before the first is settled. Only the first is taken; the repeated approval
  // and the batch are both busy, which also keeps the other applicants from being rejected here.
  const answers = await Promise.all([
    one.run(decision),
    one.run(decision),
    one.run({ action: 'reject-all' }),
  ])
  expect(answers.slice(1)).toEqual([refused('ERR_BUSY'), refused('ERR_BUSY')])
  // The approval was made in `one`, so `other` has to learn of it by itself.
  await eventually(async () => {
    const { requests } = await other.view()
    expect(requests).toMatchObject({ value: [{ message: 'second' }, { message: 'third' }] })
  })
  // The roster form opened earlier follows as well: the owner and the first applicant.
  await form.shows({ roster: { value: { total: 2 } } })

  // Two requests are left, the second and the third, hence `succeeded: 2`.
  await other.run({ action: 'reject-all' })
  expect(await other.view()).toMatchObject({
    requests: { value: [] },
    batch: { status: 'finished', action: 'reject', succeeded: 2, failed: [] },
  })
  await eventually(() => expect(applicants[0]?.membership()?.role).toBe('member'))
  expect(applicants[1]?.membership()).toBeUndefined()
})

it('adds the others where somebody has joined since they were chosen', async () => {
  const { group, people, form } = await start(['Bob', 'Carol'], [])
  // Taken while both Bob and Carol are still outside. Bob then joins by himself, which makes the
  // choice partly outdated.
  const { items } = given(await form.addCandidates({ query: '', cursor: null }))
  await join(group, people.get('Bob') as Desk, 'group')
  await form.shows({ roster: { value: { total: 2 } } })
  // Both ids are sent. Bob being in already must not fail the operation, and Alice, Bob and Carol
  // make 3.
  await form.run({ action: 'add-members', contactIds: items.map(({ id }) => id) }, 'add')
  expect(await form.view()).toMatchObject({
    operations: { add: { status: 'succeeded' } },
    roster: { value: { total: 3 } },
  })
})

it('sees a change through of which the store has told nobody', async () => {
  const { net, group, groupId, form } = await start(['Bob'])
  const { normal } = groupsOf(group.desk).services
  await normal.updateGroupMeta(groupId, { confirmJoin: true })
  await group.refresh()
  const ver = await normal.ensureInvite(groupId, group.desk.data().accountDid)
  const { desk } = await signedIn(net)
  await groupsOf(desk).services.normal.applyToJoin(groupId, ver, 'please')
  const applicant = memberOf(desk, groupId)

  // The server carries out the request but its answer is lost, so the client sees a failure for
  // something that has happened.
  const approval = net.faults.on({ path: '/v1/groups/apply/resolve' }, 'cut-after-applying')
  const requests = await requestsOf(group)
  // The requests must have been loaded before a batch can take them in.
  await requests.shows({ requests: { status: 'ready' } })
  await requests.run({ action: 'approve-all' })
  expect(approval.hits).toBeGreaterThan(0)
  // Being able to write proves that the approval took effect despite the lost answer.
  await applicant.canWrite()

  const memberKey = await keyOf(form, 'Bob')
  const removal = net.faults.on({ path: '/v1/groups/members/update' }, 'cut-after-applying')
  await form.run({ action: 'request-remove', memberKey })
  await form.run({ action: 'confirm-remove' })
  // Bob is out by now, but the owner's side could not find that out and shows a failure.
  expect((await form.view()).removal).toMatchObject({ status: 'failed' })
  removal.lift()
  await group.refresh()
  // Alice and the approved applicant remain; Bob is gone from the roster after the refresh.
  await form.shows({ roster: { value: { total: 2 } } })
  // Confirming again after the failure ends well, although there is nobody left to remove.
  await form.run({ action: 'confirm-remove' })
  expect((await form.view()).removal).toEqual({ status: 'closed' })
})

it('refuses what only the owner may do, and keys of another form', async () => {
  const { net, form, memberNamed } = await start(['Bob', 'Carol'])
  const bob = await memberNamed('Bob')
  const his = await membersOf(bob)
  await his.shows({ role: 'member', moderation: null, roster: { value: { total: 3 } } })
  const hers = await keyOf(form, 'Carol')
  // In Bob's form the row is picked by role, not name: leaving out himself and the owner leaves
  // only Carol.
  const carol = rowsOf(await his.view()).find(({ self, role }) => !self && role === 'member')
  // These faults change nothing and merely count, so that the test can show that no refused
  // command reached the server.
  const writes = net.faults.on({ path: '/v1/groups/members/update' }, { before() {} })
  const mutes = net.faults.on({ path: '/v1/groups/mute/set' }, { before() {} })
  const memberKey = carol?.key ?? ''

  // Both keys stand for Carol, yet each form hands out its own.
  expect(memberKey).not.toBe(hers)
  for (const command of [
    { action: 'request-remove', memberKey },
    { action: 'confirm-remove' },
    { action: 'mute-members', duration: '1h', memberKeys: [memberKey] },
    { action: 'request-mute-all' },
    { action: 'unmute-all' },
    { action: 'add-members', contactIds: [memberKey] },
    { action: 'approve-all' },
  ] as const) {
    expect(await his.run(command)).toEqual(refused('ERR_FORBIDDEN'))
  }
  expect(await his.addCandidates({ query: '', cursor: null })).toEqual(refused('ERR_FORBIDDEN'))
  // The owner may remove members, so it is the foreign key that is refused here, not the right to
  // do it.
  expect(await form.run({ action: 'request-remove', memberKey })).toEqual(refused('ERR_ARGUMENT'))
  expect([writes.hits, mutes.hits]).toEqual([0, 0])
})

it.each(['group', 'privacy'] as const)(
  'takes an exit from a %s for done that was applied, though nobody answered',
  async (kind) => {
    const net = await openNetwork()
    const [alice, bob] = [await signedIn(net), await signedIn(net)]
    const owner = await found(alice.desk, kind)
    const member = await join(owner, bob.desk, kind)
    const path = kind === 'group' ? '/v1/groups/leave' : '/v1/privacy-groups/leave'
    // The first attempt is refused without being applied, which leaves the exit failed and Bob
    // still a member.
    const refusal = net.faults.on({ path, times: 1 }, { status: 500, code: 'ERR_STORE' })
    const form = await membersOf(member)
    expect(await form.run({ action: 'confirm-exit' })).toEqual(refused('ERR_INVALID_STATE'))
    await form.run({ action: 'request-exit' })
    await form.run({ action: 'confirm-exit' })
    expect(refusal.hits).toBe(1)
    expect((await form.view()).exit).toMatchObject({ kind: 'leave', status: 'failed' })

    const lost = net.faults.on({ path, times: 1 }, 'cut-after-applying')
    // Confirmed again straight from 'failed'. This time the leave is applied and the answer lost,
    // and the exit must count as done.
    await form.run({ action: 'confirm-exit' })
    expect(lost.hits).toBe(1)
    expect((await form.view()).exit).toEqual({ kind: 'leave', status: 'done' })
    expect(member.membership()).toBeUndefined()
    await eventually(() => expect(member.conversation()).toBeUndefined())
    // Nothing can be done in the form after a finished exit; which code says so is left open.
    expect(await form.run({ action: 'refresh' })).toMatchObject({ ok: false })
  },
)

it('removes the author of a message from a privacy group, and tells the page no more than a code', async () => {
  const net = await openNetwork()
  const [alice, bob] = [await signedIn(net), await signedIn(net)]
  const owner = await found(alice.desk, 'privacy')
  const member = await join(owner, bob.desk, 'privacy')
  // The removal starts from a message, so Bob has to have written one that the owner's chat shows.
  member.write('hello')
  await owner.shows('hello')
  const thread = given(await alice.desk.groupClients.groups.chat(scopeOf(owner)))
  const form = await membersOf(owner)
  const { messages } = given(await unpackThread<GroupThreadSnapshot>(thread).getSnapshot()).data
  const rows = messages.status === 'ready' ? messages.value : []
  const row = rows.find((each) => each.kind === 'message')
  // The key comes from the chat's snapshot, not from the members form, which has to find the
  // person behind it.
  const senderKey = row?.senderKey ?? ''

  await form.run({ action: 'request-remove-author', senderKey })
  const { removal } = await form.view()
  expect(removal).toMatchObject({
    status: 'confirming',
    target: { label: expect.stringMatching(/^[a-z2-7]{5}$/) },
  })
  const key = groupsOf(bob.desk).facts.mySignPub(owner.groupId) ?? ''
  // The whole snapshot is searched, so that the signing key would be noticed in any field and not
  // just in the label.
  expect(JSON.stringify(await form.view())).not.toContain(key)
  await form.run({ action: 'confirm-remove' })
  expect((await form.view()).removal).toEqual({ status: 'closed' })
  const { privacyGateway } = groupsOf(alice.desk).services
  // Asks the service itself, as a closed removal in the form would not prove that Bob is out.
  expect(await privacyGateway.checkPrivacyMember(owner.groupId, hexToBytes(key))).toMatchObject({
    status: 'removed',
  })
})
