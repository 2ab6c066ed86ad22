/*
 * Compares the cost of busy groups with that of small groups, one-to-one chats or idle views,
 * always as a pair of `run` and `floor`. Three programs share one network: one shows the members
 * of a large group, one has such a group without showing it, and the third serves for typing,
 * opening and searching. Large amounts of messages and members are put straight into the state,
 * while the measured actions go through the clients or the core as in use. The last comparison
 * replaces the conversations of the first two programs, so it has to stay behind those that need
 * them.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageStateOf } from '@quorl/app-core/api'
import type { ChatMessage } from '@quorl/app-core/domains/message'
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { createChatClient } from '../../src/bridge/chat/chat-client.ts'
import { unpackThread } from '../../src/bridge/chat/index.ts'
import { openTransport } from '../../src/bridge/clients/transport.ts'
import { createGroupsClients } from '../../src/bridge/groups/client.ts'
import type { GroupThreadSnapshot } from '../../src/bridge/groups/index.ts'
import type { BridgeResult } from '../../src/bridge/index.ts'
import { requireData } from '../../src/main/account/data/index.ts'
import { type BenchRow, compare } from '../../tools/bench/compare.ts'
import { openMeasured } from './measured.ts'

const LONG = 10_000
const PAGE = 300
const AUTHORS = 50
const [LARGE, SMALL] = [500, 25]
/** What one part tells in its turn, the next may tell on in another. */
const TURNS = 4

const hex = (value: number, length: number) => value.toString(16).padStart(length, '0')
/**
 * Counts from one, so member 0 gets the did that ends in 01. Authors and members with the same
 * index are thereby the same person.
 */
const didOf = (member: number) => `did:vq:${hex(member + 1, 32)}`

function given<T>(answer: BridgeResult<T>): T {
  if (answer.ok) return answer.value
  throw new Error(answer.error.code)
}

/** Somebody who owns a group of each kind, and has a chat with one other person. */
async function sitDown(net: ServiceNetwork) {
  const program = await openMeasured(net)
  const core = program.core()
  const session = program.owner.session()
  const { groups, accountDid: ownerDid } = requireData(program.findData, core, session)
  if (!groups) throw new Error('the account has no groups')
  await groups.ready()
  const { services } = groups
  const client = (channel: Parameters<typeof openTransport>[1]) =>
    openTransport(program.host, channel)
  const { groups: chats, management } = createGroupsClients(client, () => 'en')
  const direct = createChatClient(client('chat'), { available: true })
  const picture = { uploadGroupAvatarUri: async (uri: string) => uri, onAvatarFailure() {} }

  const scopeOf = (conversationId: string) => ({
    session: { account: session.account ?? '', generation: session.generation },
    conversationId,
  })

  /** Its messages are by that many people, in turns. */
  function fill(conversationId: string, count: number, authors: number, isPrivate = false): void {
    // With 50 authors, message 50 is by author 0 again, so neighbours in the list differ in
    // author. The number in the id goes on counting, which keeps ids unique although authors
    // repeat.
    const rows = Array.from({ length: count }, (_, index): ChatMessage => {
      const author = index % authors
      const key = hex(author + 1, 64)
      const ts = 1_700_000_000_000 + index
      // Messages in a private group carry the sender's signing key of 64 digits in place of a did.
      const by = isPrivate ? { senderSignPub: key } : { senderDid: didOf(author) }
      return { id: `${isPrivate ? key : hex(author + 1, 32)}:${index + 1}`, ts, ...by, ...TEXT }
    })
    // Replaces whatever the chat held, without going through the receiving of each message.
    messageStateOf(core).replace(conversationId, (chat) => ({ ...chat, messages: rows }))
  }

  return {
    fill,
    peer: (did: string) => core.messages.addConversation(did),

    async group(isPrivate: boolean): Promise<{ id: string; groupId: string }> {
      const groupId = groups.newGroupId()
      const form = { private: isPrivate, ownerDid, groupId, name: 'Friends', memberDids: [] }
      return { groupId, id: await groups.create(form, picture) }
    },

    /** Gives the account that many groups at once, and answers what changes something in one. */
    changingOneOf(count: number): () => void {
      const ids = Array.from({ length: count }, groups.newGroupId)
      const chat = { kind: 'group', name: 'Friends', did: '', messages: [], unread: 0 } as const
      // This drops every conversation the account had before. The groups are also entered in the
      // group service below, as the change that is measured is made there.
      messageStateOf(core).conversations = ids.map((id) => ({ ...chat, id, groupId: id }))
      for (const groupId of ids) {
        services.groups.upsertMyGroup({ groupId, role: 'member', joinedAt: 1 })
      }
      let until = 0 // long past: nobody is muted
      // Each call sets a value not used before, 1, then 2 and so on, so that none of them is a
      // repetition without effect.
      return () => services.groups.setMuteAllUntil(ids[0], ++until)
    },

    setMembers(groupId: string, count: number): void {
      // The first member serves as the pattern for the others and is kept in front. The count
      // includes it: 500 members are this one and 499 more, from `didOf(0)` to `didOf(498)`.
      const [own] = services.groups.getGroupMembers(groupId)
      const others = Array.from({ length: count - 1 }, (_, index) => ({
        ...own,
        memberRef: didOf(index),
        role: 'member' as const,
      }))
      services.groups.setGroupMembers(groupId, [own, ...others])
    },

    /** Writes in the group, and waits each time until the page has heard of it. */
    async typist(conversationId: string): Promise<() => Promise<void>> {
      const thread = given(await chats.chat(scopeOf(conversationId)))
      // Does nothing until the first key, since snapshots may arrive before anybody waits for one.
      let heard = (_: string) => {}
      await unpackThread<GroupThreadSnapshot>(thread).subscribe((change) => {
        if (change.kind === 'snapshot') heard(change.snapshot.data.composer.text)
      })
      await thread.getSnapshot()
      let keys = 0
      return async () => {
        const text = `key ${++keys}`
        const { promise, resolve } = Promise.withResolvers<void>()
        // The listener is in place before the command goes out, so a quick answer cannot be
        // missed. Comparing the whole text passes over snapshots that still show an earlier key.
        heard = (composer) => {
          if (composer === text) resolve()
        }
        // The answer to the command is not awaited: a key is finished when its text comes back in
        // a snapshot.
        void thread.execute({ requestId: text, command: { action: 'set-text', text } })
        await promise
      }
    },

    /** Until the page has the messages. */
    async open(conversationId: string, kind: 'direct' | 'group'): Promise<void> {
      const scope = scopeOf(conversationId)
      const { getSnapshot, close } =
        kind === 'group' ? given(await chats.chat(scope)) : given(await direct.open(scope))
      await getSnapshot()
      // Closing belongs to the measured work, and makes the next run open the chat anew.
      close()
    },

    /** Looks for a member, as each key behind an "@" does. */
    async searcher(conversationId: string): Promise<() => Promise<void>> {
      const scope = scopeOf(conversationId)
      // Opened for the mentions that follow and left open; the result is used only to stop on an
      // error.
      given(await chats.chat(scope))
      const { candidates } = given(await management.mentions(scope))
      let keys = 0
      // Everybody's name has these: both lists fill their first page.
      const press = () => candidates({ query: '0'.repeat(++keys % 3), cursor: null })
      return async () => void given(await press())
    },

    async showMembers(conversationId: string): Promise<void> {
      const members = management.members({ ...scopeOf(conversationId), view: undefined })
      // The listener ignores what it hears. It is there so that the member list has a subscriber
      // while messages arrive.
      await given(await members).subscribe(() => {})
    },

    /** Gets a message, and waits until all that hear of it have done their part. */
    receiver(): () => Promise<void> {
      // Index 500 lies beyond the members that `setMembers` makes up, so the sender is not one of
      // those shown.
      const peer = didOf(LARGE)
      const dev = peer.slice(-32)
      let seq = 0
      return async () => {
        const ts = 1_700_000_000_000 + ++seq
        // Time and sequence rise together, so each message is newer than the last.
        const order = { l: ts, c: 0, dev, seq }
        core.messages.appendIncomingMessage(peer, { id: `${dev}:${seq}`, text: 'hi', ts, order })
        for (let turn = 0; turn < TURNS; turn++) await nextTurn()
      }
    },

    close: program.close,
  }
}

const TEXT = { fromMe: false, text: 'see you tomorrow' }

/** What the people in a group cost beside one-to-one chats, and many beside few. */
export default async function groupChats(): Promise<BenchRow[]> {
  const net = await startServiceNetwork()
  // Before the others, so that they have settled down when it is their turn.
  const [shown, hidden] = [await sitDown(net), await sitDown(net)]
  for (const each of [shown, hidden]) {
    const group = await each.group(false)
    each.setMembers(group.groupId, LARGE)
    // Both accounts get the same group of 500, and differ only in whether somebody is subscribed
    // to its members.
    if (each === shown) await each.showMembers(group.id)
  }
  const desk = await sitDown(net)
  const rows: BenchRow[] = []

  const [long, short] = [await desk.group(true), await desk.group(true)]
  // The long group has 10,000 messages by 50 keys, and the short one a single message, so the pair
  // shows whether a key's cost grows with the history.
  desk.fill(long.id, LONG, AUTHORS, true)
  desk.fill(short.id, 1, 1, true)
  rows.push(
    await compare({
      measured: 'a key in a privacy group of 10,000 messages, beside one of 1',
      noticed: 'typing and sending',
      target: 1.5,
      run: await desk.typist(long.id),
      floor: await desk.typist(short.id),
    }),
  )

  const [crowd, peer] = [await desk.group(false), desk.peer(didOf(0))]
  // Both chats hold 300 messages; what differs is 50 authors against one, and the kind of chat.
  desk.fill(crowd.id, PAGE, AUTHORS)
  desk.fill(peer, PAGE, 1)
  rows.push(
    await compare({
      measured: 'opening a group of 50 authors, beside a one-to-one chat of as many messages',
      noticed: 'going through chats',
      target: 2,
      run: () => desk.open(crowd.id, 'group'),
      floor: () => desk.open(peer, 'direct'),
    }),
  )

  rows.push(
    await compare({
      measured: 'a message that comes while 500 members are shown, beside none shown',
      noticed: 'lively chats',
      target: 1.5,
      run: shown.receiver(),
      floor: hidden.receiver(),
    }),
  )

  const [large, small] = [await desk.group(false), await desk.group(false)]
  const [many, few] = [await desk.searcher(large.id), await desk.searcher(small.id)]
  // The members are set after both searches have been opened, so the open searches have to cope
  // with a group that has grown since.
  desk.setMembers(large.groupId, LARGE)
  desk.setMembers(small.groupId, SMALL)
  rows.push(
    await compare({
      measured: 'a key behind "@" in a group of 500, beside one of 25',
      noticed: 'typing and sending',
      target: 3,
      run: many,
      floor: few,
    }),
  )

  rows.push(
    await compare({
      measured: 'a change in one of 500 groups, beside one of 25',
      noticed: 'lively chats',
      target: 30,
      run: hidden.changingOneOf(LARGE),
      floor: shown.changingOneOf(SMALL),
    }),
  )
  // The programs go first, while the network they are connected to is still there.
  for (const each of [desk, shown, hidden]) await each.close()
  await net.close()
  return rows
}
