import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { messageStateOf } from '@quorl/app-core/api'
import type { Contact } from '@quorl/app-core/domains/conversation'
import { didKey } from '@quorl/app-core/lib'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import sharp from 'sharp'
import { offlineCore, withPlainNames } from '../../../../test/headless/offline-core.ts'
import { type BenchRow, compare } from '../../../../tools/bench/compare.ts'
import { projectConversations } from '../../features/conversations/conversation-list.ts'
import { createAvatarScheme, shownAvatarUrl } from '../avatars/index.ts'
import { createConversationData, oncePerTurn } from '../data/index.ts'
import { createConversationDisplay } from './conversation-display.ts'

const ACCOUNT = 'a'.repeat(32)
const CHATS = 1000
const CONTACTS = 2000

const nothing = () => {}
const done = async () => {}
const turn = () => new Promise(setImmediate)
const didOf = (index: number): string => `did:vq:${index.toString(16).padStart(32, '0')}`

/** An account with chats, the first of which is open. */
async function openChats(directory: string) {
  const core = offlineCore()
  const data = createConversationData(core, {
    driver: createDesktopSqlDriver({ directory }),
    secureStorage: { get: async () => 'ab'.repeat(32), set: done, remove: done },
    did: `did:vq:${ACCOUNT}`,
    deviceId: '0d'.repeat(16),
    systemLifecycle: { onEvent: () => nothing },
  })
  await data.ready
  const state = messageStateOf(core)
  state.conversations = Array.from({ length: CHATS }, (_, index) => ({
    id: `c${index}`,
    did: didOf(index),
    unread: 0,
    messages: [{ id: `m${index}`, fromMe: false, text: 'hello', ts: index }],
  }))
  return { core, data: withPlainNames(data), state }
}

type Chats = Awaited<ReturnType<typeof openChats>>

async function addDisplay({ core, data }: Chats): Promise<void> {
  const contacts = Array.from(
    { length: CONTACTS },
    (_, index): Contact => ({
      did: didOf(index),
      state: 'single',
      nickname: `Somebody ${index}`,
      avatarRef: `builtin:clay-${index % 2 ? '01' : '02'}`,
      addedAt: index,
    }),
  )
  const byHex = new Map(contacts.map((contact) => [didKey(contact.did), contact]))
  const display = createConversationDisplay({
    core,
    data,
    contacts: {
      contactsLoadedFor: () => true,
      getContacts: () => contacts,
      getContact: (did) => byHex.get(didKey(did)),
      resolvePeerCard: async () => ({}),
      subscribe: () => () => true,
      takeCards: nothing,
    },
    service: { fetchPeerCardsMany: async () => new Map() },
    files: {
      readAvatarFile: async () => null,
      prepareAvatarFile: async () => '',
      removeAvatarFile: done,
      pruneAvatarFiles: done,
      cancelAvatarDownloads: nothing,
    },
    myProfile: { profileSnapshot: () => ({}), subscribeProfile: () => () => true },
    systemLifecycle: { onEvent: () => nothing },
  })
  const db = data.database.getAccountDb()
  if (!db) throw new Error('there is no database')
  data.install({ display })
  display.watchThreadAvatars('c0')
  await display.load(data.accountDid, db)
  while (!display.peerAvatarUrl(didOf(CHATS - 1))?.includes('/user/')) await turn()
}

/** As the page gets it. */
function list({ core, data }: Chats): void {
  const { conversations } = projectConversations(core, data)
  if (conversations.status !== 'ready' || conversations.value.length !== CHATS) {
    throw new Error('the list is not whole')
  }
}

/** One that comes into the open chat, until the list shows it. */
function receiver(chats: Chats) {
  const draw = oncePerTurn(() => list(chats))
  chats.data.subscribe(draw)
  let next = 0

  return async (): Promise<void> => {
    chats.state.replace('c0', (chat) => ({
      ...chat,
      messages: [{ id: `new ${next++}`, fromMe: false, text: 'hello', ts: CHATS }],
    }))
    await turn()
    await turn()
  }
}

/** A picture of the usual size, which is shown already. */
async function showPicture(directory: string) {
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const
  const file = join(directory, 'photo')
  writeFileSync(
    file,
    await sharp({ create: { width: 512, height: 512, channels: 3, background: 'red', noise } })
      .jpeg()
      .toBuffer(),
  )
  const session = { account: ACCOUNT, generation: 1 }
  const display = { resource: () => pathToFileURL(file).href }
  const { handle } = createAvatarScheme({
    owner: {
      session: () => session,
      assertSession: nothing,
      readLocal: (_, read) => read(offlineCore()),
    },
    findData: () => ({ display }),
  })
  const url = shownAvatarUrl(ACCOUNT, 'user', ACCOUNT, `avatar/${'0'.repeat(64)}`)

  async function serve(): Promise<void> {
    const { status } = await handle({ method: 'GET', url })
    if (status !== 200) throw new Error('there is no picture')
  }
  await serve()
  return { serve, read: () => readFile(file) }
}

/** Names and pictures must cost little beside what is shown without them. */
export default async function bench(): Promise<BenchRow[]> {
  const directory = mkdtempSync(join(tmpdir(), 'quorl-display-'))
  const [known, plain] = [
    await openChats(join(directory, 'known')),
    await openChats(join(directory, 'plain')),
  ]
  await addDisplay(known)
  const { serve, read } = await showPicture(directory)

  const rows = [
    await compare({
      measured: 'the list of 1,000 chats with 2,000 contacts, beside none',
      noticed: 'lively chats',
      target: 1.5,
      run: () => list(known),
      floor: () => list(plain),
    }),
    await compare({
      measured: 'a text into an open chat with 2,000 contacts, beside none',
      noticed: 'lively chats',
      target: 1.5,
      run: receiver(known),
      floor: receiver(plain),
    }),
    await compare({
      measured: 'a picture that was shown before, beside reading its file',
      noticed: 'going through chats',
      target: 3,
      run: serve,
      floor: read,
    }),
  ]
  await Promise.all([known.data.close(), plain.data.close()])
  rmSync(directory, { recursive: true })
  return rows
}
