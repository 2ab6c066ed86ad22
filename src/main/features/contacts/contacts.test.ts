import { expect, it } from 'vitest'
import {
  chatWith,
  connected,
  entryOf,
  eventually,
  openNetwork,
  receive,
  refused,
  restart,
  signedIn,
} from '../../../../test/headless/chats.ts'
import { type Desk, startDesk } from '../../../../test/headless/desk.ts'
import { createMachine } from '../../../../test/headless/machine.ts'
import type { ContactListSnapshot, ContactProfileTarget } from '../../../bridge/contacts/index.ts'
import type {
  BridgeResult,
  CommandReceipt,
  ProductQueryHandle,
  SnapshotChange,
} from '../../../bridge/index.ts'
import { desktopContactId } from './person.ts'

let requests = 0

function given<T>(answer: BridgeResult<T>): T {
  if (answer.ok) return answer.value
  throw new Error(answer.error.code)
}

/** One of the page's handles, as the test reads and drives it. */
async function opened<T, C, R = CommandReceipt>(
  opening: Promise<BridgeResult<ProductQueryHandle<T, C, R>>>,
) {
  const handle = given(await opening)
  const changes: SnapshotChange<T>[] = []
  await handle.subscribe((change) => changes.push(change))
  return {
    ...handle,
    changes,
    view: async () => given(await handle.getSnapshot()).data,
    run: (command: C, requestId = `request ${requests++}`) =>
      handle.execute({ requestId, command }),
  }
}

const listOf = (desk: Desk) => opened(desk.contacts.list({ session: desk.session() }))
const profileOf = (desk: Desk, target: ContactProfileTarget) =>
  opened(desk.contacts.profile({ session: desk.session(), target }))
const bannerOf = (desk: Desk, conversationId: string) =>
  opened(desk.contacts.banner({ session: desk.session(), conversationId }))

/** Alice's program, and people who can be looked up. */
async function start(...names: string[]) {
  const net = await openNetwork()
  const { desk, did, phone } = await signedIn(net)
  const phones = names.map((username) => {
    const phone = net.phone.createAccount()
    net.phone.present(phone, { username })
    return phone
  })
  const people = phones.map(({ did }) => did)
  const lookup = await opened(desk.contacts.lookup({ session: desk.session() }))

  async function find(query: string) {
    await lookup.run({ action: 'submit', query })
    return eventually(async () => {
      const { state } = await lookup.view()
      if (state.status !== 'ready') throw new Error(state.status)
      return state.results
    })
  }

  async function profileOfFound(query: string) {
    const [{ id: resultId } = { id: '' }] = await find(query)
    return profileOf(desk, { kind: 'lookup-result', resultId })
  }

  const add = (did: string, remark?: string) =>
    desk.data().contacts.contacts.addContact(did, remark)

  return { net, desk, did, phone, phones, people, lookup, find, profileOfFound, add }
}

const editorOf = async (profile: Awaited<ReturnType<typeof profileOf>>) =>
  (await profile.view()).editor

function lines({ sections }: ContactListSnapshot) {
  if (sections.status !== 'ready') return sections.status
  return sections.value.map(({ index, rows }) => [index, ...rows.map(({ title }) => title)])
}

it('finds somebody by username, adds them with a remark, and opens the chat', async () => {
  const { desk, people, lookup, profileOfFound } = await start('Barbara')
  await lookup.run({ action: 'submit', query: ' @Barb' })
  expect((await lookup.view()).state).toEqual({ status: 'too-short', query: 'Barb', missing: 1 })

  const profile = await profileOfFound('barbara')
  expect((await profile.view()).profile).toMatchObject({
    value: { relation: 'stranger', title: '@Barbara' },
  })
  await profile.run({ action: 'begin-add' })
  await profile.run({ action: 'set-remark', remark: ' Bar ' })
  await profile.run({ action: 'submit-editor' }, 'add')
  expect(await profile.run({ action: 'submit-editor' })).toEqual(refused('ERR_BUSY'))
  await eventually(async () =>
    expect(await profile.view()).toMatchObject({
      profile: { status: 'ready', value: { relation: 'contact', title: 'Bar', remark: 'Bar' } },
      editor: { status: 'closed' },
      notice: { kind: 'added', requestId: 'add' },
    }),
  )
  await profile.run({ action: 'open-chat' }, 'open')
  const { conversationId = '' } = (await profile.view()).opened ?? {}
  expect(desk.core().messages.getConversation(conversationId)?.did).toBe(people[0])
})

it('finds neither the account itself nor whom it blocks, but anybody else by DID', async () => {
  const { net, did, phone, people, lookup, find } = await start('Evelyn1', 'Evelyn2')
  const [eve = '', other = ''] = people
  expect((await find('evelyn')).map(({ username }) => username)).toEqual(['Evelyn1', 'Evelyn2'])
  net.phone.block(phone, eve)
  await eventually(async () =>
    expect((await lookup.view()).state).toMatchObject({ results: [{ username: 'Evelyn2' }] }),
  )
  expect([await find(did), await find(eve)]).toEqual([[], []])
  net.state.names.clear()
  expect(await find(other)).toMatchObject([{ did: other.slice(7), profiled: false }])
})

it('does not say that nobody was found when nobody could be asked', async () => {
  const { net, people, lookup, find } = await start('Barbara')
  const fault = net.faults.on({ path: '/v1/search' }, 'cut')
  await lookup.run({ action: 'submit', query: 'barbara' })
  await eventually(async () =>
    expect((await lookup.view()).state).toMatchObject({ status: 'failed', query: 'barbara' }),
  )
  expect(await find(people[0] ?? '')).toMatchObject([{ profiled: false }])
  fault.lift()
  expect(await find('barbara')).toMatchObject([{ username: 'Barbara' }])
})

it('shows nothing of a search that the user has given up', async () => {
  const { net, lookup, find } = await start('Barbara', 'Charles')
  const search = { path: '/v1/search', times: 1 }
  const first = net.faults.on(search, { delay: 100 })
  await lookup.run({ action: 'submit', query: 'barbara' })
  await eventually(() => expect(first.hits).toBe(1))
  net.faults.on(search, { delay: 500 })
  expect(await find('charles')).toMatchObject([{ username: 'Charles' }])
  const shown = lookup.changes.flatMap((change) =>
    change.kind === 'snapshot' ? change.snapshot.data.state : [],
  )
  expect(shown.filter(({ status }) => status === 'ready')).toMatchObject([{ query: 'charles' }])
})

it('keeps the dialog open when the store refuses to add somebody, and adds them on the next try', async () => {
  const { net, desk, people, profileOfFound } = await start('Barbara')
  const [bob = ''] = people
  const profile = await profileOfFound('barbara')
  await profile.run({ action: 'begin-add' })
  const fault = net.faults.on({ path: '/v1/relations/upsert' }, { code: 'ERR_NO', status: 403 })
  await profile.run({ action: 'submit-editor' }, 'first')
  await eventually(async () =>
    expect(await editorOf(profile)).toMatchObject({
      phase: 'failed',
      requestId: 'first',
      error: { code: 'ERR_CONTACT_SAVE_FAILED' },
    }),
  )
  expect([fault.hits, desk.data().contacts.contacts.getContact(bob)]).toEqual([1, undefined])
  fault.lift()
  await profile.run({ action: 'submit-editor' })
  await eventually(async () => expect((await profile.view()).notice?.kind).toBe('added'))
})

it('ends the profile of a contact whom another device blocks, and shows nobody their own', async () => {
  const { net, desk, did, phone, people, add } = await start('Eve')
  const [eve = ''] = people
  await add(eve)
  const of = (peer: string) =>
    ({ kind: 'contact', contactId: desktopContactId(did, peer) }) as const
  await expect(profileOf(desk, of(did))).rejects.toThrow('ERR_CONTACT_SELF')
  const profile = await profileOf(desk, of(eve))
  net.phone.block(phone, eve)
  await eventually(() => expect(profile.changes.at(-1)).toEqual({ kind: 'invalidated' }))
  await expect(profileOf(desk, of(eve))).rejects.toThrow('ERR_FORBIDDEN')
})

it('names, copies and removes a contact, whose profile in the list then is over', async () => {
  const { desk, people, add } = await start('Barbara')
  const [bob = ''] = people
  await add(bob, 'Bob')
  const { sections } = await (await listOf(desk)).view()
  const [row] = sections.status === 'ready' ? sections.value.flatMap(({ rows }) => rows) : []
  const target = { kind: 'contact', contactId: row?.id ?? '' } as const
  const first = await profileOf(desk, target)
  const profile = await profileOf(desk, target)
  expect(first.changes.at(-1)).toEqual({ kind: 'invalidated' })
  expect(await first.run({ action: 'refresh' })).toEqual(refused('ERR_STALE_SESSION'))

  await profile.run({ action: 'copy', field: 'did' })
  expect(desk.copied).toEqual([bob.slice(7)])
  expect(await profile.run({ action: 'copy', field: 'username' })).toEqual(refused('ERR_ARGUMENT'))

  await profile.run({ action: 'begin-edit-remark' })
  await profile.run({ action: 'set-remark', remark: `${'备'.repeat(23)}👩‍👩‍👧!` })
  expect(await editorOf(profile)).toMatchObject({ remark: `${'备'.repeat(23)}👩‍👩‍👧` })
  expect(await profile.run({ action: 'request-remove' })).toEqual(refused('ERR_INVALID_STATE'))
  await profile.run({ action: 'set-remark', remark: 'Bobby' })
  await profile.run({ action: 'submit-editor' })
  await eventually(async () =>
    expect(await profile.view()).toMatchObject({
      notice: { kind: 'remark-saved' },
      profile: { value: { title: 'Bobby' } },
    }),
  )
  await profile.run({ action: 'request-remove' })
  await profile.run({ action: 'confirm-remove' }, 'remove')
  await eventually(async () =>
    expect(await profile.view()).toMatchObject({
      profile: { status: 'loading' },
      editor: { status: 'closed' },
      notice: { kind: 'removed', requestId: 'remove' },
    }),
  )
  expect(await profile.run({ action: 'refresh' })).toEqual(refused('ERR_CONTACT_NOT_FOUND'))
  expect(desk.data().contacts.contacts.getContacts()).toEqual([])
})

it('removes a contact in their chat, and leaves what was typed if that is not confirmed', async () => {
  const { desk, people, add } = await start('Bob')
  const [bob = ''] = people
  await add(bob)
  const { conversationId } = await chatWith(desk, bob)
  const profile = await profileOf(desk, { kind: 'conversation', conversationId })
  await profile.run({ action: 'begin-edit-remark' })
  await profile.run({ action: 'set-remark', remark: 'Bobby' })
  await profile.run({ action: 'request-remove' })
  await profile.run({ action: 'cancel-editor' })
  expect(await editorOf(profile)).toMatchObject({ status: 'editing-remark', remark: 'Bobby' })
  await profile.run({ action: 'request-remove' })
  await profile.run({ action: 'confirm-remove' })
  await eventually(async () =>
    expect(await profile.view()).toMatchObject({
      profile: { status: 'ready', value: { relation: 'stranger' } },
      editor: { status: 'closed' },
      notice: { kind: 'removed' },
    }),
  )
})

it('closes the dialog in a chat whose person another device adds meanwhile', async () => {
  const { net, desk, phone, people } = await start('Bob')
  const [bob = ''] = people
  const { conversationId } = await chatWith(desk, bob)
  const profile = await profileOf(desk, { kind: 'conversation', conversationId })
  await profile.run({ action: 'begin-add' })
  expect(await editorOf(profile)).toMatchObject({ status: 'adding' })
  net.phone.addContact(phone, bob)
  await eventually(async () =>
    expect(await profile.view()).toMatchObject({
      profile: { value: { relation: 'contact' } },
      editor: { status: 'closed' },
    }),
  )
})

it('lists contacts by when they were there, or by name with letters, and searches both', async () => {
  const { net, desk, phones, people, add } = await start('one', 'two', 'three', 'four')
  for (const [index, seen] of [
    [1, 'yesterday'],
    [3, 'online'],
  ] as const) {
    net.phone.present(phones[index], { seen, seenBy: 'anyone' })
  }
  const names = ['阿明', 'Zoe', '西西', '7up']
  for (const [index, person] of people.entries()) await add(person, names[index])
  const list = await listOf(desk)
  receive(desk, people[2] ?? '', 1)
  await eventually(async () =>
    expect(lines(await list.view())).toEqual([[null, '7up', 'Zoe', '西西', '阿明']]),
  )

  await list.run({ action: 'set-sort', sort: 'name' })
  expect(lines(await list.view())).toEqual([
    ['#', '7up'],
    ['A', '阿明'],
    ['X', '西西'],
    ['Z', 'Zoe'],
  ])
  await list.run({ action: 'search', query: ` ${people[1]?.slice(7, 20).toUpperCase()} ` })
  expect(await list.view()).toMatchObject({
    total: 1,
    sections: { value: [{ index: null, rows: [{ title: 'Zoe', match: { field: 'did' } }] }] },
  })
  list.close()
  expect(await (await listOf(desk)).view()).toMatchObject({ sort: 'name', query: '' })
})

it('says that there are no contacts only once the store has said so', async () => {
  const { net, desk } = await start()
  const offline = net.faults.on({ path: '/v1/relations/list' }, 'cut')
  const list = await listOf(desk)
  const failed = { status: 'failed', error: { code: 'ERR_CONTACTS_LOAD' } }
  await eventually(async () => expect((await list.view()).sections).toEqual(failed))
  offline.lift()
  await list.run({ action: 'refresh' })
  expect((await list.view()).sections).toEqual({ status: 'ready', value: [] })
})

it('reads the contacts by itself once the connection is there', async () => {
  const { net, desk } = await start()
  await desk.stop()
  const paths = ['/v1/relations/list', '/v1/blocks/list']
  const outages = paths.map((path) => net.faults.on({ path }, 'cut'))
  const again = await startDesk(net, createMachine(desk))
  await again.data().ready
  const list = await listOf(again)
  const shows = (status: string) =>
    eventually(async () => expect((await list.view()).sections.status).toBe(status))
  await shows('failed')
  for (const outage of outages) outage.lift()
  await shows('ready')
})

it('tells a window of its contacts only while the user looks at it', async () => {
  const { desk, people, add } = await start('one', 'two')
  await add(people[0] ?? '')
  const list = await listOf(desk)
  await eventually(async () => expect(lines(await list.view())).toHaveLength(1))
  desk.window.turn(false)
  const before = list.changes.length
  await add(people[1] ?? '')
  await new Promise((resolve) => setImmediate(() => setImmediate(resolve)))
  expect(list.changes.length).toBe(before)
  desk.window.turn(true)
  expect(list.changes.at(-1)).toMatchObject({ snapshot: { data: { total: 2 } } })
})

it('offers to add a stranger above their chat, until that is dismissed or they are a contact', async () => {
  const { net, desk, people, add } = await start('Bob', 'Eve')
  const [bob = '', eve = ''] = people
  const [withBob, withEve] = [await chatWith(desk, bob), await chatWith(desk, eve)]
  const banner = await bannerOf(desk, withBob.conversationId)
  await eventually(async () => expect(await banner.view()).toEqual({ visible: true, name: '@Bob' }))
  await add(bob)
  await eventually(() =>
    expect(banner.changes.at(-1)).toMatchObject({ snapshot: { data: { visible: false } } }),
  )
  expect(await banner.run({ action: 'dismiss' })).toEqual(refused('ERR_FORBIDDEN'))

  const other = await bannerOf(desk, withEve.conversationId)
  expect(await other.run({ action: 'dismiss' })).toMatchObject({ ok: true })
  expect(await other.run({ action: 'dismiss' })).toMatchObject({ ok: true })
  const again = await restart(net, desk)
  await connected(again)
  expect(await (await bannerOf(again, withEve.conversationId)).view()).toMatchObject({
    visible: false,
  })
})

it('shows who is in a chat as soon as it is known whom the account blocks, and whoever that is', async () => {
  const { net, desk, phone, people } = await start('Eve')
  const [eve = ''] = people
  const { conversationId } = await chatWith(desk, eve)
  const offline = net.faults.on({ path: '/v1/blocks/list' }, 'cut')
  const again = await restart(net, desk)
  const profile = await profileOf(again, { kind: 'conversation', conversationId })
  await eventually(async () => expect(offline.hits).toBeGreaterThan(0))
  expect((await profile.view()).profile).toEqual({ status: 'loading' })
  net.phone.block(phone, eve)
  offline.lift()
  await eventually(() =>
    expect(profile.changes.at(-1)).toMatchObject({
      snapshot: { data: { profile: { value: { relation: 'blocked' } } } },
    }),
  )
  expect(await profile.run({ action: 'open-chat' })).toEqual(refused('ERR_FORBIDDEN'))
  net.phone.unblock(phone, eve)
  await eventually(async () =>
    expect((await profile.view()).profile).toMatchObject({ value: { relation: 'stranger' } }),
  )
})

it('calls a stranger in a chat what the list calls them, though nobody can be asked for their name', async () => {
  const { net, desk, people } = await start('Eve')
  const [eve = ''] = people
  receive(desk, eve, 1)
  const { conversationId } = await chatWith(desk, eve)
  await eventually(async () => expect(await entryOf(desk)).toMatchObject({ name: '@Eve' }))
  for (const path of ['/v1/profile/get', '/v1/profile/batch-get', '/v1/resolve']) {
    net.faults.on({ path }, 'cut')
  }
  const again = await restart(net, desk)
  const profile = await profileOf(again, { kind: 'conversation', conversationId })
  await eventually(async () =>
    expect((await profile.view()).profile).toMatchObject({ status: 'ready' }),
  )
  expect((await profile.view()).profile).toMatchObject({ value: { title: '@Eve' } })
})
