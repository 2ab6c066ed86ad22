import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import { parseInviteCard } from '@quorl/app-core/domains/message'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { openLocalNetwork, servicesFileIn } from '../../tools/local-network/local-network.ts'
import { standIn } from '../../tools/local-network/stand-in.ts'
import { entryOf, eventually, openChat, signedIn } from '../headless/chats.ts'
import { photo } from '../headless/chosen-files.ts'
import { groupsOf, memberOf } from '../headless/groups.ts'
import { type Desk, openDesk } from './desk.ts'
import { PATIENCE } from './screen.ts'

const PHONE = join(import.meta.dirname, '../../dev-network/src/phone/main.ts')

async function openNetwork() {
  const dir = mkdtempSync(join(tmpdir(), 'quorl-first-run-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const network = await openLocalNetwork({ dir })
  onTestFinished(network.close)
  return { dir, network }
}

function scanWithPhone({ desktop }: Desk, dir: string) {
  const where = ['--services', servicesFileIn(dir), '--display', desktop.env.DISPLAY ?? '']
  return promisify(execFile)(process.execPath, [PHONE, ...where])
}

it('leads a newcomer from the welcome page into a chat with an answer', async () => {
  const { dir, network } = await openNetwork()
  // Where each module of the code takes up no whole number of pixels.
  const desk = await openDesk(network.net, onTestFinished, 1.25)
  const newcomer = await desk.start()
  network.net.faults.on({ deliver: true }, { delay: 1000 })

  await Promise.all([standIn(desk.desktop, dir), scanWithPhone(desk, dir)])

  // On a busy machine the stand-in's first keys may come before the chat is open.
  await expect.poll(newcomer.lines, PATIENCE).toEqual(
    expect.arrayContaining([
      [expect.stringMatching(/!$/), 'read'],
      [expect.stringMatching(/^You wrote “.*!”/), 'theirs'],
    ]),
  )
  expect((await newcomer.lines())[0]).toEqual([expect.stringContaining('I am Ada'), 'theirs'])

  const own = async () => (await newcomer.lines()).filter(([, state]) => state !== 'theirs').length
  expect(await own()).toBe(1)
  await standIn(desk.desktop, dir, { isSignedIn: true })
  expect(await own()).toBe(1)
}, 180_000)

it('waits for a late window, and stops at a new computer of somebody who was greeted before', async () => {
  const { dir, network } = await openNetwork()
  const { desk: known } = await signedIn(network.net)
  await eventually(() => entryOf(known))
  const desk = await openDesk(network.net, onTestFinished)
  const start = wait(6_000).then(() => desk.start())
  const { picture } = await standIn(desk.desktop, dir, { isSignedIn: true })
  expect((await sharp(picture).stats()).channels[0]?.max).toBeGreaterThan(0)
  await start

  const leading = standIn(desk.desktop, dir, { patienceMs: 2000 })
  await scanWithPhone(desk, dir)
  expect((await leading).outcome).toBe('not greeted')
}, 180_000)

it('invites newcomers to a group, and answers each message with one of its kind', async () => {
  const { dir, network } = await openNetwork()
  const { desk, did } = await signedIn(network.net)
  const { messages } = desk.core()
  const { id } = await eventually(() => entryOf(desk))
  const chat = await openChat(desk, id)
  const card = await eventually(() => {
    const row = messages.getConversation(id)?.messages.at(-1)
    const invite = row && parseInviteCard(row.text)
    if (invite) return { groupId: invite.gid, ver: invite.ver, selfDid: did, cardId: row.id }
    throw new Error('there is no invitation')
  })

  const groups = groupsOf(desk)
  await groups.ready()
  await groups.joinWith(() => {}).completeGroupInviteJoin(card)
  const group = memberOf(desk, card.groupId)
  await group.canWrite()
  group.write('hello')
  const answers = [expect.stringMatching(/^You wrote “hello”/), 'That makes 5 letters.']
  await eventually(() => expect(group.texts()).toEqual(expect.arrayContaining(answers)))

  async function stage(bytes: Uint8Array, sendAs: 'file' | 'image'): Promise<string> {
    const path = join(dir, randomUUID())
    writeFileSync(path, bytes)
    const uri = await desk
      .data()
      .attachmentMedia.stage({ id: randomUUID(), bytes: bytes.length, sendAs }, { path })
    if (uri) return uri
    throw new Error('the account keeps no files')
  }
  const newest = async () => {
    const row = (await chat.rows()).at(-1)
    return row?.fromMe === false ? row : undefined
  }
  await chat.run({ action: 'begin-reply', messageId: (await chat.rows())[0].id })
  await chat.write('Hello')
  await eventually(async () => expect((await newest())?.reply?.summary).toBe('Hello'))

  const pictures = await Promise.all([photo(100), photo(200)])
  const uris = await Promise.all(pictures.map((bytes) => stage(bytes, 'image')))
  await messages.sendAlbumMessage(
    id,
    uris.map((uri) => ({ uri, mime: 'image/png' })),
  )
  await eventually(async () =>
    expect((await newest())?.body).toMatchObject({ kind: 'album', images: [{}, {}] }),
  )

  const file = { kind: 'file', name: 'report.pdf' } as const
  const uri = await stage(Buffer.from('abc'), 'file')
  await messages.sendMediaMessage(id, uri, 'application/pdf', 0, 0, file)
  await eventually(async () =>
    expect((await newest())?.body).toMatchObject({ asset: { name: 'About report.txt' } }),
  )
}, 180_000)

it('answers in a group, too', async () => {
  const { network } = await openNetwork()
  const { desk, did } = await signedIn(network.net)
  const { id } = await eventually(() => entryOf(desk))
  const ada = desk.core().messages.getConversation(id)?.did ?? ''
  const groups = groupsOf(desk)
  await groups.ready()
  const groupId = groups.newGroupId()
  await groups.create(
    { private: false, ownerDid: did, groupId, name: 'Friends', memberDids: [ada] },
    { uploadGroupAvatarUri: async (uri) => uri, onAvatarFailure() {} },
  )

  const group = memberOf(desk, groupId)
  await group.canWrite()
  group.write('hello')
  await group.shows('hello', expect.stringMatching(/^You wrote “hello”/))
}, 180_000)
