/*
 * Plays chats, the visible conversation and the files of a chat. `open` makes a thread from the
 * history that a test put into `histories`, and the test finds it again with `thread`. A command
 * goes through `execute`: it is noted, may be refused, and is then turned by `run` into changes
 * that are published in one go with its entry in `operations`. Picking, dropping and saving files
 * answer as if the user had cancelled.
 */
import type {
  ChatClient,
  ChatMessageView,
  ChatScope,
  ChatThreadHandle,
  ForwardTarget,
  MessagesClient,
  ThreadCommand,
  ThreadSnapshot,
} from '../../bridge/chat/index.ts'
import type { GroupCommand, GroupThreadSnapshot } from '../../bridge/groups/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import type { ChatFilesClient } from '../../bridge/media/index.ts'
import { fakeQuery } from './fake-query.ts'

const PAGE = 30
const MOST_OPERATIONS = 256

export const fakeMessage = (message: Partial<ChatMessageView> & { text?: string }) => {
  // `text` is a short way to the body and no field of a message. A `body` given in full wins over
  // it, since `rest` comes last.
  const { text = '', ...rest } = message
  const whole: ChatMessageView = {
    id: '1',
    timestamp: new Date(2026, 2, 1, 9, 5).getTime(),
    fromMe: false,
    status: null,
    body: { kind: 'text', text },
    reactions: [],
    actions: [],
    ...rest,
  }
  return whole
}

interface FakeHistory {
  readonly messages: readonly ChatMessageView[]
  /** How many of them are there when the chat opens. */
  readonly loaded?: number
}

/** Drafts may name somebody, as in a group. */
type Snapshot = ThreadSnapshot & Pick<GroupThreadSnapshot, 'composerMentions'>

/** A conversation of the program behind the page. It does what it is told, unless a test refuses. */
function fakeThread(
  scope: ChatScope,
  { messages: history, loaded = PAGE }: FakeHistory,
  onDraft: (text: string) => void,
) {
  const commands: (ThreadCommand | GroupCommand)[] = []
  // With 45 messages, 30 shown give 'before 30' and 60 give null. Nothing here parses the text:
  // 'load-older' counts what is shown.
  const cursorOf = (count: number) => (count < history.length ? `before ${count}` : null)
  const query = fakeQuery<Snapshot>(scope.session, {
    header: { conversationId: scope.conversationId, presence: 'unknown', name: '韩梅梅' },
    messages: { status: 'ready', value: history.slice(-loaded) },
    olderCursor: cursorOf(loaded),
    composer: { mode: 'text', text: '' },
    selection: { active: false, ids: [], confirmingDelete: false },
    forward: { status: 'closed' },
    operations: {},
    attachments: { status: 'closed' },
    downloads: {},
    viewer: { status: 'closed' },
  })

  const messages = () => {
    // A test may publish a list that isn't ready; commands then work on an empty one.
    const { messages } = query.get()
    return messages.status === 'ready' ? messages.value : []
  }
  const show = (value: readonly ChatMessageView[]) => ({ status: 'ready', value }) as const
  const without = (ids: readonly string[]) => {
    const gone = new Set(ids)
    return show(messages().filter(({ id }) => !gone.has(id)))
  }
  const select = (ids: readonly string[], active = true, confirmingDelete = false) => ({
    selection: { active, ids, confirmingDelete },
  })

  // Gives only the fields that change, and `execute` publishes them. Reads the state first, so
  // 'confirm-delete' still has the ids that it clears.
  function run(command: ThreadCommand | GroupCommand, requestId: string): Partial<Snapshot> {
    const { composer, selection } = query.get()
    switch (command.action) {
      case 'set-text':
        onDraft(command.text)
        // `undefined` must be spelled out: the changes are spread over the old snapshot, and
        // mentions left out here would survive.
        return { composer: { ...composer, text: command.text }, composerMentions: undefined }
      case 'set-group-text': {
        const { text } = command
        const composerMentions = command.mentions.map((mention) => ({
          ...mention,
          label: text.slice(mention.start, mention.end),
        }))
        return { composer: { ...composer, text }, composerMentions }
      }
      case 'cancel-composer':
        // Keeps what was typed, but drops whatever else the composer held.
        return { composer: { mode: 'text', text: composer.text } }
      case 'submit-composer': {
        const { text } = composer
        // The request's id becomes the message's id, so a test that knows one finds the other. The
        // time is replaced below because `fakeMessage` gives a fixed one.
        const own = fakeMessage({ id: requestId, text, fromMe: true, status: 'sent' })
        return {
          composer: { mode: 'text', text: '' },
          composerMentions: undefined,
          messages: show([...messages(), { ...own, timestamp: Date.now() }]),
          lastComposerSendRequestId: requestId,
        }
      }
      case 'load-older': {
        // With 45 messages and 30 shown, `count` is 60: the slice gives all 45 and the cursor
        // becomes null.
        const count = messages().length + PAGE
        return { messages: show(history.slice(-count)), olderCursor: cursorOf(count) }
      }
      case 'retry-message':
        return {
          messages: show(
            messages().map((message) =>
              message.id === command.messageId ? { ...message, status: 'sending' } : message,
            ),
          ),
        }
      case 'delete-local':
        return { messages: without([command.messageId]) }
      case 'select':
        return select(command.messageIds)
      case 'cancel-selection':
        return select([], false)
      case 'request-delete':
        return select(selection.ids, true, true)
      case 'cancel-delete':
        return select(selection.ids)
      case 'confirm-delete':
        return { messages: without(selection.ids), ...select([], false) }
      // Other commands change nothing but are accepted all the same, and recorded as succeeded.
      default:
        return {}
    }
  }

  const thread = {
    query,
    messages,
    commands,
    /** Where messages can be forwarded to. */
    targets: { recent: [] as ForwardTarget[], contacts: [] as ForwardTarget[] },
    isClosed: false,
    /** Gives the code with which a command is answered instead of being run. It may take its time. */
    refuse: (_: ThreadCommand): ErrorCode | undefined | Promise<ErrorCode | undefined> => undefined,
    change: (changes: Partial<Snapshot>) => query.publish({ ...query.get(), ...changes }),
    add: (...more: ChatMessageView[]) =>
      thread.change({ messages: show([...messages(), ...more]) }),
  }

  const handle: ChatThreadHandle = {
    scope,
    getSnapshot: query.getSnapshot,
    subscribe: query.subscribe,
    async execute({ requestId, command }) {
      commands.push(command)
      // A closed thread doesn't ask `refuse`. While the answer is awaited, this command publishes
      // nothing; `run` works on the state as it is afterwards.
      const code = thread.isClosed ? 'ERR_STALE_SESSION' : await thread.refuse(command)
      if (code) return { ok: false, error: { code } }
      // `slice(-255)` leaves room for the new entry, which makes 256. The oldest go first, as long
      // as the ids aren't plain integers, which objects sort to the front.
      const kept = Object.entries(query.get().operations).slice(1 - MOST_OPERATIONS)
      const operations = Object.fromEntries([...kept, [requestId, { status: 'succeeded' }]])
      thread.change({ ...run(command, requestId), operations })
      return { ok: true, value: { outcome: 'accepted', requestId } }
    },
    async targets({ source, query }) {
      // An empty term is part of any name, so it gives the whole list.
      const term = query.trim().toLowerCase()
      const items = thread.targets[source].filter(({ name }) => name.toLowerCase().includes(term))
      return { ok: true, value: { items, nextCursor: null } }
    },
    close() {
      thread.isClosed = true
    },
  }
  // Adds to the same object instead of copying it: the handle reads `isClosed` and `refuse` from
  // `thread`, and a test that replaces `refuse` has to reach that one.
  return Object.assign(thread, { handle })
}

const PHRASES = [
  '好的',
  '明天见',
  '周五一起吃饭吗？',
  '我刚下班，正在地铁上，大概半小时后到家。',
  'ok',
]

/** As much of a chat as is asked for, with somebody who likes to talk. */
export const fakeHistory = (count: number): ChatMessageView[] =>
  Array.from({ length: count }, (_, index) => {
    // Messages 0, 3, 6 and so on are the user's.
    const fromMe = index % 3 === 0
    // Ten minutes lie between messages, and the last is ten minutes before 9:05: twelve of them
    // run from 7:05 to 8:55.
    return fakeMessage({
      id: `m${index}`,
      text: `${PHRASES[index % PHRASES.length]} ${index}`,
      timestamp: new Date(2026, 2, 1, 9, 5).getTime() + (index - count) * 600_000,
      fromMe,
      status: fromMe ? 'read' : null,
    })
  })

/** Every fifth message answers one, has reactions and a card, and the user may do all with each. */
export const livelyHistory = (count: number): ChatMessageView[] =>
  fakeHistory(count).map((message, index) => ({
    ...message,
    actions: ['delete-local', 'reply', 'copy', 'forward', 'select', 'react'],
    ...(index % 5 === 0 && {
      reactions: [{ emoji: '👍', count: 2, mine: true }],
      reply: { messageId: 'm0', author: '你', summary: PHRASES[2], available: true },
      linkPreview: { url: 'https://example.org/', title: 'Example', description: PHRASES[3] },
    }),
  }))

export function fakeChat(
  session: DesktopSession,
  onDraft: (conversationId: string, text: string) => void,
) {
  const threads = new Map<string, ReturnType<typeof fakeThread>>()
  const histories = new Map<string, FakeHistory>()
  const visible: (string | null)[] = []

  const client: ChatClient = {
    capability: { available: true },
    async open(scope) {
      // Twelve are fewer than a page, so such a chat has nothing older to load.
      const history = histories.get(scope.conversationId) ?? { messages: fakeHistory(12) }
      const thread = fakeThread({ ...scope, session }, history, (text) =>
        onDraft(scope.conversationId, text),
      )
      // Opening a chat again makes a fresh thread from its history and replaces the old one here.
      threads.set(scope.conversationId, thread)
      return { ok: true, value: thread.handle }
    },
  }
  const messages: Pick<MessagesClient, 'setVisibleConversation'> = {
    async setVisibleConversation(conversationId) {
      visible.push(conversationId)
      return { ok: true, value: undefined }
    },
  }

  const openedLinks: string[] = []
  const done = async () => ({ ok: true, value: undefined }) as const
  const cancelled = async () => ({ ok: true, value: { kind: 'cancelled' } }) as const
  const files: ChatFilesClient = {
    pick: cancelled,
    paste: async () => ({ ok: true, value: { kind: 'empty' } }),
    drop: cancelled,
    release: done,
    preview: async () => ({ ok: true, value: { status: 'unsupported' } }),
    closePreview: done,
    saveAs: async () => ({ ok: true, value: { cancelled: true } }),
    openFile: done,
    revealFile: done,
    copyText: done,
    async openLink({ url }) {
      openedLinks.push(url)
      return done()
    },
    onDrop: () => () => {},
  }

  function thread(conversationId = '1') {
    const opened = threads.get(conversationId)
    // Fails here, with the id, rather than later on something undefined.
    if (!opened) throw new Error(`Chat ${conversationId} was never opened`)
    return opened
  }

  return { client, messages, files, openedLinks, thread, histories, visible }
}
