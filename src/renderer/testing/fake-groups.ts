/*
 * Dresses the threads of the made-up chat program as group threads, and adds shared media and
 * mentions that a test can steer. The snapshots from open and view pass through toGroup, which
 * swaps the header, gives the messages authors and lays the test's own changes on top. Messages
 * stay with the chat program; what is kept here are those changes, one media query shared by the
 * media handles, and the fields of the returned object. The closures read these fields when they
 * are called, so a test may assign to them at any time.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type { ChatMessageView, ChatScope, ThreadSnapshot } from '../../bridge/chat/index.ts'
import type {
  GroupAuthor,
  GroupManagementClient,
  GroupMediaCommand,
  GroupMediaHandle,
  GroupMediaSnapshot,
  GroupsClient,
  GroupThreadEntry,
  GroupThreadSnapshot,
  MentionCandidate,
} from '../../bridge/groups/index.ts'
import type { DesktopSession, FlowSnapshot, SnapshotChange } from '../../bridge/index.ts'
import type { fakeChat } from './fake-chat.ts'
import { fakeQuery } from './fake-query.ts'

/**
 * The index into NAMES and CODES comes from writerOf, which yields 0, 1 or 2, so both lists need
 * three entries.
 */
const NAMES = ['陈刚', 'Åsa Lindqvist', '一个名字长得在哪里都放不下的人，真的非常非常长']
const CODES = ['k3f7a', 'qm2xz', 'b5tde']

const PICTURES = (['headerGroupAvatar', 'groupInfoAvatar', 'headerPrivacyAvatar'] as const).map(
  (name) => shellAsset(name).src,
)
/**
 * The remainder lets callers pass indices past the end: the last shared item of the second month
 * asks for 1 + 4 = 5 and gets picture 2.
 */
const pictureOf = (writer: number) => PICTURES[writer % PICTURES.length]

/** Two in a row are by the same one. */
const writerOf = ({ id }: ChatMessageView) => Math.floor(Number(id.replace(/\D/g, '')) / 2) % 3

type Kind = 'group' | 'privacy'

/**
 * Own messages take a fixed name or code and picture 2, whatever their id. The others are derived
 * from the id: 6 gives floor(6 / 2) % 3 = 0, so 陈刚 in a group or k3f7a in a privacy group, both
 * with picture 0. An id without digits counts as 0.
 */
function authorOf(kind: Kind, message: ChatMessageView): GroupAuthor {
  const { fromMe } = message
  const writer = fromMe ? 0 : writerOf(message)
  const avatarUrl = pictureOf(fromMe ? 2 : writer)
  return kind === 'group'
    ? { kind: 'member', showAvatar: !fromMe, name: fromMe ? '我' : NAMES[writer], avatarUrl }
    : { kind: 'anonymous', showAvatar: true, code: fromMe ? 'w4me2' : CODES[writer], avatarUrl }
}

/**
 * Takes the kind first, so that the function it returns can be handed straight to map.
 */
const rowOf =
  (kind: Kind) =>
  (message: ChatMessageView): GroupThreadEntry => {
    const { id, timestamp, body, reactions } = message
    // A message that can't be decrypted stands in for a system line: it keeps its id and time, but
    // loses its author and body.
    if (body.kind === 'undecryptable') {
      return { kind: 'system', id, timestamp, text: '陈刚 加入了群聊' }
    }
    const author = authorOf(kind, message)
    // The author of the message is also named as the one participant of each of its reactions, so
    // a reaction with a count of 2 still lists one person.
    const people = reactions.map(({ emoji, mine }) => [emoji, [{ author, mine }]])
    return {
      kind: 'message',
      author,
      senderKey: message.fromMe ? 'self' : `sender ${writerOf(message)}`,
      reactionParticipants: Object.fromEntries(people),
      message,
    }
  }

const PEOPLE: readonly MentionCandidate[] = NAMES.map((name, index) => ({
  kind: 'member',
  key: `key of ${name}`,
  name,
  avatarUrl: pictureOf(index),
}))

/**
 * The item keys contain the month, because message and asset ids m0 to m4 come up in both months.
 * In each month item 1 is a video of 65 seconds and item 3 has no thumbnail. The file sizes shrink
 * by a factor of eight: 2 MiB, 256 KiB, 32 KiB, 4 KiB. File times count back a day each from when
 * the module was loaded.
 */
const SHARED: GroupMediaSnapshot = {
  tab: 'media',
  media: {
    status: 'ready',
    value: ['2026-03', '2025-12'].map((month, place) => ({
      month,
      items: Array.from({ length: 5 }, (_, index) => ({
        key: `${month} ${index}`,
        messageId: `m${index}`,
        assetId: `m${index}/0`,
        sentAt: 0,
        thumbnailUrl: index === 3 ? undefined : pictureOf(place + index),
        mediaType: index === 1 ? ('video' as const) : ('image' as const),
        durationMs: index === 1 ? 65_000 : undefined,
      })),
    })),
  },
  files: {
    status: 'ready',
    value: ['行程安排.docx', 'trail-map.pdf', `${'很长的文件名'.repeat(12)}.tar.gz`, 'README'].map(
      (name, index) => ({
        key: name,
        messageId: `m${index}`,
        assetId: `m${index}/0`,
        sentAt: Date.now() - index * 86_400_000,
        name,
        size: 2_097_152 >> (index * 3),
        sender: NAMES[index % 3],
      }),
    ),
  },
  links: {
    status: 'ready',
    value: [
      {
        key: '1',
        messageId: 'm1',
        url: 'https://www.example.org/trails/west',
        title: '西山步道：从山门到观景台',
        summary: '全程九公里，沿途有三处补给点。',
        sentAt: 0,
      },
      { key: '2', messageId: 'm2', url: 'https://example.org/', sentAt: 0 },
    ],
  },
  locate: { status: 'idle' },
}

/** Groups whose chats are those of the made-up program, written by several people. */
export function fakeGroups(session: DesktopSession, chat: ReturnType<typeof fakeChat>) {
  // Laid over each group that toGroup builds, not just over the one named in change.
  let looks: Partial<GroupThreadSnapshot> = {}

  // Builds a new group at each call and leaves the thread's snapshot as it was. The session and
  // revision pass through, so a listener sees the same revisions as in the chat.
  function toGroup({ data, ...rest }: FlowSnapshot<ThreadSnapshot>) {
    const { header, messages } = data
    // The conversation id alone decides the kind: 5 is the privacy group, any other id an ordinary
    // one.
    const kind = header.conversationId === '5' ? ('privacy' as const) : ('group' as const)
    // The order of the spreads matters. The thread's data comes first, so that the group header
    // and the rows replace its own; looks comes last, so that a test can override even those.
    // Messages that are not ready are passed on as they are, since they have no list to map.
    const group: GroupThreadSnapshot = {
      ...data,
      header: {
        conversationId: header.conversationId,
        groupId: (kind === 'group' ? '5f0c1ab2' : '09ab34de').repeat(4),
        kind,
        name: kind === 'group' ? '周末徒步小分队与他们的朋友们' : '匿名树洞',
        memberCount: { status: 'ready', value: 12 },
        role: 'owner',
      },
      messages:
        messages.status === 'ready'
          ? { status: 'ready', value: messages.value.map(rowOf(kind)) }
          : messages,
      sendPermission: { allowed: true },
      ...looks,
    }
    return { ...rest, data: group }
  }

  // Opens the underlying chat and replaces the two members that hand out snapshots. The rest of
  // the handle goes on unchanged, so commands reach the chat program directly.
  const open: GroupsClient['chat'] = async (scope: ChatScope) => {
    const opened = await chat.client.open(scope)
    if (!opened.ok) return opened
    const { getSnapshot, subscribe, ...handle } = opened.value
    return {
      ok: true,
      value: {
        ...(handle as Omit<GroupThreadHandle, 'getSnapshot' | 'subscribe'>),
        async getSnapshot() {
          const answer = await getSnapshot()
          return answer.ok ? { ok: true, value: toGroup(answer.value) } : answer
        },
        // Only changes of kind snapshot carry a thread to convert; the others reach the listener
        // untouched.
        subscribe: (listener: (change: SnapshotChange<GroupThreadSnapshot>) => void) =>
          subscribe((change) =>
            listener(
              change.kind === 'snapshot'
                ? { ...change, snapshot: toGroup(change.snapshot) }
                : change,
            ),
          ),
      },
    }
  }

  // Made once per fakeGroups, so a tab set or a message located through one media handle shows in
  // the others too.
  const shared = fakeQuery<GroupMediaSnapshot>(session, SHARED)
  const media: GroupManagementClient['media'] = async (scope) => {
    const handle: GroupMediaHandle = {
      scope,
      getSnapshot: shared.getSnapshot,
      subscribe: shared.subscribe,
      // Publishes before it returns, so subscribers have the new state by the time the caller gets
      // its answer. Commands other than these two change nothing and are accepted as well.
      async execute({ requestId, command }: { requestId: string; command: GroupMediaCommand }) {
        if (command.action === 'set-tab') shared.publish({ ...shared.get(), tab: command.tab })
        if (command.action === 'locate') {
          // fake is declared further down, which works because this runs on a later call, when the
          // object exists. Reading it here also picks up a value that a test has set since.
          const { located: messageId } = fake
          const locate = messageId
            ? ({ status: 'found', requestId, messageId } as const)
            : ({ status: 'missing', requestId } as const)
          shared.publish({ ...shared.get(), locate })
        }
        return { ok: true, value: { outcome: 'accepted', requestId } }
      },
      // Fails at each call, so an item without a thumbnail stays without one.
      retryThumbnail: async () => ({ ok: false, error: { code: 'ERR_PREVIEW_FAILED' } }),
      close() {},
    }
    return { ok: true, value: handle }
  }

  const mentions: GroupManagementClient['mentions'] = async () => ({
    ok: true,
    value: {
      // Notes the query, then keeps the members whose name contains it, with case counting: Lind
      // finds Åsa Lindqvist, lind does not. An empty query matches each member. There is a single
      // page, hence no cursor.
      async candidates({ query }) {
        fake.asked.push(query)
        const items = fake.people.filter(
          (each) => each.kind === 'member' && each.name.includes(query),
        )
        return { ok: true, value: { items, nextCursor: null } }
      },
      // The sender's key is noted in the same list as the queries and comes back as the
      // candidate's key. The code and picture are those of writer 0, whoever the sender is.
      async fromAuthor({ senderKey }) {
        fake.asked.push(senderKey)
        const avatarUrl = pictureOf(0)
        const value = { kind: 'anonymous', key: senderKey, code: CODES[0], avatarUrl } as const
        return { ok: true, value }
      },
      close() {},
    },
  })

  // The very object that the functions above read from. Replacing people or located on it takes
  // effect at the next call, but on a copy it would not.
  const fake = {
    open,
    management: { media, mentions },
    /** Those whom a draft can name. */
    people: PEOPLE,
    /** What they were looked for by. */
    asked: [] as string[],
    /** The message to which whatever is looked for leads. Without it, all are gone. */
    located: undefined as string | undefined,
    // Goes round the handle and reads the thread's state at once; the revision of 0 is a filler
    // that is dropped with the rest of the envelope.
    view: (conversationId: string): GroupThreadSnapshot =>
      toGroup({ session, revision: 0, data: chat.thread(conversationId).query.get() }).data,
    /** The chat says that of itself from now on. */
    change(conversationId: string, changes: Partial<GroupThreadSnapshot>): void {
      // Changes add up: a later one replaces the same keys and keeps the others. They must be
      // stored before the thread is touched, so that a snapshot it sends in reply is built with
      // them.
      looks = { ...looks, ...changes }
      chat.thread(conversationId).change({})
    },
  }
  return fake
}

/**
 * What a successful opening resolves to: the promise is unwrapped, the failing branch dropped and
 * the value taken.
 */
type GroupThreadHandle = Extract<Awaited<ReturnType<GroupsClient['chat']>>, { ok: true }>['value']
