/*
 * Drives the group info form and the group notes form on headless desks that share one test
 * network, and checks both what the forms show and what the store or another desk holds
 * afterwards. A test opens a form with infoOf or notesOf, runs commands on it and waits with shows
 * until the expected state appears. Faults on network paths delay, refuse or cut requests. Order
 * matters there: a fault is set before the command it is to meet, and where a form is then
 * cancelled or closed, its hits are awaited first, so that this falls into the middle of the save.
 */
import { asRecord, type JsonRecord, settledWithin } from '@quorl/app-core/lib'
import { expect, it, vi } from 'vitest'
import {
  eventually,
  openNetwork,
  refused,
  restart,
  signedIn,
} from '../../../../../test/headless/chats.ts'
import { accountSession, given, openForm } from '../../../../../test/headless/forms.ts'
import {
  found,
  join,
  type Kind,
  type Member,
  managementOf,
  memberOf,
} from '../../../../../test/headless/groups.ts'
import type { GroupInfoCommand, GroupInfoField } from '../../../../bridge/groups/index.ts'

// Each test signs in whole accounts and some hold requests back on purpose, which can go far
// beyond Vitest's default of five seconds.
vi.setConfig({ testTimeout: 120_000 })

/**
 * The conversation is looked up at the time of the call, so a member needs to have one before a
 * form is opened for it.
 */
const scopeOf = ({ desk, conversation }: Member) => ({
  session: accountSession(desk),
  conversationId: conversation()?.id ?? '',
})
const infoOf = (member: Member) => openForm(member.desk.groupClients.groups.info(scopeOf(member)))
const notesOf = (member: Member) =>
  openForm(member.desk.groupClients.management.notes(scopeOf(member)))

const PICTURE = Uint8Array.of(1, 2, 3)
/**
 * Matches a reply by its ok alone, whatever else the reply carries.
 */
const accepted = expect.objectContaining({ ok: true })

/**
 * Takes the reply as it is and swaps only the owner, so that nothing but the ownership can account
 * for what the desk does next.
 */
const ownedByAnother = (reply: JsonRecord) => ({
  ...reply,
  group: { ...asRecord(reply.group), ownerDid: Buffer.alloc(16, 1).toString('base64') },
})

/** Alice's group, with Bob in it. */
async function start(kind: Kind) {
  const net = await openNetwork()
  // Only Alice's desk is given these pickers: the tests pick pictures on her forms alone.
  const avatarPickers = { pickSquare: async () => PICTURE, pickOriginal: async () => null }
  const { desk } = await signedIn(net, undefined, { avatarPickers })
  const alice = await found(desk, kind)
  // Bob signs in on the same network, so what Alice writes to the store is what his desk reads.
  const bob = await join(alice, (await signedIn(net)).desk, kind)
  return { net, alice, bob }
}

it.each([
  ['group', '/v1/groups/update'],
  ['privacy', '/v1/privacy-groups/update'],
] as const)('lets the owner alone change a group of the kind "%s"', async (kind, path) => {
  const { net, alice, bob } = await start(kind)
  const [form, others] = [await infoOf(alice), await infoOf(bob)]
  await form.shows({ profile: { status: 'ready', value: { kind, role: 'owner' } } })
  await others.shows({ profile: { status: 'ready', value: { role: 'member' } } })
  // The refusal comes at the start of the edit, so a member gets no editor at all. Muting is a
  // member's own setting and has to work without one.
  expect(await others.run({ action: 'begin-edit' })).toEqual(refused('ERR_FORBIDDEN'))
  await others.run({ action: 'set-muted', value: true })
  await others.shows({ profile: { value: { muted: true } } })

  await form.run({ action: 'begin-edit' })
  const picked = given(await form.avatars.pick())
  // A picked picture is named by its grant: the form hands it out, and set-avatar gives it back.
  const grant = picked.kind === 'selected' ? picked.avatar.grant : ''
  // As the page sends keys: without waiting.
  const typed = ['B', 'Be', ' Bees '].map((name) => form.run({ action: 'set-name', name }))
  // All three are accepted although none waited for the one before, and they must be applied in
  // order: the draft below holds the last one.
  expect(await Promise.all(typed)).toEqual([accepted, accepted, accepted])
  await form.run({ action: 'set-avatar', avatar: { kind: 'local', grant } })
  // The draft keeps the spaces as typed. They are gone only in the saved name, where ' Bees ' has
  // become 'Bees'.
  await form.shows({ editor: { draft: { name: ' Bees ' }, pendingFields: ['name', 'avatar'] } })

  // Without times the fault meets each request to this path until it is lifted, so trying again
  // within the save cannot get around it.
  const fault = net.faults.on({ path }, { status: 503, code: 'busy' })
  await form.run({ action: 'save-edit' })
  const error = { code: 'ERR_GROUP_SAVE_FAILED' }
  await form.shows({
    editor: {
      status: 'failed',
      failures: [
        { field: 'name', error },
        { field: 'avatar', error },
      ],
    },
  })
  // Shows that the failures came from the refused requests and not from something earlier in the
  // save.
  expect(fault.hits).toBeGreaterThan(0)
  fault.lift()
  expect(alice.name()).toBe('Friends')

  // Done, but nobody hears of it.
  const lost = net.faults.on({ path, times: 1 }, 'cut-after-applying')
  // No new begin-edit is needed: a failed save leaves the editor open with its draft. This time
  // the store applies the update and the answer is lost, and the save still has to end as done,
  // with the name and the picture in place.
  await form.run({ action: 'save-edit' })
  await form.shows({ profile: { value: { name: 'Bees' } }, editor: { status: 'closed' } })
  expect(lost.hits).toBe(1)
  await others.run({ action: 'refresh' })
  await others.shows({ profile: { value: { name: 'Bees' } } })
  expect(bob.desk.data().groupAvatarRef(bob.groupId)).toMatch(/^avatar\//)
})

/** Saves this name, and a new picture. */
async function saveIn(form: Awaited<ReturnType<typeof infoOf>>, name: string): Promise<void> {
  await form.run({ action: 'begin-edit' })
  const picked = given(await form.avatars.pick())
  const grant = picked.kind === 'selected' ? picked.avatar.grant : ''
  await form.run({ action: 'set-avatar', avatar: { kind: 'local', grant } })
  await form.run({ action: 'set-name', name })
  // Accepted means that the save was taken on, not that it is written. The callers count on this
  // to cancel, leave or close while requests are still under way, and one of them gets this reply
  // although the upload fails.
  expect(await form.run({ action: 'save-edit' })).toEqual(accepted)
}

// The last value says whether a cancel comes too late at that point. An upload or a look at the
// group can still be given up, but an update that has been sent cannot be called back.
it.each([
  ['its picture is uploaded', 'PUT /objects/', false],
  ['the group is looked at', '/v1/groups/get', false],
  ['the group is written', '/v1/groups/update', true],
])(
  'saves what was saved in a form that is closed while %s, and nothing that was cancelled before it is written',
  async (_, path, isFinal) => {
    const { net, alice } = await start('group')
    const form = await infoOf(alice)
    await form.shows({ profile: { status: 'ready' } })
    // The delay holds for both saves of this test, the cancelled one and the one whose form is
    // closed.
    const late = net.faults.on({ path }, { delay: 300 })
    await saveIn(form, 'Cancelled')
    await eventually(() => expect(late.hits).toBeGreaterThan(0))
    await form.run({ action: 'cancel-edit' })
    // A cancel that comes too late leaves the editor saving, marked as final. Otherwise the editor
    // closes at once.
    await form.shows({ editor: isFinal ? { status: 'saving', isFinal } : { status: 'closed' } })
    // The store is read only after this, since a write could otherwise still land after the check.
    await form.shows({ isSaving: false })
    const stored = () => net.state.groups.get(alice.groupId)?.about.name
    expect(stored()).toBe(isFinal ? 'Cancelled' : 'Friends')

    // The fault has hits from the first save already, so only a count above this one proves that
    // the second save has reached the same point.
    const { hits } = late
    await saveIn(form, 'Bees')
    await eventually(() => expect(late.hits).toBeGreaterThan(hits))
    form.close()
    // The closed form can't be asked any more, so the outcome is read from the store and from
    // Alice's own desk.
    await eventually(() => expect(stored()).toBe('Bees'))
    await eventually(() => expect(alice.name()).toBe('Bees'))
    expect(alice.desk.data().groupAvatarRef(alice.groupId)).toMatch(/^avatar\//)
  },
)

/**
 * CHANGES is mapped over this type, so a field added to GroupInfoField doesn't compile until it
 * has an entry there and is thereby tested.
 */
type Shown = Exclude<GroupInfoField, 'avatar'>

/** What changes each field, and what the group's profile says then. */
const CHANGES: { readonly [Field in Shown]: readonly [GroupInfoCommand, object] } = {
  name: [{ action: 'set-name', name: 'Bees' }, { name: 'Bees' }],
  confirmJoin: [{ action: 'set-confirm-join', value: true }, { settings: { confirmJoin: true } }],
}

it('shows each changed field once it is saved, and to another device of the owner', async () => {
  const net = await openNetwork()
  const { desk, phone } = await signedIn(net)
  const alice = await found(desk, 'group')
  const also = memberOf((await signedIn(net, phone)).desk, alice.groupId)
  // The second device has to learn that it belongs to the owner before its form is opened.
  await eventually(() => expect(also.membership()?.role).toBe('owner'))
  const [form, other] = [await infoOf(alice), await infoOf(also)]
  await form.shows({ profile: { status: 'ready' } })
  // One save for each field, so that every field is shown to be written by itself and not along
  // with another.
  for (const [change, value] of Object.values(CHANGES)) {
    await form.run({ action: 'begin-edit' })
    expect(await form.run(change)).toEqual(accepted)
    await form.run({ action: 'save-edit' })
    await form.shows({ editor: { status: 'closed' }, isSaving: false })
    // Reads the view once instead of waiting: by the time the editor is closed, the new value must
    // already be there.
    expect(await form.view()).toMatchObject({ profile: { value } })
    await other.run({ action: 'refresh' })
    await other.shows({ profile: { value } })
  }
  await managementOf(alice, 'group').announce('hello') // which writes the whole record again
  await other.run({ action: 'refresh' })
  await other.shows({ profile: { value: { announcement: 'hello' } } })
  // The announcement was written after the fields, so a stale record in that write would have
  // undone them.
  for (const [, value] of Object.values(CHANGES)) await other.shows({ profile: { value } })
})

it('shows what is still being saved, which replaces nothing that is saved later', async () => {
  const { net, alice } = await start('group')
  const form = await infoOf(alice)
  await form.shows({ profile: { status: 'ready' } })
  // Only the first upload is slow, so the save of the next form isn't held up by the fault itself.
  const upload = net.faults.on({ path: 'PUT /objects/', times: 1 }, { delay: 500 })
  await saveIn(form, 'Bees')
  await eventually(() => expect(upload.hits).toBe(1))
  form.close()

  const next = await infoOf(alice)
  await next.shows({ profile: { status: 'ready', value: { name: 'Friends' } } })
  await next.run({ action: 'begin-edit' })
  // The profile still says 'Friends', as nothing is stored yet, but the draft starts from the name
  // that is on its way.
  await next.shows({ editor: { draft: { name: 'Bees' } } })
  // This equals the stored name and still has to count as a change, or the pending 'Bees' would
  // win in the end.
  await next.run({ action: 'set-name', name: 'Friends' })
  await next.run({ action: 'save-edit' })
  await next.shows({ editor: { status: 'closed' }, isSaving: false })
  const picture = () => alice.desk.data().groupAvatarRef(alice.groupId)
  // The picture of the first save arrives, while the name of the second one stays: the two are
  // merged by field.
  await eventually(() => expect(picture()).toMatch(/^avatar\//))
  expect(alice.name()).toBe('Friends')
})

it('frees the account at once when a save is cancelled that waits for a silent store', async () => {
  const { net, alice } = await start('group')
  const form = await infoOf(alice)
  await form.shows({ profile: { status: 'ready' } })
  const silent = net.faults.on({ path: '/v1/groups/get' }, 'silent')
  await form.run({ action: 'begin-edit' })
  await form.run({ action: 'set-name', name: 'Bees' })
  await form.run({ action: 'save-edit' })
  await eventually(() => expect(silent.hits).toBeGreaterThan(0))
  await form.run({ action: 'cancel-edit' })
  const { owner } = alice.desk
  // An empty task that needs its turn on the account. If the cancelled save still held the
  // account, it would not settle in time, since the store never answers.
  const free = owner.use(owner.session(), async () => {})
  expect(await settledWithin(5_000, free)).toBe(true)
})

it('tells what could not be saved after its editor was left', async () => {
  const { net, alice } = await start('group')
  const form = await infoOf(alice)
  await form.shows({ profile: { status: 'ready' } })
  const fault = net.faults.on({ path: 'PUT /objects/' }, { status: 503, code: 'busy' })
  await saveIn(form, 'Bees')
  // Leaving is not cancelling: the editor closes, the save goes on, and its failures turn up in
  // the notice.
  await form.run({ action: 'leave-edit' })
  const error = { code: 'ERR_GROUP_SAVE_FAILED' }
  // The name fails along with the picture although only the upload is refused. The order is that
  // in which saveIn set the fields, picture first; in the first test the name was set first and
  // leads the list.
  const failures = [
    { field: 'avatar', error },
    { field: 'name', error },
  ]
  await form.shows({ editor: { status: 'closed' }, notice: { failures }, isSaving: false })
  expect(fault.hits).toBeGreaterThan(0)
})

it.each([
  ['knows as a member', 'member', '/v1/groups/get', ownedByAnother],
  [
    'does not know any more',
    'former-member',
    '/v1/groups/members/check',
    () => ({ isMember: false, status: 'MEMBER_STATUS_REMOVED' }),
  ],
] as const)('changes nothing for an owner whom the store %s', async (_, role, path, reply) => {
  const net = await openNetwork()
  const alice = await found((await signedIn(net)).desk, 'group')
  const form = await infoOf(alice)
  await form.shows({ profile: { value: { role: 'owner', settings: { confirmJoin: false } } } })
  await form.run({ action: 'begin-edit' })
  await form.run({ action: 'set-confirm-join', value: true })
  // Set only now, so that the desk takes itself for the owner until the save asks the store.
  net.faults.on({ path }, { reply })

  await form.run({ action: 'save-edit' })
  await form.shows({ profile: { value: { role } }, editor: { status: 'closed' } })
  // The setting must not have reached the store, whatever the form says.
  expect(net.state.groups.get(alice.groupId)).toMatchObject({ about: { confirmJoin: undefined } })
})

it.each(['group', 'privacy'] as const)(
  'tells a group of the kind "%s" of its announcement',
  async (kind) => {
    const { alice, bob } = await start(kind)
    const [own, read] = [await notesOf(alice), await notesOf(bob)]
    const begin = { action: 'begin-edit', target: 'announcement' } as const
    expect(await read.run(begin)).toEqual(refused('ERR_FORBIDDEN'))
    await own.run(begin)
    await own.run({ action: 'set-draft', text: 'We meet on Monday' })
    expect(await own.run({ action: 'save-edit' })).toEqual(accepted)
    await own.shows({
      announcement: { status: 'ready', value: { text: 'We meet on Monday' } },
      editor: { status: 'closed' },
    })

    // The desk has to hear of the announcement before its banner can appear.
    await bob.refresh()
    await read.shows({ banner: { visible: true } })
    const { banner } = await read.view()
    const bannerId = banner.visible ? banner.bannerId : ''
    const seen = { action: 'mark-read', refreshRequestId: 'reading', bannerId } as const
    // There has been no refresh called 'reading' yet, so nothing proves that the text was shown.
    // The same command is accepted below, once the receipt carries this id.
    expect(await read.run(seen)).toEqual(refused('ERR_INVALID_STATE'))
    await read.run({ action: 'refresh' }, 'reading')
    await read.shows({
      announcement: {
        value: { publisher: { kind: kind === 'group' ? 'member' : 'owner' } },
      },
      readReceipt: { refreshRequestId: 'reading', bannerId },
    })
    expect(await read.run(seen)).toEqual(accepted)
    await read.shows({ banner: { visible: false } })

    // A note is the account's own, also about a group of somebody else.
    await read.run({ action: 'begin-edit', target: 'description' })
    // One character more than the 200 that a note may have.
    expect(await read.run({ action: 'set-draft', text: 'x'.repeat(201) })).toEqual(
      refused('ERR_TEXT_TOO_LONG'),
    )
    await read.run({ action: 'set-draft', text: 'my friends' })
    await read.run({ action: 'save-edit' })
    await read.shows({ description: { value: 'my friends' } })
    await own.shows({ description: { value: '' } })

    await managementOf(alice, kind).remove(bob)
    // The form stays open across the removal and has to change its role by itself, without being
    // opened again.
    await eventually(async () => {
      await bob.refresh()
      expect((await read.view()).role).toBe('former-member')
    })
    expect(await read.run({ action: 'refresh' })).toEqual(refused('ERR_NOT_MEMBER'))
  },
)

it('does not take an announcement for none that could not be read since the start', async () => {
  const { net, alice, bob } = await start('group')
  await managementOf(alice, 'group').announce('We meet on Monday')
  const before = await notesOf(bob)
  await bob.refresh()
  await before.shows({ banner: { visible: true } })

  // Cut before the restart, so that the new desk has the banner from what it kept but no way to
  // read the text.
  const silence = net.faults.on({ path: '/v1/groups/get' }, 'cut')
  const desk = await restart(net, bob.desk)
  const notes = await notesOf(memberOf(desk, bob.groupId))
  // The command is accepted because a missing answer isn't an error of the refresh. That the text
  // is missing shows in the announcement's own status.
  expect(await notes.run({ action: 'refresh' })).toEqual(accepted)
  await notes.shows({ banner: { visible: true }, announcement: { status: 'failed' } })
  silence.lift()
  await notes.run({ action: 'refresh' })
  await notes.shows({ announcement: { value: { text: 'We meet on Monday' } } })
})
