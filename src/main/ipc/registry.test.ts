/*
 * Sends requests through the registry of a test desktop with one attached window, and checks which
 * callers and requests are turned away and with which code. The services behind the features note
 * that they were reached and then fail. A list that is still empty after a request therefore
 * proves that the refusal came before any of them.
 */
import { expect, it } from 'vitest'
import type { ConversationsClient } from '../../bridge/conversations/index.ts'
import type { BridgeResult, Channel } from '../../bridge/index.ts'
import type { Frame } from '../../shell/index.ts'
import { createChatServer } from '../features/chat/index.ts'
import { createConversationsServer } from '../features/conversations/server.ts'
import { ENTRY, openDesktopIpc, type TestPage } from './testing/desktop.ts'
import { ALICE } from './testing/owner.ts'

/** Notes every service that a request reaches. */
async function openProgram() {
  const reached: string[] = []
  // A request that gets through is answered with a code that no test expects, so it cannot pass
  // for one of the refusals.
  const reach = (name: string) => async (): Promise<BridgeResult<never>> => {
    reached.push(name)
    return { ok: false, error: { code: 'ERR_REACHED' } }
  }
  const conversations: ConversationsClient = {
    capability: { available: true },
    getSnapshot: reach('list'),
    perform: reach('command'),
    async subscribe() {
      reached.push('subscription')
      return () => {}
    },
  }
  const program = await openDesktopIpc((owner) => ({
    absent: ['external-login', 'accounts'],
    features: [
      () => ({ conversations: createConversationsServer(conversations) }),
      () => ({
        chat: createChatServer(owner, async () => {
          // Noted before the throw, so that asking for a thread counts as reaching it although
          // none opens.
          reached.push('thread')
          throw new Error('no thread here')
        }),
      }),
    ],
  }))
  return { ...program, reached }
}

const session = { account: ALICE, generation: 1 }
/**
 * The account is the same as in `session`; only the generation differs, so that the account alone
 * does not make a scope current.
 */
const past = { account: ALICE, generation: 0 }
const scope = { session, conversationId: 'c1' }
const hide = { action: 'hide', ...scope }
const connection = { version: 1, id: '1', connection: 'a' }

// Each case makes the frame that asks. The sub-frame has the right address but is not the main
// frame, while the three other addresses belong to a main frame and fall by the exact comparison
// with the entry.
it.each<[string, (page: TestPage) => Frame]>([
  ['a sub-frame', (page) => page.frame(ENTRY)],
  ['an address with a query', (page) => page.navigate(`${ENTRY}?a`)],
  ['an address with a fragment', (page) => page.navigate(`${ENTRY}#a`)],
  ['another page', (page) => page.navigate('file:///program/other.html')],
  [
    'a document that was left',
    (page) => {
      // Taken before the navigation replaces it. It still has the entry's address and is not
      // marked as gone, so only its identity gives it away.
      const { mainFrame } = page
      page.navigate()
      return mainFrame
    },
  ],
])('takes nothing from %s', async (_, from) => {
  const { ask, page, reached } = await openProgram()
  const frame = from(page)

  const refused = { ok: false, error: { code: 'ERR_IPC_CALLER' } }
  expect(await ask('conversations', { operation: 'perform', command: hide }, frame)).toEqual(
    refused,
  )
  expect(await ask('chat', { op: 'open', scope }, frame)).toEqual(refused)
  // This channel refuses in a shape of its own, with an empty id, because the request of a refused
  // caller is not read.
  expect(await ask('application', { ...connection, operation: 'connect' }, frame)).toEqual({
    ok: false,
    id: '',
    error: { code: 'ERR_IPC_CALLER', message: 'ERR_IPC_CALLER' },
  })
  expect(reached).toEqual([])
})

// The last two requests end in the registry, which finds no server for their channels in this
// window. The others get as far as the code that answers their channel.
it.each<[string, Channel, object, string]>([
  ['one more key', 'conversations', { operation: 'getSnapshot', more: 1 }, 'ERR_IPC_ARGUMENT'],
  ['one more key', 'chat', { op: 'open', scope: { ...scope, more: 1 } }, 'ERR_IPC_ARGUMENT'],
  [
    'one more key',
    'application',
    { ...connection, operation: 'connect', session },
    'ERR_IPC_ARGUMENT',
  ],
  [
    'a past session',
    'chat',
    { op: 'open', scope: { ...scope, session: past } },
    'ERR_STALE_SESSION',
  ],
  ['a handle of nobody', 'chat', { op: 'getSnapshot', handle: 'h' }, 'ERR_STALE_SESSION'],
  ['no server', 'contact-profile', { op: 'open' }, 'ERR_CAPABILITY_UNAVAILABLE'],
  ['no service', 'pair-login', { operation: 'start' }, 'ERR_CAPABILITY_UNAVAILABLE'],
])('refuses a request with %s: %s', async (_, feature, request, code) => {
  const { ask, reached } = await openProgram()

  // A partial match, since answers of the application channel carry more keys than those of the
  // rest.
  expect(await ask(feature, request)).toMatchObject({ ok: false, error: { code } })
  expect(reached).toEqual([])
})

it('forgets a window that is gone, and answers nothing once it is taken down', async () => {
  const { ask, ipc, page } = await openProgram()

  // The page's `destroyed` flag stays false here, so the refusal rests on the window having left
  // the registry. The handlers are still in place and answer with a code; only `dispose` removes
  // them, and then the call itself rejects.
  page.emit('destroyed')
  expect(await ask('window', { operation: 'getSnapshot' })).toEqual({
    ok: false,
    error: { code: 'ERR_IPC_CALLER' },
  })
  ipc.dispose()
  await expect(ask('window', { operation: 'getSnapshot' })).rejects.toThrow('Nobody handles')
})

// An absent channel gets no handler, so the call rejects, whereas a channel that merely has no
// server answers with a code.
it.each<Channel>(['external-login', 'accounts'])(
  'has no handler for %s where it lacks that',
  async (feature) => {
    const { ask } = await openProgram()

    await expect(ask(feature, { operation: 'getSnapshot' })).rejects.toThrow('Nobody handles')
  },
)
