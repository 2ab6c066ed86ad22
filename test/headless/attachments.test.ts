import { randomBytes, randomUUID } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  type ChatMessage,
  isMediaPayload,
  mediaFrameItems,
  parseMedia,
} from '@quorl/app-core/domains/message'
import { didKey } from '@quorl/app-core/lib'
import { cutAfter, type ServiceNetwork } from '@quorl/dev-network'
import sharp from 'sharp'
import { expect, it, vi } from 'vitest'
import { immortal } from '../../packages/app-core/src/storage/testing/life.ts'
import { temporaryDirectory } from '../../packages/persistence/src/testing/database.ts'
import {
  aliceAndBob,
  connected,
  eventually,
  openNetwork,
  type Person,
  restart,
  signedIn,
} from './chats.ts'
import { type Desk, startDesk } from './desk.ts'
import { found, join as joinGroup, memberOf } from './groups.ts'
import { createMachine } from './machine.ts'

vi.setConfig({ testTimeout: 90_000 })

function attachmentsOf(desk: Desk) {
  const { attachmentMedia } = desk.data()
  if (attachmentMedia) return attachmentMedia
  throw new Error('the account keeps no files')
}

const photo = (background: string) =>
  sharp({ create: { width: 40, height: 30, channels: 3, background } })
    .jpeg()
    .toBuffer()

async function stage(desk: Desk, bytes: Uint8Array, sendAs: 'file' | 'image'): Promise<string> {
  const path = join(temporaryDirectory(), 'chosen')
  writeFileSync(path, bytes)
  return attachmentsOf(desk).stage({ id: randomUUID(), bytes: bytes.length, sendAs }, { path })
}

async function sendPhotos(
  { desk, chat }: Pick<Person, 'desk'> & { readonly chat: { readonly conversationId: string } },
  photos: readonly Buffer[],
  caption?: string,
) {
  const uris = await Promise.all(photos.map((bytes) => stage(desk, bytes, 'image')))
  const picks = uris.map((uri) => ({ uri, mime: 'image/jpeg' }))
  const { messages } = desk.core()
  expect(await messages.sendAlbumMessage(chat.conversationId, picks, caption)).toEqual({ ok: true })
}

/** The messages with files of the only conversation. */
function mediaRows(desk: Desk): readonly ChatMessage[] {
  const [{ messages }] = desk.core().messages.snapshot()
  return messages.filter(({ text }) => parseMedia(text))
}

const statuses = (desk: Desk) => mediaRows(desk).map(({ status }) => status)

function itemsOf({ text }: ChatMessage) {
  const frame = parseMedia(text)
  return frame ? mediaFrameItems(frame) : []
}

/** What somebody has got, by message: its caption, and the files as they are opened. */
const received = (desk: Desk) =>
  Promise.all(
    mediaRows(desk).map(async (row) => {
      const paths = itemsOf(row).map((item) => attachmentsOf(desk).obtain(item, 'image'))
      const files = (await Promise.all(paths)).map((path) => readFileSync(path))
      return { caption: parseMedia(row.text)?.caption, files }
    }),
  )

const keptFiles = ({ disk, data }: Desk) => readdirSync(join(disk.media, didKey(data().accountDid)))

const pendingFiles = (desk: Desk) => keptFiles(desk).filter((name) => !name.includes('.'))

/** Also after a later text, so that nothing is still to come. */
async function hasOnly(
  { desk, chat }: Person,
  writer: Person,
  message: { caption?: string; files: readonly Buffer[] },
): Promise<void> {
  writer.desk.core().messages.sendMessage(writer.chat.conversationId, 'that was all')
  await eventually(async () => expect((await chat.texts()).at(-1)).toBe('that was all'))
  expect(await received(desk)).toEqual([message])
}

async function retry({ chat }: Person, desk: Desk): Promise<void> {
  const [{ id }] = mediaRows(desk)
  await desk.core().messages.resend(chat.conversationId, id)
  expect(statuses(desk)).not.toEqual(['failed'])
}

it('brings a file to somebody else, and both open it again without a network', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const bytes = randomBytes(9 * 1024 * 1024)
  const uri = await stage(alice.desk, bytes, 'file')
  const { messages } = alice.desk.core()
  const mime = 'text/plain'
  await messages.sendMediaMessage(alice.chat.conversationId, uri, mime, 0, 0, {
    kind: 'file',
    name: 'report',
    caption: 'as promised',
  })
  await eventually(() => expect(statuses(alice.desk)).toEqual(['delivered']))
  const [row] = mediaRows(bob.desk)
  expect(parseMedia(row.text)).toMatchObject({ name: 'report', caption: 'as promised' })
  await attachmentsOf(bob.desk).obtain(itemsOf(row)[0], 'file')
  expect(pendingFiles(alice.desk)).toEqual([])

  await net.close()
  for (const { desk } of [alice, bob]) {
    const again = await restart(net, desk)
    const kept = attachmentsOf(again).cachedPath(itemsOf(mediaRows(again)[0])[0], 'file') ?? ''
    expect(readFileSync(kept).equals(bytes)).toBe(true)
  }
})

it.each<[string, (net: ServiceNetwork, alice: Person) => { hits: number; lift(): void }]>([
  [
    'the store refuses a file',
    ({ faults }) => faults.on({ path: 'PUT /objects/' }, { status: 500, code: 'ERR_STORAGE' }),
  ],
  [
    'an upload is cut',
    ({ faults }) => faults.on({ path: 'PUT /objects/' }, { bytes: cutAfter(100) }),
  ],
  [
    'the answer to the message is lost',
    ({ faults }, { did }) => faults.on({ push: true, account: did }, 'cut-after-applying'),
  ],
])('brings an album once by a retry, with its caption, after %s', async (_, break_) => {
  const { net, alice, bob } = await aliceAndBob()
  const photos = [await photo('red'), await photo('blue')]
  const fault = break_(net, alice)
  await sendPhotos(alice, photos, 'two of them')
  await eventually(() => expect(statuses(alice.desk)).toEqual(['failed']))
  expect(fault.hits).toBeGreaterThan(0)
  fault.lift()
  await eventually(() => expect(alice.desk.data().connection()).toBe('connected'))

  await retry(alice, alice.desk)
  await hasOnly(bob, alice, { caption: 'two of them', files: photos })
})

it.each(['group', 'privacy'] as const)(
  'takes a picture for sent that comes back to a group of the kind "%s", and leaves it in its place',
  async (kind) => {
    const net = await openNetwork()
    const [{ desk }, { desk: other }] = [await signedIn(net), await signedIn(net)]
    const alice = await found(desk, kind)
    const bob = await joinGroup(alice, other, kind)
    await alice.canWrite()
    const { id: conversationId = '' } = alice.conversation() ?? {}
    const fault = net.faults.on({ push: true }, 'cut-after-applying')
    await sendPhotos({ desk, chat: { conversationId } }, [await photo('red')], 'look')
    const mine = () => alice.rows().filter(({ text }) => parseMedia(text))
    await eventually(() => expect(fault.hits).toBeGreaterThan(0))
    fault.lift()
    await eventually(() => expect(mine()).toMatchObject([{ status: 'sent' }]))

    // It comes back at a time when those behind it have long been written.
    net.faults.on({ push: true, times: 1 }, 'cut-after-applying')
    const captions = ['one', 'two', 'three']
    for (const caption of captions) {
      await sendPhotos({ desk, chat: { conversationId } }, [await photo('red')], caption)
    }
    await eventually(() => expect(mine().every(({ status }) => status === 'sent')).toBe(true))
    alice.write('that was all')
    await eventually(() => expect(bob.texts().at(-1)).toBe('that was all'))
    for (const { texts } of [alice, bob]) {
      const shown = texts().map((text) => parseMedia(text)?.caption)
      expect(shown).toEqual(['look', ...captions, undefined])
    }
  },
)

it('forwards a picture without a second upload', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const photos = [await photo('red')]
  await sendPhotos(alice, photos)
  await eventually(() => expect(mediaRows(bob.desk)).toHaveLength(1))
  const uploads = net.faults.on({ path: 'PUT /objects/' }, 'cut')
  const [{ id }] = mediaRows(bob.desk)
  expect(await bob.chat.forward(id)).toMatchObject({ ok: true })
  await eventually(async () => expect(await received(alice.desk)).toHaveLength(2))
  expect((await received(alice.desk))[1].files).toEqual(photos)
  await eventually(async () =>
    expect(await bob.chat.view()).toMatchObject({ forward: { status: 'closed' } }),
  )
  expect(uploads.hits).toBe(0)
})

/** So many texts come after what is there, of which only the newest are loaded at the next start. */
async function bury(desk: Desk, peerDid: string, count: number): Promise<void> {
  const dev = 'b0'.repeat(16)
  for (let seq = 1; seq <= count; seq++) {
    const ts = Date.now() + seq
    const order = { l: ts, c: 0, dev, seq }
    const message = { id: `${dev}:${seq}`, text: `${seq}`, ts, order }
    desk.core().messages.appendIncomingMessage(peerDid, message)
  }
  await desk.data().messages.flushWrites()
}

/** A program that dies with a picture at the relay, or just before it gets there. */
async function startDying(net: ServiceNetwork, first: Desk, isSent: boolean) {
  await first.stop()
  const { disk } = first
  const { promise: published, resolve: notePublished } = Promise.withResolvers<void>()
  const isLeaving = ({ text, mediaSendSeq }: ChatMessage) =>
    isMediaPayload(text) && mediaSendSeq !== undefined
  let desk: Desk | undefined
  const machine = createMachine({
    disk,
    life: {
      ...immortal,
      async write(what, make) {
        const chats = what === 'publish' && desk ? desk.core().messages.snapshot() : []
        if (!chats.some(({ messages }) => messages.some(isLeaving))) return make()
        if (isSent) await make()
        notePublished()
        return new Promise(() => {})
      },
    },
  })
  desk = await startDesk(net, machine)
  await connected(desk)
  return { desk, published, kill: machine.kill, disk }
}

it('brings a picture once that was on its way when the program died', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const { desk, published, kill, disk } = await startDying(net, alice.desk, true)
  const photos = [await photo('red')]
  await sendPhotos({ ...alice, desk }, photos, 'look')
  await published
  await kill()

  await stage(desk, randomBytes(9), 'file') // chosen, and never sent
  const again = await startDesk(net, createMachine({ disk }))
  await connected(again)
  await eventually(() => expect(statuses(again)).toEqual(['failed']))
  await eventually(() => expect(pendingFiles(again)).toEqual([]))
  await retry(alice, again)
  await hasOnly(bob, { ...alice, desk: again }, { caption: 'look', files: photos })
})

it('knows a picture by its number whose receipt came before the program died', async () => {
  const { net, alice } = await aliceAndBob()
  const { desk, published, kill, disk } = await startDying(net, alice.desk, true)
  await sendPhotos({ ...alice, desk }, [await photo('red')])
  await published
  await eventually(() => expect(statuses(desk)).toEqual(['delivered']))
  await desk.data().messages.flushWrites()
  await kill()
  const again = await startDesk(net, createMachine({ disk }))
  await eventually(() => {
    const [{ id, status, sentDev, sentSeq }] = mediaRows(again)
    expect([id, status]).toEqual([`${sentDev}:${sentSeq}`, 'delivered'])
  })
})

it('shows a picture once that came back to its group after the program had died', async () => {
  const net = await openNetwork()
  const first = await signedIn(net)
  const { groupId, canWrite } = await found(first.desk, 'group')
  await canWrite()
  const { desk, published, kill, disk } = await startDying(net, first.desk, true)
  const { id: conversationId = '' } = memberOf(desk, groupId).conversation() ?? {}
  await memberOf(desk, groupId).canWrite()
  await sendPhotos({ desk, chat: { conversationId } }, [await photo('red')])
  await published
  await kill()
  const again = memberOf(await startDesk(net, createMachine({ disk })), groupId)
  const pictures = () => again.rows().filter(({ text }) => isMediaPayload(text))
  await eventually(() => expect(pictures()).toMatchObject([{ status: 'sent' }]))
})

it('offers a picture again that had not left when the program died, far up in the chat', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const { desk, published, kill, disk } = await startDying(net, alice.desk, false)
  await sendPhotos({ ...alice, desk }, [await photo('red')])
  await published
  await bury(desk, bob.did, 40)
  await kill()
  const again = await startDesk(net, createMachine({ disk }))
  await connected(again)
  expect(statuses(again)).toEqual([])
  await again.core().messages.loadOlderMessages(alice.chat.conversationId)
  await eventually(() => expect(statuses(again)).toEqual(['failed']))
})

it('uploads a picture after the program died in the middle of that, also far up in the chat', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.desk.stop()
  const { disk } = alice.desk
  const machine = createMachine({ disk })
  const dying = await startDesk(net, machine)
  await dying.data().ready
  const photos = [await photo('red')]
  const fault = net.faults.on({ path: 'PUT /objects/' }, { delay: 1000 })
  await sendPhotos({ ...alice, desk: dying }, photos, 'look')
  await eventually(() => expect(fault.hits).toBeGreaterThan(0))
  await bury(dying, bob.did, 120)
  await machine.kill()
  fault.lift()

  const again = await startDesk(net, createMachine({ disk }))
  await connected(again)
  expect(statuses(again)).toEqual([])
  const loadOlder = () => again.core().messages.loadOlderMessages(alice.chat.conversationId)
  while (mediaRows(again).length === 0) await loadOlder()
  await eventually(() => expect(statuses(again)).toEqual(['failed']))
  await retry(alice, again)
  await hasOnly(bob, { ...alice, desk: again }, { caption: 'look', files: photos })
})

it('goes on with a picture that was interrupted so that the account could be left', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const photos = [await photo('red')]
  const fault = net.faults.on({ path: 'PUT /objects/' }, { delay: 500 })
  await sendPhotos(alice, photos, 'look')
  await eventually(() => expect(fault.hits).toBeGreaterThan(0))
  const { transfers } = alice.desk.data()
  expect(await transfers.hasPending()).toBe(true)
  await transfers.interrupt()
  expect(statuses(alice.desk)).toEqual(['failed'])
  fault.lift()
  await retry(alice, alice.desk)
  await hasOnly(bob, alice, { caption: 'look', files: photos })
})

it('leaves a file alone that is sent while the outbox begins', async () => {
  const { net, alice } = await aliceAndBob()
  const fault = net.faults.on({ path: 'PUT /objects/' }, { delay: 500 })
  await sendPhotos(alice, [await photo('red')])
  await eventually(() => expect(fault.hits).toBeGreaterThan(0))
  await alice.desk.core().messages.resumeOutbox()
  expect(statuses(alice.desk)).toEqual(['sending'])
  fault.lift()
  await eventually(() => expect(statuses(alice.desk)).toEqual(['delivered']))
})

it.each([
  ['file', 'file', 0],
  ['picture', 'image', 0],
  ['picture whose preview is still to come', 'image', 1],
] as const)(
  'keeps nothing of a message that is deleted on its way: a %s',
  async (_, kind, uploads) => {
    const { net, alice, bob } = await aliceAndBob()
    const { messages } = alice.desk.core()
    const { conversationId } = alice.chat
    const uri = await stage(alice.desk, await photo('red'), kind)
    const upload = net.faults.on({ path: 'PUT /objects/' }, { delay: 500 })
    await messages.sendMediaMessage(conversationId, uri, 'image/jpeg', 0, 0, { kind })
    await eventually(() => expect(upload.hits).toBeGreaterThan(uploads))
    const [{ id }] = mediaRows(alice.desk)
    messages.deleteMessageLocal(conversationId, id)
    await eventually(() => expect(keptFiles(alice.desk)).toEqual([]))
    messages.sendMessage(conversationId, 'never mind')
    await eventually(async () => expect((await bob.chat.texts()).at(-1)).toBe('never mind'))
    expect([mediaRows(bob.desk), keptFiles(alice.desk)]).toEqual([[], []])
  },
)
