/*
 * Drives the chat server through the desktop IPC test harness and the page's own client, so that
 * packing, handles and events are tested together. `openProgram` collects the threads that the
 * server opens, in order, which lets a test change a conversation with `threads[0].show` and watch
 * what arrives at the page. The tests cover repeated messages, missed events, the end of a
 * session, a page that navigates away and the limit on open conversations.
 */
import { expect, it } from 'vitest'
import { createChatClient } from '../../../bridge/chat/chat-client.ts'
import {
  type ChatMessageView,
  type PackedThread,
  type ThreadSnapshot,
  unpackThread,
} from '../../../bridge/chat/index.ts'
import { openTransport } from '../../../bridge/clients/transport.ts'
import type { SnapshotChange } from '../../../bridge/index.ts'
import { openDesktopIpc } from '../../ipc/testing/desktop.ts'
import { ALICE, BOB } from '../../ipc/testing/owner.ts'
import { createThread, message } from '../../ipc/testing/thread.ts'
import { createChatServer } from './chat-server.ts'

type Change = SnapshotChange<ThreadSnapshot>

/**
 * The harness starts in this session; after `switchAccount` the same scope is refused as stale.
 */
const scope = { session: { account: ALICE, generation: 1 }, conversationId: 'c1' }

async function openProgram() {
  const threads: ReturnType<typeof createThread>[] = []
  const program = await openDesktopIpc((owner) => ({
    features: [
      () => ({
        chat: createChatServer(owner, async (scope) => {
          const thread = createThread(scope)
          threads.push(thread)
          return thread.thread
        }),
      }),
    ],
  }))
  const client = createChatClient(openTransport(program.host(), 'chat'), { available: true })

  async function open() {
    const opened = await client.open(scope)
    if (!opened.ok) throw new Error(opened.error.code)
    return opened.value
  }
  return { ...program, threads, open }
}

function messagesOf(change: Change): readonly ChatMessageView[] {
  if (change.kind !== 'snapshot') throw new Error(`${change.kind} in place of a snapshot`)
  const { messages } = change.snapshot.data
  return messages.status === 'ready' ? messages.value : []
}

const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => message(id))

it('gives the page one record for each of a message, however often it is shown', async () => {
  const { open, threads } = await openProgram()
  const handle = await open()
  const seen: Change[] = []
  await unpackThread<ThreadSnapshot>(handle).subscribe((change) => seen.push(change))

  const edited = message('c', 'C')
  // The lists grow at both ends, replace `c` with an edited record, reorder, drop messages and end
  // empty.
  const shown = [[b, c], [b, c, d], [a, b, c, d], [a, b, edited, d], [d, edited, b], []]
  for (const messages of shown) threads[0].show(messages)

  // The first change is the snapshot that subscribing brings, before anything was shown.
  const lists = seen.slice(1).map(messagesOf)
  expect(lists).toEqual(shown)
  // Sets compare objects by identity: the lists hold 16 entries but just five distinct records,
  // `a` to `d` and the edited `c`, and the page must end up with as many.
  expect(new Set(lists.flat()).size).toBe(new Set(shown.flat()).size)
})

it('catches up after an event was missed', async () => {
  const { open, threads } = await openProgram()
  const handle = await open()
  let isDeaf = false
  const lossy = {
    ...handle,
    subscribe: (listener: (change: SnapshotChange<PackedThread>) => void) =>
      handle.subscribe((change) => isDeaf || listener(change)),
  }
  const seen: Change[] = []
  await unpackThread<ThreadSnapshot>(lossy).subscribe((change) => seen.push(change))

  isDeaf = true
  threads[0].show([a, b])
  isDeaf = false
  threads[0].show([a, b, c])

  // Catching up may take another trip to the server, hence the polling. The dropped list `[a, b]`
  // must not turn up later.
  await expect.poll(() => seen.slice(1).map(messagesOf)).toEqual([[a, b, c]])
})

it('ends what is open with the session, and says so once', async () => {
  const { open, threads, owner } = await openProgram()
  const handle = await open()
  const seen: string[] = []
  await handle.subscribe(({ kind }) => seen.push(kind))

  await owner.switchAccount(BOB)

  expect(seen).toEqual(['snapshot', 'invalidated'])
  expect(threads[0].isClosed).toBe(true)
  const stale = { ok: false, error: { code: 'ERR_STALE_SESSION' } }
  expect(await handle.getSnapshot()).toEqual(stale)
  await expect(open()).rejects.toThrow('ERR_STALE_SESSION')
})

it('closes a conversation whose document left while it was opened', async () => {
  const { open, threads, page } = await openProgram()

  const opening = open()
  // The page leaves before the opening has been awaited, so the thread that still gets made must
  // be closed again.
  page.navigate()

  await expect(opening).rejects.toThrow('ERR_STALE_SESSION')
  expect(threads.map(({ isClosed }) => isClosed)).toEqual([true])
})

it('keeps 32 conversations open at most', async () => {
  const { open } = await openProgram()
  // Conversations opened side by side count too; closing one of the 32 makes room for the next.
  const [first] = await Promise.all(Array.from({ length: 32 }, open))

  await expect(open()).rejects.toThrow('ERR_BUSY')
  first.close()
  await expect(open()).resolves.toBeDefined()
})
