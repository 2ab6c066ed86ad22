/*
 * Tests making groups through the whole desktop against a simulated network, from the page's
 * handle to what other members see. A helper opens a form and drives it with commands; since
 * submit is answered before the group exists, the tests then wait for the progress to reach a
 * status. Network faults cover lost requests, lost answers and a cancelled upload, with the groups
 * counted on the network's side.
 */
import { expect, it, vi } from 'vitest'
import { eventually, openNetwork, signedIn } from '../../../../../test/headless/chats.ts'
import type { Desk } from '../../../../../test/headless/desk.ts'
import { groupsOf, memberOf } from '../../../../../test/headless/groups.ts'
import type { GroupCreateCommand } from '../../../../bridge/groups/index.ts'

vi.setConfig({ testTimeout: 60_000 })

/** A form for a new group, as the page reads and drives it. */
async function openForm(desk: Desk, kind: 'group' | 'privacy') {
  const opened = await desk.groupClients.groups.create({ session: desk.session(), kind })
  if (!opened.ok) throw new Error(opened.error.code)
  const handle = opened.value
  let requests = 0

  async function view() {
    const answer = await handle.getSnapshot()
    if (!answer.ok) throw new Error(answer.error.code)
    return answer.value.data
  }
  // Throws the code of a refused command, so a test stops at the step that went wrong.
  async function run(command: GroupCreateCommand): Promise<void> {
    const answer = await handle.execute({ requestId: `request ${requests++}`, command })
    if (!answer.ok) throw new Error(answer.error.code)
  }
  // Waits until the form's progress has this status and gives that progress, so a caller can look
  // at the rest of it.
  const reaches = (status: string) =>
    eventually(async () => {
      const { progress } = await view()
      expect(progress.status).toBe(status)
      return progress
    })
  return { ...handle, view, run, reaches }
}

const avatarPickers = {
  pickSquare: async () => Buffer.from('a picture'),
  pickOriginal: async () => null,
}

/**
 * Picks a picture and puts its grant into the draft. The form must already be at its details,
 * where set-avatar is allowed.
 */
async function choosePicture({ avatars, run }: Awaited<ReturnType<typeof openForm>>) {
  const picked = await avatars.pick()
  if (!picked.ok || picked.value.kind !== 'selected') throw new Error('no picture')
  const { grant } = picked.value.avatar
  await run({ action: 'set-avatar', avatar: { kind: 'local', grant } })
}

it('makes a group of contacts with a picture, and a privacy group of nobody', async () => {
  const net = await openNetwork()
  const alice = await signedIn(net, undefined, { avatarPickers })
  const others = [await signedIn(net), await signedIn(net)]
  for (const { did } of others) await alice.desk.data().contacts.contacts.addContact(did)

  const form = await openForm(alice.desk, 'group')
  // The list may be ready before it has both contacts, so the number is checked as well as the
  // status.
  const found = await eventually(async () => {
    const { contacts } = await form.view()
    if (contacts.status === 'ready' && contacts.value.length === 2) return contacts.value
    throw new Error('not all contacts are there')
  })
  expect(found.map(({ did }) => did)).toEqual(others.map(({ did }) => did))
  for (const { id } of found) {
    await form.run({ action: 'select-contact', contactId: id, selected: true })
  }
  // Name and picture are refused while the form is still at the contacts.
  await form.run({ action: 'next' })
  // The blanks around the name are there to be trimmed: the members below must see "Friends".
  await form.run({ action: 'set-name', name: ' Friends ' })
  await choosePicture(form)
  await form.run({ action: 'submit' })
  await form.reaches('created')

  const { groupId } = await form.view()
  // Looks at the invited accounts as well as the owner, as name and picture have to reach them
  // too.
  for (const { desk } of [alice, ...others]) {
    await eventually(() => expect(memberOf(desk, groupId).name()).toBe('Friends'))
    await eventually(() =>
      expect(groupsOf(desk).facts.getAvatarRef(groupId)).toMatch(/^avatar\/[0-9a-f]{64}$/),
    )
  }
  const [bob] = others
  await memberOf(bob.desk, groupId).canWrite()
  memberOf(bob.desk, groupId).write('hello')
  await memberOf(alice.desk, groupId).shows('hello')

  // A privacy group begins at the details and has no members to choose, so it needs no "next".
  const secret = await openForm(alice.desk, 'privacy')
  await secret.run({ action: 'set-name', name: 'Masks' })
  await secret.run({ action: 'submit' })
  const progress = await secret.reaches('created')
  const made = memberOf(alice.desk, (await secret.view()).groupId)
  expect(progress).toMatchObject({ conversationId: made.conversation()?.id })
  await made.canWrite()
})

it('goes on without somebody who was chosen and is no contact any more', async () => {
  const net = await openNetwork()
  const { desk } = await signedIn(net)
  const contacts = desk.data().contacts.contacts
  const [gone, kept] = [net.phone.createAccount(), net.phone.createAccount()]
  for (const { did } of [gone, kept]) await contacts.addContact(did)
  const form = await openForm(desk, 'group')
  // Waits until the form offers exactly this many contacts, and gives them.
  const offers = (count: number) =>
    eventually(async () => {
      const { contacts } = await form.view()
      expect(contacts).toMatchObject({ status: 'ready', value: { length: count } })
      return contacts.status === 'ready' ? contacts.value : []
    })
  const found = await offers(2)
  for (const { id } of found) {
    await form.run({ action: 'select-contact', contactId: id, selected: true })
  }

  // The form is watching the contacts, so this makes it load them again without any command.
  await contacts.removeContact(gone.did)
  const [left] = await offers(1)
  // Needs no wait of its own: the flow takes missing people out of the draft before it shows the
  // shorter list.
  expect((await form.view()).draft.selectedContactIds).toEqual([left?.id])
  await form.run({ action: 'next' })
  await form.run({ action: 'set-name', name: 'Friends' })
  await form.run({ action: 'submit' })
  await form.reaches('created')
})

it('makes one group at the most, whatever becomes of the request', async () => {
  const net = await openNetwork()
  const { desk } = await signedIn(net)
  const { did: peer } = await signedIn(net)
  await desk.data().contacts.contacts.addContact(peer)

  // Submits twice from one form, the first time with the request to create the group disturbed.
  // Both attempts carry the same group id, and the second is marked as a retry.
  async function submitted(action: 'cut' | 'cut-after-applying') {
    const form = await openForm(desk, 'group')
    const contactId = await eventually(async () => {
      const { contacts } = await form.view()
      return contacts.status === 'ready' ? contacts.value[0].id : Promise.reject(new Error())
    })
    await form.run({ action: 'select-contact', contactId, selected: true })
    await form.run({ action: 'next' })
    await form.run({ action: 'set-name', name: action })
    const fault = net.faults.on({ path: '/v1/groups/create' }, action)
    await form.run({ action: 'submit' })
    // The fault is lifted only after the first attempt has failed, so that it can't get through by
    // chance.
    await form.reaches('create-failed')
    fault.lift()
    await form.run({ action: 'submit' })
    return form
  }

  // Here the request never took effect, so the retry finds no group and makes it.
  const lost = await submitted('cut')
  await lost.reaches('created')
  const unanswered = await submitted('cut-after-applying')
  // The group exists on the network, but the device lacks what the first attempt would have
  // stored, so the retry fails too instead of making another. This is the second failure, since
  // submit had already set the progress to creating.
  await unanswered.reaches('create-failed')
  // One group from each of the two forms, although there were four attempts.
  expect(net.state.groups.size).toBe(2)
})

it('makes no group for whoever cancels while the picture is on its way', async () => {
  const net = await openNetwork()
  const { desk } = await signedIn(net, undefined, { avatarPickers })
  const form = await openForm(desk, 'privacy')
  await form.run({ action: 'set-name', name: 'Masks' })
  await choosePicture(form)
  // The upload gets no answer, which holds the creation at the picture until the form is closed.
  const upload = net.faults.on({ path: 'PUT /objects/' }, 'silent')
  await form.run({ action: 'submit' })
  await form.reaches('uploading-avatar')
  // Waits for the upload to reach the network, so that closing really falls into the middle of it.
  await eventually(() => expect(upload.hits).toBe(1))

  form.close()
  // Whoever has the account's turn next comes after a group, if there were one, and need not wait.
  await desk.owner.use(desk.session(), async () => {})
  expect(net.state.privacyGroups.size).toBe(0)
})
