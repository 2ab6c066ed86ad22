import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type ChatMessage, isMediaPayload, parseMedia } from '@quorl/app-core/domains/message'
import { expect, it, vi } from 'vitest'
import { temporaryDirectory } from '../../packages/persistence/src/testing/database.ts'
import { chatWith, eventually, openNetwork, openOnly, signedIn } from './chats.ts'
import { photo } from './chosen-files.ts'
import type { Desk } from './desk.ts'
import { agree, found, join as joinGroup, memberOf } from './groups.ts'

vi.setConfig({ testTimeout: 180_000 })

/** What is sent in one go. After "uploaded", all files above have been. */
type Step = 'text' | 'picture' | 'album' | 'file' | 'forwarded picture' | 'uploaded'

const CASES: readonly (readonly Step[])[] = [
  ['text', 'text', 'text', 'text', 'text', 'text', 'picture'],
  ['text', 'text', 'forwarded picture', 'text', 'forwarded picture', 'text'],
  ['text', 'file', 'text', 'uploaded', 'text', 'text'],
  ['album', 'picture', 'file', 'text', 'picture'],
  ['text', 'picture', 'uploaded', 'forwarded picture', 'text', 'album', 'text', 'uploaded', 'text'],
]

const labelOf = ({ text }: ChatMessage): string => {
  const frame = parseMedia(text)
  return frame?.caption ?? frame?.name ?? text
}

/** Alice writes on one of her two devices, Bob reads. */
async function scene(kind: 'direct' | 'group' | 'privacy') {
  const net = await openNetwork()
  const { desk, phone } = await signedIn(net)
  const { desk: peer, did: peerDid } = await signedIn(net)
  if (kind === 'direct') {
    const { conversationId, write } = await chatWith(desk, peerDid)
    const { desk: other } = await signedIn(net, phone)
    await write('hello')
    const views = [desk, other, peer]
    for (const each of views) await openOnly(each)
    const rowsOf = (each: Desk) => each.core().messages.snapshot()[0].messages
    return { net, desk, conversationId, views: views.map((each) => () => rowsOf(each)) }
  }
  const alice = await found(desk, kind)
  const bob = await joinGroup(alice, peer, kind)
  const { desk: other } = await signedIn(net, phone)
  const also = memberOf(other, alice.groupId)
  await agree(alice, also)
  await alice.canWrite()
  const { id: conversationId = '' } = alice.conversation() ?? {}
  return { net, desk, conversationId, views: [alice, also, bob].map(({ rows }) => rows) }
}

it.each(['direct', 'group', 'privacy'] as const)(
  'keeps what is written in its order, in a chat of the kind "%s"',
  async (kind) => {
    const { net, desk, conversationId, views } = await scene(kind)
    const { messages } = desk.core()
    const data = desk.data()
    const [own] = views
    const path = join(temporaryDirectory(), 'chosen')
    writeFileSync(path, await photo(255))

    async function pick(sendAs: 'image' | 'file') {
      const asset = { id: randomUUID(), bytes: 1, sendAs }
      const uri = await data.attachmentMedia.stage(asset, { path })
      return { uri, mime: 'image/png' }
    }

    const send: Record<Step, (label: string) => unknown> = {
      text: (label) => data.actions.sendText(conversationId, label),
      picture: async (label) =>
        messages.sendAlbumMessage(conversationId, [await pick('image')], label),
      album: async (label) =>
        messages.sendAlbumMessage(
          conversationId,
          [await pick('image'), await pick('image')],
          label,
        ),
      async file(name) {
        const { uri, mime } = await pick('file')
        await messages.sendMediaMessage(conversationId, uri, mime, 0, 0, { kind: 'file', name })
      },
      'forwarded picture'(label) {
        const { text = '' } = own().find((row) => labelOf(row) === 'picture to forward') ?? {}
        const forwarded = text.replace('picture to forward', label)
        data.actions.sendText(conversationId, forwarded)
      },
      uploaded: () =>
        eventually(async () => {
          const db = data.database.getAccountDb()
          const ready = db ? await data.outboxRows.outboxIds(db) : new Set()
          const media = own().filter(({ text }) => isMediaPayload(text))
          const coming = media.filter(({ id, status }) => status === 'sending' && !ready.has(id))
          expect(coming).toEqual([])
        }),
    }

    const arrived = (labels: readonly string[]) =>
      eventually(() =>
        views.map((rows) => {
          const shown = rows().map(labelOf)
          const mine = shown.filter((label) => labels.includes(label))
          expect(mine).toHaveLength(labels.length)
          return mine
        }),
      )

    await send.picture('picture to forward')
    await arrived(['picture to forward'])
    net.faults.on({ push: true }, { delay: 150 })
    for (const [nth, steps] of CASES.entries()) {
      const slow = net.faults.on({ path: 'PUT /objects/', times: 1 }, { delay: 1000 })
      const labels: string[] = []
      /** Of two that may stand either way: a file, and what needed no upload during its own. */
      const free = new Set<string>()
      let uploading: string[] = []
      for (const step of steps) {
        const label = `${nth}.${labels.length} ${step}`
        await send[step](label)
        if (step === 'uploaded') {
          uploading = []
          continue
        }
        if (['picture', 'album', 'file'].includes(step)) uploading.push(label)
        else for (const file of uploading) free.add(`${file} after ${label}`)
        labels.push(label)
      }
      const [first, second, reader] = await arrived(labels)
      slow.lift()

      const overtaken = labels.flatMap((label, at) =>
        labels
          .slice(at + 1)
          .filter((later) => reader.indexOf(later) < reader.indexOf(label))
          .map((later) => `${label} after ${later}`),
      )
      expect(overtaken.filter((pair) => !free.has(pair))).toEqual([])
      expect([first, second]).toEqual([labels, reader])
    }
  },
)
