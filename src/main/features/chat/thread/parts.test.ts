/*
 * Tries out what a thread takes from outside: further features, another message body and changes
 * to the kind of conversation. openWith opens a thread on a headless chat with such additions,
 * subscribes to it and hands back helpers that run commands and read the snapshot. The cases
 * follow commands through the thread and check who answers them, how long ones end, which message
 * records are renewed and when features are closed. Where a case closes the thread or ends its
 * conversation, it does so late, since the thread refuses requests from then on.
 */
import { parseReply } from '@quorl/app-core/domains/message'
import { frameMention, parseMention } from '@quorl/app-core/domains/message/chat/wire'
import { expect, it, vi } from 'vitest'
import { alone, eventually, refused } from '../../../../../test/headless/chats.ts'
import {
  CHAT_COMMANDS,
  type ThreadCommand,
  type ThreadSnapshot,
} from '../../../../bridge/chat/index.ts'
import type { SnapshotChange } from '../../../../bridge/index.ts'
import type { ShellWindow } from '../../../../shell/index.ts'
import type { MessageName } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { createProductWindow } from '../../../ipc/index.ts'
import { createThreadParts } from '../../../start/thread-parts.ts'
import { createForwarding } from '../../forward/index.ts'
import { openThread } from './chat-thread.ts'
import type { CreateMessageBody } from './message-body.ts'
import type { CreateThreadFeature } from './thread-feature.ts'
import { directThread, type ThreadKind } from './thread-kind.ts'
import type { ChatThreadOptions } from './thread-options.ts'

vi.setConfig({ testTimeout: 60_000 })

interface Additions {
  readonly features?: readonly CreateThreadFeature[]
  /**
   * Takes the place of the contact body, and so is tried where that one would have been.
   */
  readonly body?: CreateMessageBody
  readonly kind?: Partial<ThreadKind<ThreadSnapshot, ThreadCommand>>
}

/** A chat that can do, or show, something more. */
async function openWith({ features = [], body, kind }: Additions) {
  // The cases below count on the first of the three messages being 'text 1' and the second 'text
  // 2', in the order of `ids`.
  const { desk, chat, ids } = await alone(3)
  const { scope } = chat.thread
  const parts = createThreadParts(desk.chatFiles)
  const shown = desk.window as unknown as ShellWindow
  // The usual forwarding is left out, so that a case can answer 'begin-forward' with a feature of
  // its own.
  const options: ChatThreadOptions = {
    core: desk.core(),
    data: desk.data(),
    scope,
    window: { id: 1, controller: createProductWindow(shown, 'linux', () => 'minimize') },
    parts: {
      features: [...features, ...parts.features.filter((own) => own !== createForwarding)],
      bodies: body ? { ...parts.bodies, contact: body } : parts.bodies,
    },
    assertCurrent: () => desk.owner.assertSession(scope.session),
    copyText: async () => {},
  }
  const thread = openThread(options, { ...directThread, ...kind })
  const changes: SnapshotChange<ThreadSnapshot>[] = []
  await thread.subscribe((change) => changes.push(change))

  async function view(): Promise<ThreadSnapshot> {
    const answer = await thread.getSnapshot()
    // Throws on a refusal, so a case that expects one has to call `thread.getSnapshot` itself.
    if (!answer.ok) throw new Error(answer.error.code)
    return answer.value.data
  }
  async function rows() {
    const { messages } = await view()
    // The array is passed on without a copy, which lets a case check that the list itself was
    // kept.
    return messages.status === 'ready' ? messages.value : []
  }
  // The action serves as the request id by default. A repeated id gets the earlier answer again,
  // so a case that runs one action twice must give ids of its own.
  const run = (command: ThreadCommand, requestId: string = command.action) =>
    thread.execute({ requestId, command })

  return { desk, thread, changes, ids, view, rows, run }
}

it('has one answer to each command, and none to what nobody can ask for', async () => {
  const feature = vi.fn<CreateThreadFeature>(() => ({}))
  const { desk } = await openWith({ features: [feature] })
  // The ports that the thread gave to the mock are used to create each built-in feature once more,
  // only to read the names of its commands.
  const [thread] = feature.mock.calls[0]
  const answered = createThreadParts(desk.chatFiles).features.flatMap((create) => {
    const { commands = {}, close } = create(thread)
    close?.()
    return Object.keys(commands)
  })
  // The sorted lists are compared in full, so a command that two features answer fails just like
  // one that none answers. 'set-group-text' is added by hand because it is answered without being
  // a key of CHAT_COMMANDS.
  expect(answered.sort()).toEqual([...Object.keys(CHAT_COMMANDS), 'set-group-text'].sort())
})

it('takes a feature with its commands, its piece of the snapshot and its targets', async () => {
  const close = vi.fn()
  const page = { items: [], nextCursor: null }
  const feature: CreateThreadFeature = ({ getMessage, run, notify }) => {
    let messageIds: readonly MessageName[] = []
    return {
      commands: {
        'begin-forward'(command) {
          // The result is not used. The calls come before the assignment, so if one throws, the
          // earlier choice stays.
          for (const id of command.messageIds) getMessage(id, 'forward')
          messageIds = command.messageIds
        },
        'close-forward'(_, requestId) {
          messageIds = []
          // Runs a command that another feature answers, under the same request id; the empty
          // selection at the end of the case shows that it got there.
          run({ action: 'cancel-selection' }, requestId)
          notify()
        },
      },
      view: () => ({
        forward: messageIds.length > 0 ? { status: 'choosing', messageIds } : { status: 'closed' },
      }),
      targets: () => page,
      close,
    }
  }
  const { thread, changes, ids, view, run } = await openWith({ features: [feature] })
  await run({ action: 'select', messageIds: ids })
  await run({ action: 'begin-forward', messageIds: ids })
  const choosing = { forward: { status: 'choosing', messageIds: ids }, selection: { active: true } }
  await eventually(() => expect(changes.at(-1)).toMatchObject({ snapshot: { data: choosing } }))
  expect(await thread.targets({ source: 'recent', query: '', cursor: null })).toMatchObject({
    value: page,
  })
  await run({ action: 'close-forward' })
  expect(await view()).toMatchObject({ forward: { status: 'closed' }, selection: { ids: [] } })
  thread.close()
  // The second call must not reach the feature again.
  thread.close()
  expect(close).toHaveBeenCalledTimes(1)
})

it('answers a long command at its end, while others are taken', async () => {
  // The case holds the uploads open and settles them itself, so it decides when each long command
  // ends.
  const uploads: PromiseWithResolvers<void>[] = []
  const { view, run } = await openWith({
    features: [
      () => ({
        commands: {
          'submit-attachments'() {
            const upload = Promise.withResolvers<void>()
            uploads.push(upload)
            return upload.promise
          },
        },
      }),
    ],
  })
  const submit = (requestId: string) => run({ action: 'submit-attachments' }, requestId)
  // Three submissions with two request ids: the second 'a' joins the first, so `uploads[0]`
  // belongs to 'a' and `uploads[1]` to 'b'.
  const answers = [submit('a'), submit('a'), submit('b')]
  // Awaited while both uploads are still open; it would never return if a long command held up the
  // others.
  expect(await run({ action: 'set-text', text: 'meanwhile' })).toMatchObject({ ok: true })
  expect(await view()).toMatchObject({
    composer: { text: 'meanwhile' },
    operations: { a: { status: 'pending' }, b: { status: 'pending' } },
  })

  uploads[0].reject(new DesktopSessionError('ERR_DISK_FULL'))
  uploads[1].resolve()
  const full = refused('ERR_DISK_FULL')
  expect(await Promise.all(answers)).toMatchObject([full, full, { ok: true }])
  // The failure is kept under its request id: asking again gives the same answer and starts no
  // third upload.
  expect(await submit('a')).toEqual(full)
  expect(uploads).toHaveLength(2)
})

it('lets a feature tell of the window at once, and go on with what it sends after the chat', async () => {
  const maySend = vi.fn()
  let send = () => {}
  const { desk, thread, changes, run } = await openWith({
    kind: { maySend },
    features: [
      (ports) => {
        // Keeps the port beyond the life of the thread, as a feature does that is still sending
        // when the chat is closed.
        send = ports.maySend
        // Subscribes during creation, so `notify` has to work even if the controller calls it
        // before openThread has returned.
        ports.window.controller.subscribe(ports.notify)
        return {}
      },
    ],
  })
  await eventually(() => expect(changes.at(-1)).toMatchObject({ kind: 'snapshot' }))
  thread.close()
  expect(await run({ action: 'cancel-composer' })).toEqual(refused('ERR_STALE_SESSION'))
  send()
  await desk.owner.switchAccount(null)
  expect(send).toThrow('ERR_STALE_SESSION')
  // The send after closing reached the kind, while the one after the switch of accounts was
  // refused before the kind was asked.
  expect(maySend).toHaveBeenCalledTimes(1)
})

it('lets go of its features when one of them cannot begin', async () => {
  const close = vi.fn()
  let isFirst = true
  // Serves as both features: the first call begins normally and the second throws.
  function feature() {
    if (!isFirst) throw new DesktopSessionError('ERR_WINDOW_CLOSED')
    isFirst = false
    return { close }
  }
  await expect(openWith({ features: [feature, feature] })).rejects.toThrow('ERR_WINDOW_CLOSED')
  // Only the feature that had begun has something to close.
  expect(close).toHaveBeenCalledTimes(1)
})

it('renews a message when its body says so, and no other', async () => {
  let avatarUrl = 'first'
  const released: string[] = []
  const body: CreateMessageBody = () => (row, content) => {
    // Answers for the second message alone; the other rows fall through to the remaining bodies.
    if (content.summary !== 'text 2') return undefined
    // Fixes the value at the time of projection. `isStale` compares it with the current one, and
    // `release` records which version was let go.
    const shown = avatarUrl
    return {
      body: { kind: 'contact', did: row.id, name: 'Carol', avatarUrl: shown },
      isStale: () => avatarUrl !== shown,
      release: () => released.push(shown),
    }
  }
  const { thread, ids, rows, run } = await openWith({ body })
  const before = await rows()
  expect(before[1].body).toMatchObject({ kind: 'contact', avatarUrl: 'first' })
  await run({ action: 'set-text', text: 'a key' })
  // Typing changes no row, so even the array has to be the same object.
  expect(await rows()).toBe(before)

  avatarUrl = 'second'
  // Nobody announces the new picture: asking for the snapshot is enough to find the stale body.
  const after = await rows()
  expect(after[1].body).toMatchObject({ avatarUrl: 'second' })
  expect([after[0] === before[0], after[2] === before[2]]).toEqual([true, true])
  expect(released).toEqual(['first'])

  await run({ action: 'delete-local', messageId: ids[0] })
  // Without the first message the list is new, but the second one's record moves to place 0 as the
  // same object.
  expect((await rows())[0]).toBe(after[1])
  thread.close()
  expect(released).toEqual(['first', 'second'])
})

it('keeps with a draft whom it names, and sends that with the text alone', async () => {
  const kind: Additions['kind'] = {
    mentions: {
      encode: ({ mentions }) => mentions.map(({ key }) => key),
      frame: (text, saved) =>
        frameMention(
          text,
          saved.map((did) => ({ did, start: 0, end: 2 })),
        ),
      moved: (saved) => saved,
    },
    // Turns the plain command into the one that carries mentions, so each text set in this case
    // names carol.
    translate(command) {
      if (command.action !== 'set-text') return command
      const mentions = [{ key: 'carol', start: 0, end: 1 }]
      return { action: 'set-group-text', text: command.text, mentions }
    },
  }
  const { desk, thread, ids, run } = await openWith({ kind })
  const steps: ThreadCommand[] = [
    { action: 'set-text', text: '@c ' },
    { action: 'begin-reply', messageId: ids[0] },
    { action: 'cancel-composer' },
    { action: 'submit-composer' },
    { action: 'begin-reply', messageId: ids[0] },
    { action: 'set-text', text: '@c ' },
    { action: 'submit-composer' },
  ]
  for (const [index, step] of steps.entries()) {
    // The index is the request id, since three of the actions occur twice.
    expect(await run(step, `${index}`)).toMatchObject({ ok: true })
  }
  const { conversationId } = thread.scope
  // The last two messages are the two submissions in the order in which they were sent.
  const [text, answer] =
    desk.core().messages.getConversation(conversationId)?.messages.slice(-2) ?? []
  expect(parseMention(text.text)?.mentions).toEqual([{ did: 'carol', start: 0, end: 2 }])
  expect(parseReply(answer.text)?.text).toBe('@c')
})

it('leaves to the kind of the conversation what is shown, who may write, and when it ends', async () => {
  const hidden = 'text 1'
  const kind: Additions['kind'] = {
    endsWithConversation: true,
    isShown: ({ text }) => text !== hidden,
    maySend() {
      throw new DesktopSessionError('ERR_GROUP_MUTED')
    },
    // Cuts the first character off each message id. The ids below carry a dot in front, so they
    // are found only if the translated command is the one carried out.
    translate: (command) =>
      'messageId' in command ? { ...command, messageId: command.messageId.slice(1) } : command,
    project: (snapshot) => ({ ...snapshot, header: { ...snapshot.header, name: 'Kind' } }),
  }
  const { desk, thread, changes, ids, view, rows, run } = await openWith({ kind })
  expect((await view()).header.name).toBe('Kind')
  expect((await rows()).map(({ id }) => id)).toEqual(ids.slice(1))
  const reply = (messageId: string) => run({ action: 'begin-reply', messageId }, messageId)
  // The message exists, but one that the kind does not show cannot be replied to.
  expect(await reply(`.${ids[0]}`)).toEqual(refused('ERR_MESSAGE_NOT_FOUND'))
  expect(await reply(`.${ids[1]}`)).toMatchObject({ ok: true })
  expect(await view()).toMatchObject({ composer: { mode: 'reply', target: { messageId: ids[1] } } })

  await run({ action: 'set-text', text: 'yes' })
  const muted = refused('ERR_GROUP_MUTED')
  expect(await run({ action: 'submit-composer' })).toEqual(muted)
  const reaction = { action: 'set-reaction', messageId: `.${ids[1]}`, emoji: '👍' } as const
  // A reaction asks `maySend` just as a submitted text does.
  expect(await run({ ...reaction, selected: true })).toEqual(muted)

  const { conversationId } = thread.scope
  await desk.conversations.perform({ session: desk.session(), conversationId, action: 'hide' })
  // Hiding the conversation ends the thread because of `endsWithConversation`: subscribers get a
  // last 'invalidated', and snapshots are refused from then on.
  await eventually(() => expect(changes.at(-1)).toEqual({ kind: 'invalidated' }))
  expect(await thread.getSnapshot()).toEqual(refused('ERR_STALE_SESSION'))
})
