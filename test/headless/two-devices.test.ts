/*
 * Runs two or more installations of one account against a simulated network and checks that what
 * one does reaches the others: contacts, blocks, mutes, pins, read marks, reactions. Desks are
 * real sessions, while `net.phone` changes the account as a further device would. Changes travel
 * either as a notice or as something found at the next look, so tests wait with `eventually`, or
 * call `look` where no notice is expected. Faults cut, delay or drop traffic to force an order of
 * events, and their `hits` tell when that order has been reached. A fault has to be set before the
 * step it should disturb.
 */
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import type { ConversationCommand } from '../../src/bridge/conversations/index.ts'
import {
  chatWith,
  connected,
  entryOf,
  eventually,
  openNetwork,
  openOnly,
  restart,
  signedIn,
} from './chats.ts'
import type { Desk } from './desk.ts'

const PEER = `did:vq:${'0b'.repeat(16)}`

/**
 * Throws while the desk has no contacts. `knows` calls this inside its waiting callback, so there
 * it counts as one more failed try.
 */
function contactsOf(desk: Desk) {
  const { contacts } = desk.data().contacts ?? {}
  if (!contacts) throw new Error('the account has no contacts')
  return contacts
}

/**
 * An array matches only one of equal length, so the people named must be the whole list in its
 * order. With nobody named, it waits for an empty list; fields left out of a person are not
 * compared.
 */
const knows = (desk: Desk, ...people: object[]) =>
  eventually(() => expect(contactsOf(desk).getContacts()).toMatchObject(people))

/** Hears what the other devices say nothing of. */
const look = (desk: Desk) => desk.data().prefs.syncConvPrefs()

const shows = (desk: Desk, entry: object) =>
  eventually(async () => expect(await entryOf(desk)).toMatchObject(entry))

/** What the menu of the only conversation does. */
async function perform(
  desk: Desk,
  command: Pick<ConversationCommand, 'action'> & { value?: boolean },
) {
  // Read afresh for this command, since a restart in the meantime may have changed the session it
  // has to name.
  const { account, generation } = desk.session()
  const { id: conversationId } = await entryOf(desk)
  const session = { account: account ?? '', generation }
  // The cast sets aside the check that `value` fits `action`; whoever calls must pair them
  // rightly.
  const whole = { ...command, session, conversationId } as ConversationCommand
  expect(await desk.conversations.perform(whole)).toMatchObject({ ok: true })
}

/** Two installations of one account, both online, with a text of Bob's. */
async function twoDesks() {
  const net = await openNetwork()
  const { desk: first, phone } = await signedIn(net)
  // The same `phone` makes this a second installation of the account; the peer below signs in
  // without one and gets an account of its own.
  const { desk: second } = await signedIn(net, phone)
  const { desk: peer, did: peerDid } = await signedIn(net)
  const peerChat = await chatWith(peer, phone.did)
  await peerChat.write('hello')
  // `perform` and `shows` look for an existing conversation, so both desks must have the first
  // text before a test goes on. It leaves them with one unread message.
  for (const desk of [first, second]) await eventually(() => entryOf(desk))
  return { net, phone, first, second, peerDid, peerChat }
}

it('knows at once whom another device adds, names, blocks or removes', async () => {
  const net = await openNetwork()
  const { desk: first, phone } = await signedIn(net)
  const { desk: second } = await signedIn(net, phone)
  await contactsOf(first).addContact(PEER, 'Bobby')
  await knows(second, { did: PEER, remark: 'Bobby' })
  await contactsOf(second).setContactRemark(PEER, 'Bob')
  await knows(first, { did: PEER, remark: 'Bob' })
  net.phone.block(phone, PEER)
  // The phone made this change, so neither desk can know it from its own doing. The name given
  // before must outlast the block.
  for (const desk of [first, second]) await knows(desk, { remark: 'Bob', state: 'blocked' })
  net.phone.unblock(phone, PEER)
  net.phone.addContact(phone, PEER, 'Robert')
  await knows(first, { remark: 'Robert', state: 'single' })
  await contactsOf(first).removeContact(PEER)
  await knows(second)
})

it('hears in the end whom another device has named or blocked while the store was away', async () => {
  const net = await openNetwork()
  const { desk, phone } = await signedIn(net)
  const lists = [{ path: '/v1/relations/list' }, { path: '/v1/blocks/list' }]
  const changes = [
    [() => net.phone.addContact(phone, PEER, 'Bobby'), { did: PEER, remark: 'Bobby' }],
    [() => net.phone.block(phone, PEER), { did: PEER, state: 'blocked' }],
  ] as const
  // The rounds build on each other: the second blocks the contact the first has added.
  for (const [change, contact] of changes) {
    const outages = lists.map((place) => net.faults.on(place, 'cut'))
    change()
    // A second hit means that one attempt has already failed and been repeated. Lifting the cuts
    // earlier could let the first attempt succeed, and nothing would be shown about trying again.
    await eventually(() => expect(outages[1].hits).toBeGreaterThan(1))
    for (const outage of outages) outage.lift()
    await knows(desk, contact)
  }
})

it('keeps out whom another device blocks while the contacts are being read', async () => {
  const net = await openNetwork()
  const { desk, phone } = await signedIn(net)
  net.phone.addContact(phone, PEER, 'Bobby')
  await knows(desk, { remark: 'Bobby', state: 'single' })
  const slow = net.faults.on({ path: '/v1/relations/list', times: 1 }, { delay: 2000 })
  // Not awaited here: the block has to fall between the request and its delayed answer.
  const reading = desk.data().contacts.restore()
  await eventually(() => expect(slow.hits).toBe(1))
  net.phone.block(phone, PEER)
  await knows(desk, { state: 'blocked' })
  await reading
  // Asked again after the slow reading has ended, because its result could otherwise put the
  // contact back to `single`.
  await knows(desk, { remark: 'Bobby', state: 'blocked' })
})

it('mutes at once what another device mutes, and pins and reads it with its next look', async () => {
  const { net, phone, first, second, peerDid } = await twoDesks()
  await perform(first, { action: 'set-muted', value: true })
  await shows(second, { muted: true })
  net.phone.mute(phone, peerDid, false)
  for (const desk of [first, second]) await shows(desk, { muted: false })
  net.phone.pin(phone, peerDid)
  net.phone.read(phone, peerDid)
  // Checked without waiting: pin and read mark are on the server, but this desk has not looked
  // yet, so the one unread `hello` still stands.
  expect(await entryOf(second)).toMatchObject({ pinned: false, unread: 1 })
  await look(second)
  expect(await entryOf(second)).toMatchObject({ pinned: true, unread: 0 })
})

it('keeps the pin of one device when another reads that does not know of it', async () => {
  const { net, phone, first, second, peerChat } = await twoDesks()
  const stored = () => [...(net.state.accounts.get(phone.did)?.prefs.values() ?? [])]
  await perform(first, { action: 'set-pinned', value: true })
  // The pin must be stored before the second desk writes its read mark, or there would be nothing
  // for that write to overwrite.
  await eventually(() => expect(stored()).toMatchObject([{ pinned: true }]))
  await perform(second, { action: 'mark-read' })
  await shows(second, { pinned: true, unread: 0 })
  await peerChat.write('again')
  await shows(second, { unread: 1 })
  await perform(second, { action: 'mark-read' })
  // Three changes make version 3: the pin, the first read and the read after `again`. The pin must
  // have come through both later writes.
  await eventually(() => expect(stored()).toMatchObject([{ pinned: true, version: '3' }]))
  await look(first)
  expect(await entryOf(first)).toMatchObject({ pinned: true, unread: 0 })
})

it('has read what another device read before this one had it', async () => {
  const net = await openNetwork()
  const { desk: first, phone } = await signedIn(net)
  const { desk: second } = await signedIn(net, phone)
  const { desk: peer } = await signedIn(net)
  await second.stop()
  await (await chatWith(peer, phone.did)).write('hello')
  await shows(first, { unread: 1 })
  await perform(first, { action: 'mark-read' })
  // Waits until the read mark is stored with the account; a desk restarted sooner might find none.
  await eventually(() => expect(net.state.accounts.get(phone.did)?.prefs.size).toBe(1))
  // The preview proves that the text has arrived, so zero unread cannot merely mean an empty
  // conversation.
  await shows(await restart(net, second), { preview: { text: 'hello' }, unread: 0 })
})

it.each([
  ['and has left since', true],
  ['and goes on looking at', false],
])('has read what another device read as it came, %s', async (_, hasLeft) => {
  const { first, second, peerChat } = await twoDesks()
  const chat = await openOnly(first)
  await chat.look()
  await peerChat.write('again')
  for (const desk of [first, second]) await shows(desk, { preview: { text: 'again' } })
  if (hasLeft) first.window.turn(false)
  await eventually(async () => {
    // Looks anew on each try, as the read mark may be stored only after an earlier look.
    await look(second)
    expect(await entryOf(second)).toMatchObject({ unread: 0 })
  })
})

it('shows what another device has reacted to, though the message comes after the reaction', async () => {
  const { net, first, second, peerChat } = await twoDesks()
  await second.stop()
  await peerChat.write('again')
  // Takes the first conversation of the snapshot. While the text is missing, the result holds
  // `convId` alone, which the callers' waiting relies on.
  const rowOf = (desk: Desk) => {
    const [{ id: convId, messages }] = desk.core().messages.snapshot()
    return { convId, ...messages.find(({ text }) => text === 'again') }
  }
  const { convId, id } = await eventually(() => {
    const { id = '', ...row } = rowOf(first)
    expect(id).not.toBe('')
    return { id, ...row }
  })
  // Set before the restart, so that the desk comes online without being able to fetch the message
  // it missed.
  const unread = net.faults.on({ path: '/v1/messages' }, 'cut')
  const later = await restart(net, second)
  await connected(later)
  await first.data().actions.react(convId, id, '👍', true)
  const { messages } = later.core()
  // At least one fetch has failed by now, and the reaction was made while the message was still
  // out of reach.
  await eventually(() => expect(unread.hits).toBeGreaterThan(0))
  unread.lift()
  await eventually(async () => {
    await messages.syncOffline({ afterCurrent: true })
    // Keyed `me`, since a reaction from another device of the same account is one's own.
    expect(rowOf(later).reactions).toEqual({ me: ['👍'] })
  })
})

/** Takes messages of contacts only; the desktops learn of the setting as they sign in. */
function takeContactsOnly({ state }: ServiceNetwork, { did }: PhoneAccount): void {
  // Alters the server's state and sends no notice, so it belongs before `signedIn`. An unknown
  // account is passed over silently.
  const account = state.accounts.get(did)
  if (account) account.privacy = { ...account.privacy, whoCanMsg: 'PRIVACY_SCOPE_CONTACTS' }
}

it('takes on a new device what a contact writes, where the account takes nothing else', async () => {
  const net = await openNetwork()
  const phone = net.phone.createAccount()
  takeContactsOnly(net, phone)
  const { desk: peer, did } = await signedIn(net)
  net.phone.addContact(phone, did)
  const slow = net.faults.on({ path: '/v1/relations/list', times: 1 }, { status: 500, code: 'ERR' })
  const { desk } = await signedIn(net, phone)
  // Signing in has met the one failing answer. The contact must therefore come from a later
  // reading, or the text would be refused.
  expect(slow.hits).toBe(1)
  await (await chatWith(peer, phone.did)).write('welcome')
  const chat = await openOnly(desk)
  await eventually(async () => expect(await chat.texts()).toEqual(['welcome']))
})

it('takes at once what somebody writes who was only just added', async () => {
  const net = await openNetwork()
  const phone = net.phone.createAccount()
  takeContactsOnly(net, phone)
  const { desk } = await signedIn(net, phone)
  const { desk: peer, did } = await signedIn(net)
  const chat = await chatWith(peer, phone.did)
  await desk.data().contacts.restore() // what the start has begun has ended then
  const place = { path: '/v1/relations/list', account: phone.did }
  const slow = net.faults.on(place, { delay: 1000 })
  net.phone.addContact(phone, did)
  // The reading that the new contact set off is now under way but held back for a second, so the
  // text arrives ahead of its answer.
  await eventually(() => expect(slow.hits).toBe(1))
  await chat.write('hello')
  await shows(desk, { preview: { text: 'hello' } })
})

it('takes what a new contact writes although the notice of them has not come yet', async () => {
  const net = await openNetwork()
  const phone = net.phone.createAccount()
  takeContactsOnly(net, phone)
  const { desk } = await signedIn(net, phone)
  const { desk: peer, did } = await signedIn(net)
  const chat = await chatWith(peer, phone.did)
  await desk.data().contacts.restore() // what the start has begun has ended then
  const notice = net.faults.on({ deliver: true, account: phone.did, times: 1 }, 'drop')
  net.phone.addContact(phone, did)
  // Needs no waiting, as the notice is dropped within `addContact`. The fault is then used up and
  // lets the text itself through.
  expect(notice.hits).toBe(1)
  await chat.write('hello')
  await shows(desk, { preview: { text: 'hello' } })
})

it.each([true, false])(
  'shows what a contact has written that was added while it was cut off: %s',
  async (strict) => {
    const net = await openNetwork()
    const phone = net.phone.createAccount()
    if (strict) takeContactsOnly(net, phone)
    const { desk } = await signedIn(net, phone)
    const { desk: peer, did } = await signedIn(net)
    // What is pulled of a conversation that is here would be refused for good.
    if (strict) await (await chatWith(desk, did)).write('hello')
    const cut = net.faults.on({ deliver: true, account: phone.did }, 'drop')
    net.phone.addContact(phone, did, 'Bob')
    const chat = await chatWith(peer, phone.did)
    await chat.write('are you there?')
    // More than one hit covers both the notice of the contact and the text; lifting sooner could
    // let one of them arrive directly.
    await eventually(() => expect(cut.hits).toBeGreaterThan(1))
    cut.lift()
    // Makes sure the desk has heard nothing of the contact, so that what follows can come only
    // from reconnecting.
    expect(contactsOf(desk).getContacts()).toEqual([])
    // Whoever does not wait for the contacts has pulled everything else by then.
    net.faults.on({ path: '/v1/relations/list' }, { delay: 1000 })
    await desk.core().messages.reconnect()
    const seen = await openOnly(desk)
    // Looks at the last text, because the strict case already has a `hello` in the conversation.
    await eventually(async () => expect((await seen.texts()).at(-1)).toBe('are you there?'))
    await knows(desk, { did, remark: 'Bob' })
    const again = await restart(net, desk)
    await connected(again)
    await knows(again, { did, remark: 'Bob' })
  },
)
