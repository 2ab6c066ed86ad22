/*
 * Supplies a conversation list client for tests, backed by one query that starts out connected and
 * ready with sample rows. Reads and subscriptions go straight to that query, while commands are
 * merely logged. The list therefore changes when a test publishes to the query or calls
 * `setDraft`.
 */
import type {
  ConversationCommand,
  ConversationEntry,
  ConversationListData,
  ConversationsClient,
} from '../../bridge/conversations/index.ts'
import type { DesktopSession } from '../../bridge/index.ts'
import { fakeQuery } from './fake-query.ts'

/** A one-to-one chat in the list, as a test wants it. */
export const fakeEntry = (entry: Partial<ConversationEntry>): ConversationEntry => ({
  id: '1',
  kind: 'direct',
  name: '李雷',
  unread: 0,
  muted: false,
  pinned: false,
  preview: null,
  ...entry,
})

/**
 * The time is built in the local zone, so `said(text, 14)` shows as 14:05 wherever the test runs.
 * `more` is spread last and can override any field.
 */
const said = (text: string, hours: number, more?: Partial<ConversationEntry['preview']>) => ({
  text,
  timestamp: new Date(2026, 2, 1, hours, 5).getTime(),
  failed: false,
  ...more,
})

/** One of each kind of row. */
const CONVERSATIONS = [
  { id: '1', name: '韩梅梅', pinned: true, unread: 2, preview: said('周五一起吃饭吗？', 14) },
  { id: '2', name: '李雷', preview: said('好的，明天见', 13, { receipt: 'read' }) },
  { id: '3', name: '王芳', draftText: '我想说的是\n还没写完', preview: said('在吗？', 12) },
  {
    id: '4',
    kind: 'group',
    groupId: '5f0c1ab2'.repeat(4),
    name: '周末徒步小分队与他们的朋友们',
    unread: 128,
    muted: true,
    mentionedMe: true,
    preview: said('陈刚：带上水和帽子', 11),
  },
  {
    id: '5',
    kind: 'privacy',
    groupId: '09ab34de'.repeat(4),
    name: '匿名树洞',
    privacyMemberCount: 36,
  },
  { id: '6', name: 'Åsa Lindqvist', preview: said('照片', 9, { mediaType: 'image' }) },
  { id: '7', name: '新朋友' },
] satisfies Partial<ConversationEntry>[]

export function fakeConversations(session: DesktopSession) {
  const query = fakeQuery<ConversationListData>(session, {
    connection: 'connected',
    conversations: { status: 'ready', value: CONVERSATIONS.map(fakeEntry) },
  })
  const commands: ConversationCommand[] = []
  const client: ConversationsClient = {
    capability: { available: true },
    getSnapshot: query.getSnapshot,
    subscribe: query.subscribe,
    // Accepts each command without touching the list; a test reads the log and publishes the
    // outcome itself.
    async perform(command) {
      commands.push(command)
      return { ok: true, value: undefined }
    },
  }

  /** Every key that the user presses in a chat changes the list, too. */
  function setDraft(id: string, text: string): void {
    const { conversations, ...rest } = query.get()
    if (conversations.status !== 'ready') return
    // Gives the edited row a new object and leaves the others as they were. Empty text becomes
    // undefined, so clearing a draft looks like having none; an unknown id alters no row.
    const value = conversations.value.map((entry) =>
      entry.id === id ? { ...entry, draftText: text || undefined } : entry,
    )
    query.publish({ ...rest, conversations: { status: 'ready', value } })
  }

  return { client, query, commands, setDraft }
}
