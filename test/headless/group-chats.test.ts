/*
 * Drives open group chats through their commands and checks the views they return, in plain groups
 * and in privacy groups. A member such as `alice` writes and reads rows directly, while a chat
 * from `openGroup` takes commands and shows what a page would get. Tests open their own network,
 * so the request counter is the one thing they share. What one person does reaches another with a
 * delay, so checks on the far side wait through `shows` or `eventually`. Refusals are compared by
 * their error code.
 */
import { parseReply } from '@quorl/app-core/domains/message'
import { shortDid } from '@quorl/app-core/lib'
import { describe, expect, it, vi } from 'vitest'
import type { GroupMediaCommand, MentionCandidate } from '../../src/bridge/groups/index.ts'
import { eventually, openNetwork, refused, restart, signedIn } from './chats.ts'
import type { Desk } from './desk.ts'
import { given } from './forms.ts'
import { type GroupChat, type GroupMessage, openGroup } from './group-chat.ts'
import { found, groupsOf, join, type Member, memberOf, threeIn } from './groups.ts'

/**
 * Counts on through the whole file, so that no two media requests carry the same id: "media 0",
 * "media 1" and so on.
 */
let requests = 0

/**
 * Yields false for an author without a code. Two such authors would compare as equal, which is why
 * codes are compared in privacy groups.
 */
const codeOf = ({ author }: GroupMessage) => 'code' in author && author.code

/**
 * Gives two strings per member to search for. The last 32 characters of the account DID are found
 * wherever the whole DID stands, and also where something else precedes them. Without a signing
 * key the account stands in, so that the search never runs on undefined.
 */
const keysAndAccounts = (...others: readonly Member[]) =>
  others.flatMap(({ desk, groupId }: { desk: Desk; groupId: string }) => {
    const { accountDid } = desk.data()
    return [accountDid.slice(-32), groupsOf(desk).facts.mySignPub(groupId) ?? accountDid]
  })

// Runs the same conversation in both kinds of group. They part in two places: codes are compared,
// and secrets searched for, in the privacy group alone.
describe.each(['group', 'privacy'] as const)('in a %s', (kind) => {
  it('people write, answer and react, each under their own name', async () => {
    const net = await openNetwork()
    const { alice, bob } = await threeIn(net, kind)
    const [hers, his] = [await openGroup(alice), await openGroup(bob)]
    expect(await hers.view()).toMatchObject({
      header: { kind, role: 'owner' },
      sendPermission: { allowed: true },
    })

    await hers.write('who is there?')
    await his.shows('who is there?')
    // Bob's commands take the id that his own chat gives. The reply is later checked against the
    // id in Alice's chat, so the two are looked up separately.
    const seen = await his.find('who is there?')
    const { message } = seen
    await his.run({ action: 'begin-reply', messageId: message.id })
    await his.write('me')
    await his.run({ action: 'set-reaction', messageId: message.id, emoji: '👍', selected: true })

    await hers.shows('me')
    const answer = await hers.find('me')
    const own = await hers.find('who is there?')
    expect(answer.message.reply).toMatchObject({
      messageId: own.message.id,
      available: true,
      summary: 'who is there?',
    })
    expect(answer.author).not.toEqual(own.author)
    // The code that Bob sees for Alice is the one she sees on her own message, so people can call
    // each other by it.
    if (kind === 'privacy') expect(codeOf(seen)).toBe(codeOf(own))
    // The reaction travels apart from the answer and may come later, hence the wait. From Alice's
    // side it is not hers, and its author must equal the author of the answer.
    await eventually(async () => {
      const { reactionParticipants } = await hers.find('who is there?')
      expect(reactionParticipants?.['👍']).toEqual([{ author: answer.author, mine: false }])
    })

    const { id: messageId } = (await his.find('me')).message
    // After `begin-edit`, writing replaces the text of the message instead of sending a new one.
    // The quote that it carried has to outlive the change.
    await his.run({ action: 'begin-edit', messageId })
    await his.write('me, too')
    await hers.shows('me, too')
    expect((await hers.find('me, too')).message.reply).toEqual(answer.message.reply)

    const told = JSON.stringify(await hers.view())
    // In a plain group the list is empty and the check below passes without a search, since
    // accounts are no secret there.
    const secrets = kind === 'privacy' ? keysAndAccounts(bob) : []
    expect(secrets.filter((secret) => told.includes(secret))).toEqual([])
  })
})

it('answers in a privacy group what is not loaded any more after a restart', async () => {
  const net = await openNetwork()
  const { desk } = await signedIn(net)
  const alice = await found(desk, 'privacy')
  await alice.canWrite()
  alice.write('question')
  // Failing inside the callback makes `eventually` try again until the row is sent. Its id is what
  // the quote must name at the end, and its time is the base for the later rows.
  const { id, ts } = await eventually(
    () => alice.rows().find(({ status }) => status === 'sent') ?? expect.fail('it has not left'),
  )
  const chat = await openGroup(alice)
  const { message } = await chat.find('question')
  await chat.run({ action: 'begin-reply', messageId: message.id })
  // The answer is left as an unsent draft. Both its text and its reply target have to come back
  // after the restart, as nothing sets them again.
  await chat.run({ action: 'set-text', text: 'answer' })
  // Puts 30 newer rows straight into the store, as if from another device. Their order runs from
  // ts + 1 to ts + 30, all behind the question, so that it is no longer among the latest rows when
  // the chat opens again.
  for (let seq = 1; seq <= 30; seq++) {
    const order = { l: ts + seq, c: 0, dev: 'b'.repeat(64), seq }
    const row = { id: `${order.dev}:${seq}`, fromMe: false, text: `text ${seq}`, ts, order }
    desk.data().messages.persistMsg(chat.scope.conversationId, row)
  }

  const again = memberOf(await restart(net, desk), alice.groupId)
  await again.canWrite()
  const next = await openGroup(again)
  const target = { available: true, summary: 'question' }
  await eventually(async () => expect((await next.view()).composer).toMatchObject({ target }))
  await next.run({ action: 'submit-composer' })
  // The quote carries the id of the stored row, although the command named the message by the id
  // that the chat had given.
  const quote = { id, digest: 'question' }
  await eventually(() => expect(parseReply(again.texts().at(-1) ?? '')?.quote).toMatchObject(quote))
})

// Message ids in a privacy group hold for the one open chat that gave them. Neither the id of the
// stored row nor an id from another chat of the same person is accepted.
it('takes in a privacy group only the names that this chat gave', async () => {
  const net = await openNetwork()
  const { alice, bob } = await threeIn(net, 'privacy')
  const his = await openGroup(bob)
  alice.write('hello')
  await his.shows('hello')
  const { message } = await his.find('hello')
  const other = await openGroup(bob)
  const select = (...messageIds: string[]) => ({ action: 'select', messageIds }) as const

  expect(await his.run(select(message.id))).toMatchObject({ ok: true })
  expect((await his.view()).selection.ids).toEqual([message.id])
  // One unknown id refuses the whole command, although the first id is good.
  expect(await his.run(select(message.id, bob.idOf('hello')))).toEqual(
    refused('ERR_MESSAGE_NOT_FOUND'),
  )
  expect(await other.run(select(message.id))).toEqual(refused('ERR_MESSAGE_NOT_FOUND'))
})

it('stays readable whatever a member reacts with', async () => {
  const net = await openNetwork()
  const [first, second] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first.desk, 'group', [second.desk])
  const hers = await openGroup(alice)
  await hers.write('hello')
  const bob = memberOf(second.desk, alice.groupId)
  await bob.shows('hello')

  // Plain objects inherit both names. A tally that looks them up without care finds something
  // before anyone has reacted, and assigning to `__proto__` sets the prototype instead of adding a
  // key. So the check asks for a count of 1 and for both as own keys.
  const names = ['constructor', '__proto__']
  for (const name of names) await bob.react('hello', name)
  await eventually(async () => {
    const { message, reactionParticipants = {} } = await hers.find('hello')
    expect(message.reactions).toMatchObject(names.map((emoji) => ({ emoji, count: 1 })))
    expect(Object.keys(reactionParticipants)).toEqual(names)
  })
})

it('names the author of a message who has only just joined', async () => {
  const net = await openNetwork()
  const [first, second] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first.desk, 'privacy')
  const hers = await openGroup(alice)
  // The lease is taken while Alice is alone, so there is nobody to offer. The same lease must
  // later name Bob, who was not a member when it began.
  const { candidates, fromAuthor } = given(await hers.mentions())
  expect(given(await candidates({ query: '', cursor: null })).items).toEqual([])

  const bob = await join(alice, second.desk, 'privacy')
  bob.write('hello')
  await hers.shows('hello')
  const message = await hers.find('hello')
  const named = given(await fromAuthor({ senderKey: message.senderKey ?? '' }))
  expect(named).toMatchObject({ kind: 'anonymous', code: codeOf(message) })
})

it('offers the members whose names fit, and names them to others as these know them', async () => {
  const net = await openNetwork()
  const { alice, bob, carol, people } = await threeIn(net, 'group')
  const [{ phone }, { did }] = people
  // Puts Bob into Alice's address book under a name that only she uses. It may be offered to her,
  // but must not go out to the others.
  net.phone.addContact(phone, did, 'Sweetheart')
  const hers = await openGroup(alice)
  const lease = await hers.mentions()
  if (!lease.ok) throw new Error(lease.error.code)
  const { candidates } = lease.value
  const find = async (query: string) => {
    const page = await candidates({ query, cursor: null })
    return page.ok ? page.value.items : page
  }
  const name = 'Sweetheart'
  // The page asks again at each new state, so a name that comes in has to bring one.
  let offered: unknown
  // Asks again at each published state and keeps the latest answer. The checks below read
  // `offered` without asking, so they would time out if a new name came in without a new state.
  const leave = await hers.thread.subscribe(async () => {
    offered = await find('')
  })
  // Three people are in the group and two are offered, as Alice does not get herself. The entry
  // for everybody comes first.
  await eventually(() =>
    expect(offered).toEqual([
      expect.objectContaining({ kind: 'all' }),
      ...Array(2).fill(expect.objectContaining({ kind: 'member' })),
    ]),
  )
  await eventually(() => expect(offered).toContainEqual(expect.objectContaining({ name })))
  leave()
  // The query is in lower case and still finds "Sweetheart", and it drops the other member and the
  // entry for everybody.
  const [found] = await eventually(async () => {
    const candidates = (await find('sweet')) as readonly MentionCandidate[]
    expect(candidates).toMatchObject([{ kind: 'member', name }])
    return candidates
  })

  const label = `@${name}`
  const mention = { key: found.key, start: 3, end: 3 + label.length }
  await hers.run({ action: 'set-group-text', text: `hi ${label}!`, mentions: [mention] })
  expect((await hers.view()).composerMentions).toEqual([{ ...mention, label }])
  await hers.run({ action: 'submit-composer' })

  // On sending, the private name gives way to the short DID. The text changes its length, so the
  // range has to be worked out anew.
  const text = `hi @${shortDid(did)}!`
  const spans = async (member: Member) => {
    const chat = await openGroup(member)
    await chat.shows(text)
    return { mentions: (await chat.find(text)).mentions, focus: (await chat.view()).focus }
  }
  // Waits for Bob's row first, so that his chat finds the mention already there when it opens and
  // can put its focus on it.
  await eventually(() => expect(bob.texts()).toHaveLength(1))
  const [start, end] = [3, text.length - 1]
  expect(await spans(bob)).toMatchObject({
    mentions: [{ start, end, target: 'me' }],
    focus: { reason: 'mention', messageId: bob.rows().at(-1)?.id },
  })
  // Carol sees the same range aimed at somebody else. `toEqual` passes over a focus that is
  // undefined but fails on any that is set.
  expect(await spans(carol)).toEqual({ mentions: [{ start, end, target: 'other' }] })

  await hers.run({ action: 'begin-reply', messageId: (await hers.find(text)).message.id })
  const first = { ...mention, start: 0, end: label.length }
  await hers.run({ action: 'set-group-text', text: `${label}?`, mentions: [first] })
  await hers.run({ action: 'submit-composer' })
  await hers.shows(`@${shortDid(did)}?`)

  // Taking a new lease ends the earlier one, whose `candidates` is refused from then on.
  const next = await hers.mentions()
  expect(next.ok).toBe(true)
  expect(await candidates({ query: '', cursor: null })).toEqual(refused('ERR_STALE_SESSION'))
})

it('lets the owner mute a member, whose open chat says so', async () => {
  const net = await openNetwork()
  const { alice, bob } = await threeIn(net, 'group')
  const his = await openGroup(bob)
  // The text is entered before the mute, so there is something to submit and the refusal at the
  // end comes from the mute.
  await his.run({ action: 'set-text', text: 'hello' })
  const { normal } = groupsOf(alice.desk).services
  // Ten minutes ahead by the server's clock, in milliseconds. The same number has to come back in
  // Bob's view.
  const until = alice.desk.data().serverTimeNow() + 600_000
  await normal.setGroupMuteMember(alice.groupId, bob.desk.data().accountDid, until)
  await bob.refresh()
  await eventually(async () =>
    expect((await his.view()).sendPermission).toEqual({
      allowed: false,
      reason: 'muted',
      mute: { scope: 'member', until },
    }),
  )
  expect(await his.run({ action: 'submit-composer' })).toEqual(refused('ERR_GROUP_MUTED'))
})

/** What was shared in the chat, with the links that it has now. */
async function openLinks(chat: GroupChat) {
  const media = await chat.media()
  if (!media.ok) throw new Error(media.error.code)
  const { execute, getSnapshot } = media.value
  const view = async () => {
    const answer = await getSnapshot()
    return answer.ok ? answer.value.data : undefined
  }
  const ask = (command: GroupMediaCommand) => execute({ requestId: `media ${requests++}`, command })
  await ask({ action: 'set-tab', tab: 'links' })
  await ask({ action: 'refresh' })
  // The throw makes `waitFor` ask again until the list is ready. What it returns is the list of
  // that moment and does not follow later changes, so its keys can be tried after a message has
  // changed or gone.
  const links = await vi.waitFor(async () => {
    const list = (await view())?.links
    if (list?.status === 'ready') return list.value
    throw new Error('the links are not read yet')
  })
  return { ask, getSnapshot, links, view }
}

it('lists what was shared, with one preview for the link that it shows', async () => {
  const net = await openNetwork()
  const { alice, bob } = await threeIn(net, 'privacy')
  const his = await openGroup(bob)
  alice.write('see https://a.example and https://b.example')
  await his.shows('see https://a.example and https://b.example')
  const { message } = await his.find('see https://a.example and https://b.example')
  const { ask, getSnapshot, links, view } = await openLinks(his)
  expect(links).toMatchObject([
    { url: 'https://a.example', messageId: message.id },
    { url: 'https://b.example', messageId: message.id },
  ])

  // The outcome is read from the view, not from the answer to the command. Both links stem from
  // one message, so the second leads to the same id.
  await ask({ action: 'locate', key: links[1].key })
  expect((await view())?.locate).toMatchObject({ status: 'found', messageId: message.id })
  await his.run({ action: 'delete-local', messageId: message.id })
  await ask({ action: 'locate', key: links[1].key })
  expect((await view())?.locate).toMatchObject({ status: 'missing' })
  // The media session depends on the chat it came from: once that is closed, its snapshots are
  // refused too.
  his.thread.close()
  await eventually(async () => expect(await getSnapshot()).toEqual(refused('ERR_STALE_SESSION')))
})

it('leads to a shared link whose message has left since the list was read', async () => {
  const net = await openNetwork()
  const [{ desk }, { desk: second }] = [await signedIn(net), await signedIn(net)]
  const alice = await found(desk, 'group')
  await join(alice, second, 'group')
  const hers = await openGroup(alice)
  // With the group's pushes cut, the message stays unsent while the list is read. Its link
  // therefore gets its key before the message leaves.
  const fault = net.faults.on({ push: true, group: alice.groupId }, 'cut')
  await hers.write('https://a.example')
  const { ask, links, view } = await openLinks(hers)
  fault.lift()
  await eventually(() => expect(alice.status()).toBe('sent'))

  await ask({ action: 'locate', key: links[0].key })
  // Looks the message up again after it was sent, so that the result is compared with the id that
  // the chat gives now.
  const { message } = await hers.find('https://a.example')
  expect((await view())?.locate).toMatchObject({ status: 'found', messageId: message.id })
})
