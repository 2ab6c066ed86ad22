/*
 * Makes a conversation thread in memory, for tests that need a chat but no core behind it.
 * Messages, draft and revision live in the closure; `show` and `execute` send a whole new snapshot
 * to every listener, and `close` sends an invalidation. Messages stay in the loading state until
 * `show` is called.
 */
import { randomUUID } from 'node:crypto'
import type {
  ChatMessageView,
  ChatScope,
  ChatThreadHandle,
  ThreadSnapshot,
} from '../../../bridge/chat/index.ts'
import type { FlowSnapshot, SnapshotChange } from '../../../bridge/index.ts'

/**
 * The text defaults to the id, so that a message can be recognised by either.
 */
export const message = (id: string, text = id): ChatMessageView => ({
  id,
  timestamp: 1,
  fromMe: false,
  status: null,
  body: { kind: 'text', text },
  reactions: [],
  actions: ['delete-local'],
})

/** An open conversation with a draft. The test sets its messages. */
export function createThread(scope: ChatScope) {
  const listeners = new Set<(change: SnapshotChange<ThreadSnapshot>) => void>()
  let messages: ThreadSnapshot['messages'] = { status: 'loading' }
  let draft = ''
  let revision = 0
  let isClosed = false

  // Each read raises the revision, changed or not: a first `getSnapshot` gives 1, and a
  // subscription after it begins with 2.
  const read = (): FlowSnapshot<ThreadSnapshot> => ({
    session: scope.session,
    revision: ++revision,
    data: {
      header: { conversationId: scope.conversationId, presence: 'unknown', name: 'Bob' },
      messages,
      olderCursor: null,
      composer: { mode: 'text', text: draft },
      selection: { active: false, ids: [], confirmingDelete: false },
      forward: { status: 'closed' },
      operations: {},
      attachments: { status: 'closed' },
      downloads: {},
      viewer: { status: 'closed' },
    },
  })
  const tell = (change: SnapshotChange<ThreadSnapshot>) => {
    // Goes over a copy, so that a listener may leave or add another without changing who is told
    // this time.
    for (const listener of [...listeners]) listener(change)
  }

  const thread: ChatThreadHandle = {
    scope,
    getSnapshot: async () => ({ ok: true, value: read() }),
    async subscribe(listener) {
      listeners.add(listener)
      listener({ kind: 'snapshot', snapshot: read() })
      return () => void listeners.delete(listener)
    },
    async execute({ requestId, command }) {
      // Other commands change nothing, yet they are accepted and send a snapshot too.
      if (command.action === 'set-text') draft = command.text
      tell({ kind: 'snapshot', snapshot: read() })
      return { ok: true, value: { outcome: 'accepted', requestId } }
    },
    // The cursor is random, so two answers can be told apart although both are empty.
    targets: async () => ({ ok: true, value: { items: [], nextCursor: randomUUID() } }),
    close() {
      isClosed = true
      tell({ kind: 'invalidated' })
    },
  }

  return {
    thread,
    tell,
    // A getter, so that a test reads the flag as it is now and not as it was at creation.
    get isClosed() {
      return isClosed
    },
    show(value: readonly ChatMessageView[]): void {
      messages = { status: 'ready', value }
      tell({ kind: 'snapshot', snapshot: read() })
    },
  }
}
