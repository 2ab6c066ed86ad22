/*
 * Records what a program sends, logs and tells its window, and searches it for the people and keys
 * of a privacy group. The first test covers requests, stored topics and the log; the second covers
 * the text that reaches a page while a reader does everything a chat offers. A search that finds
 * nothing proves little by itself, so checks for what must be found, or for how much was recorded,
 * stand beside it. Recording has to start before the actions that it is meant to catch.
 */
import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { didKey } from '@quorl/app-core/lib'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryDirectory } from '../../packages/persistence/src/testing/database.ts'
import { desktopCoreLog } from '../../src/main/desktop/log/index.ts'
import { eventually, openNetwork } from './chats.ts'
import { photo } from './chosen-files.ts'
import { given, openForm } from './forms.ts'
import { type GroupChat, openGroup } from './group-chat.ts'
import { groupsOf, keysOf, type Member, managementOf, threeIn } from './groups.ts'

/** Notes what a method is called with, and lets it work. */
function listen<Method extends string>(
  to: Record<Method, (...args: never[]) => unknown>,
  ...methods: Method[]
) {
  // One list serves all the methods named, in order of their calls. It holds the arguments
  // themselves, not copies, so an object that changes after the call is later searched in its
  // changed form.
  const heard: unknown[] = []
  for (const method of methods) {
    // Taken before the spy is set. Read afterwards, it would be the spy itself, and the call below
    // would never end.
    const real = to[method]
    const spy = vi.spyOn(to, method as never).mockImplementation(((...args: never[]) => {
      heard.push(args)
      return real.apply(to, args)
    }) as never)
    onTestFinished(() => void spy.mockRestore())
  }
  return heard
}

/** The ways in which bytes can stand in a text, also amid others. */
function spellings(hex: string): string[] {
  const bytes = Buffer.from(hex, 'hex')
  // Base64 turns 3 bytes into 4 characters, so the same bytes look different depending on where
  // they start. Putting 0, 1 or 2 bytes in front covers the three cases.
  const shifted = [0, 1, 2].map((by) => {
    const text = Buffer.concat([Buffer.alloc(by), bytes]).toString('base64')
    // Cuts off the characters at both ends that neighbouring bytes could change. For 32 bytes
    // shifted by 1 there are 44 full characters, of which those from 4 up to 42 are kept. The
    // input must not be very short: 3 bytes leave an empty string, which every text contains.
    return text.slice(4, Math.floor(((by + bytes.length) * 8) / 6) - 2)
  })
  return [hex, ...shifted]
}

/**
 * Returns the secrets themselves in the order given, so a failing check shows which one leaked,
 * and a full match can be compared with the whole list.
 */
const found = (text: string, secrets: readonly string[]): string[] =>
  secrets.filter((hex) => spellings(hex).some((spelling) => text.includes(spelling)))

it('tells no store and no member of a privacy group who is in it, and no log its keys', async () => {
  // Listens before the network opens, so that the requests made on signing in are recorded as
  // well.
  const requests = listen(globalThis as never, 'fetch')
  // The inner brackets keep the recorded lists whole. Spreading a list directly would copy it
  // while still empty, and later entries would be lost.
  const logged = [
    ...[listen(console as never, 'log', 'info', 'warn', 'error', 'debug')],
    ...[listen(desktopCoreLog as never, 'trace')],
  ]
  const net = await openNetwork()
  const { alice, bob, carol } = await threeIn(net, 'privacy')
  const members: Member[] = [alice, bob, carol]
  const manage = managementOf(alice, 'privacy')
  for (const [index, member] of members.entries()) {
    member.write(`text ${index}`)
    // Waits until everybody has the text before the next one writes. So the three messages stand
    // in the same order for all, and the later steps find them by their text.
    for (const each of members) await eventually(() => expect(each.texts()).toHaveLength(index + 1))
    member.look()
  }
  await bob.react('text 0', '👍')
  await carol.edit('text 2', 'another text')
  await manage.announce('nothing to see')
  await manage.remove(bob)
  await managementOf(carol, 'privacy').leave()

  const people = members.flatMap(({ desk }) => {
    const { accountDid, deviceId } = desk.data()
    return [didKey(accountDid), deviceId]
  })
  // A recorded request is the list of arguments to `fetch`. Flattening brings the address to the
  // front, where it is turned into text and tested for the path of privacy groups.
  const ofGroups = requests.filter((request) =>
    `${[request].flat(2)[0]}`.includes('/privacy-groups/'),
  )
  // Elsewhere they are named, and found.
  expect(found(JSON.stringify(requests), people)).toEqual(people)
  // Guards the next check, which would pass on an empty list, for instance if the path were to
  // change.
  expect(ofGroups.length).toBeGreaterThan(10)
  expect(found(JSON.stringify(ofGroups), people)).toEqual([])
  // Picks the stored logs with at least one row that mentions a group id. Exactly one is expected,
  // so that the search below has something to look at.
  const topics = [...net.state.logs.values()].filter(({ rows }) =>
    rows.some(({ json }) => JSON.stringify(json).includes('"groupId"')),
  )
  expect(topics).toHaveLength(1)
  expect(found(JSON.stringify(topics), people)).toEqual([])

  const keys = await keysOf(alice)
  const { invites } = groupsOf(alice.desk).services
  const request = { groupId: alice.groupId, selfDid: alice.desk.data().accountDid, name: '' }
  const { link } = await invites.loadGroupInvite({ ...request, privacy: true })
  // Written out after the invite was loaded, so that whatever this logs is searched too.
  const log = JSON.stringify(logged)
  expect(keys.length).toBeGreaterThan(1)
  expect(found(log, keys)).toEqual([])
  // Searches for the part of the link after the "#", or for the whole link if it has none.
  expect(log).not.toContain(link.split('#')[1] ?? link)
  // Shows that the log was really heard: it names the group, though by the first 8 characters of
  // its id.
  expect(log).toContain(alice.groupId.slice(0, 8))
})

async function sendPhoto({ desk, conversation }: Member): Promise<void> {
  const path = join(temporaryDirectory(), 'chosen')
  // The file is written before it is staged, and the size stated must be that of the bytes on
  // disk. Sending then refers to the picture by the URI that staging returned.
  const bytes = await photo(200)
  writeFileSync(path, bytes)
  const chosen = { id: randomUUID(), bytes: bytes.length, sendAs: 'image' } as const
  const uri = await desk.data().attachmentMedia.stage(chosen, { path })
  const picks = [{ uri: uri ?? '', mime: 'image/png' }]
  await desk.core().messages.sendAlbumMessage(conversation()?.id ?? '', picks)
}

/** All that a person can do with what somebody has written: names them, answers, marks, sends on. */
async function handle(chat: GroupChat, text: string): Promise<void> {
  const { message, senderKey = '' } = await chat.find(text)
  const { id: messageId } = message
  const { candidates, fromAuthor } = given(await chat.mentions())
  // Two are offered in a group of three, as the reader is left out.
  expect(given(await candidates({ query: '', cursor: null })).items).toHaveLength(2)
  const author = given(await fromAuthor({ senderKey }))
  if (author.kind !== 'anonymous') throw new Error('the author has a name')
  const { key, code } = author
  // The range includes the "@", hence one more than the code: a code of 4 characters gives 0 to 5.
  const mentions = [{ key, start: 0, end: code.length + 1 }]
  await chat.run({ action: 'set-group-text', text: `@${code} hi`, mentions })
  await chat.run({ action: 'submit-composer' })
  await chat.run({ action: 'begin-reply', messageId })
  await chat.write('an answer')
  await chat.run({ action: 'set-reaction', messageId, emoji: '👍', selected: true })
  await chat.run({ action: 'select', messageIds: [messageId] })
  // Targets are asked for while the forward is open, and closing it sends nothing on.
  await chat.run({ action: 'begin-forward', messageIds: [messageId] })
  await chat.thread.targets({ source: 'recent', query: '', cursor: null })
  await chat.run({ action: 'close-forward' })
}

/** Looks at the only picture, and at the lists of what was shared. */
async function lookAtMedia(chat: GroupChat): Promise<void> {
  const assetId = await eventually(async () => {
    const bodies = (await chat.rows()).map(({ message }) => message.body)
    // The kind is tested once more below, since `find` does not narrow the type for the compiler.
    const picture = bodies.find(({ kind }) => kind === 'image')
    if (picture?.kind === 'image') return picture.asset.id
    throw new Error('no picture has come')
  })
  await chat.run({ action: 'preview', assetId })
  await chat.run({ action: 'download', assetId, intent: 'open' })
  await eventually(async () => expect((await chat.view()).viewer.status).toBe('image'))
  const media = await openForm(chat.media())
  for (const tab of ['media', 'files', 'links'] as const) {
    await media.run({ action: 'set-tab', tab })
    await media.run({ action: 'refresh' })
    // Waits for the list to be ready, so that its contents have been told before the next tab is
    // opened.
    await media.shows({ [tab]: { status: 'ready' } })
  }
}

it('tells no page who else is in a privacy group, whatever is done there', async () => {
  const net = await openNetwork()
  const { alice, bob, carol } = await threeIn(net, 'privacy')
  const secretsOf = ({ desk, groupId }: Member) => {
    const { accountDid, deviceId } = desk.data()
    // A missing key makes the test fail. "no key" is not hex and yields no bytes, so one of its
    // spellings is empty and is found in any text.
    return [didKey(accountDid), deviceId, groupsOf(desk).facts.mySignPub(groupId) ?? 'no key']
  }
  const carols = await openGroup(carol)
  await carols.write('see https://a.example')

  // Carol is the author in both rounds. The readers are Alice, who owns the group, and Bob, who is
  // a plain member, as the two may be told different things.
  for (const [reader, ...others] of [
    [alice, bob, carol],
    [bob, alice, carol],
  ]) {
    let told = ''
    const { window, conversations, messages, contacts, groupClients } = reader.desk
    // Set before anything is subscribed to, so that the first states count as well. Each reader
    // starts with an empty record.
    window.hears = (text) => {
      told += text
    }
    await conversations.subscribe(() => {})
    const chat = await openGroup(reader)
    const { scope } = chat
    await chat.thread.subscribe(() => {})
    await chat.shows('see https://a.example')
    await handle(chat, 'see https://a.example')
    await sendPhoto(carol)
    await lookAtMedia(chat)

    const { groups, management } = groupClients
    const { message } = await chat.find('see https://a.example')
    const { conversationId, session } = scope
    const author = { kind: 'message-author', conversationId, messageId: message.id } as const
    await (await openForm(groups.info(scope))).run({ action: 'refresh' })
    // The answers are dropped, because what counts is the text that the window heard meanwhile.
    await Promise.all([
      management.members({ ...scope, view: undefined }),
      management.notes(scope),
      management.invite(scope),
      messages.thread(conversationId).getSnapshot(),
      contacts.profile({ session, target: author }),
    ])

    // The reader's own account must turn up, which shows that the window was heard and that the
    // search can match. The same search then has to find nothing of the others.
    expect(told).toContain(didKey(reader.desk.data().accountDid))
    expect(found(told, others.flatMap(secretsOf))).toEqual([])
  }
})
