import { rmSync, writeFileSync } from 'node:fs'
import { parseMedia } from '@quorl/app-core/domains/message'
import { expect, it, vi } from 'vitest'
import { type Chat, eventually, listOf, refused } from './chats.ts'
import { choosing, photo } from './chosen-files.ts'
import type { Desk } from './desk.ts'

vi.setConfig({ testTimeout: 90_000 })

/** What each message with files brings. */
function media(desk: Desk) {
  const [{ messages }] = desk.core().messages.snapshot()
  return messages.flatMap(({ text }) => {
    const frame = parseMedia(text)
    return frame
      ? [{ frame, what: [frame.name ?? frame.items?.length ?? frame.mediaType, frame.caption] }]
      : []
  })
}

const namesIn = (desk: Desk) => media(desk).map(({ what: [name] }) => name)

/** Of the files that are taken over for sending, this one waits. */
function holdCopy(desk: Desk, nth: number) {
  const { attachmentMedia } = desk.data()
  const { stage } = attachmentMedia
  const { promise: copying, resolve: noteCopy } = Promise.withResolvers<void>()
  const { promise: end, resolve: goOn } = Promise.withResolvers<void>()
  const held = vi.spyOn(attachmentMedia, 'stage').mockImplementation(async (asset, source) => {
    if (held.mock.calls.length === nth) {
      noteCopy()
      await end
    }
    return stage(asset, source)
  })
  return { copying, goOn }
}

it('sends twelve pictures, a film and a document in their order, with the caption on the first', async () => {
  const { chat, bob, make, choose, draft } = await choosing()
  for (let at = 0; at < 12; at++) make(`${at}.png`, await photo(at))
  make('film.mp4', '\0\0\0\x10ftypisom\0\0\0\0')
  make('notes.txt', 'notes')
  await choose()
  await chat.run({ action: 'set-caption', text: ' our trip ' })
  expect(await draft()).toMatchObject({
    status: 'confirming',
    caption: ' our trip ',
    plan: [
      { kind: 'album', caption: 'our trip' },
      { kind: 'album' },
      { kind: 'video' },
      { kind: 'file' },
    ],
  })

  expect(await chat.run({ action: 'submit-attachments' })).toMatchObject({ ok: true })
  expect(await draft()).toEqual({ status: 'closed' })
  await eventually(() =>
    expect(media(bob.desk).map(({ what }) => what)).toEqual([
      [9, 'our trip'],
      [3, undefined],
      ['video', undefined],
      ['notes.txt', undefined],
    ]),
  )
  bob.chat.look()
  await eventually(async () => expect(new Set(await chat.statuses())).toEqual(new Set(['read'])))
})

it.each<[string, number, (path: string) => void]>([
  ['the first one, which has changed', 0, (path) => writeFileSync(path, 'something else')],
  ['one in the middle, which is gone', 1, rmSync],
  ['the last one, which is gone', 2, rmSync],
])('brings back what can no longer be sent, and sends the rest: %s', async (_, at, spoil) => {
  const { chat, bob, make, choose, draft } = await choosing()
  const names = ['a.txt', 'b.txt', 'c.txt']
  const paths = names.map((name) => make(name, name))
  await choose()
  await chat.run({ action: 'set-caption', text: 'as promised' })
  spoil(paths[at])
  const submitted = await chat.run({ action: 'submit-attachments' })
  expect(submitted).toEqual(refused('ERR_FILE_UNAVAILABLE'))
  const selection = { items: [{ name: names[at] }] }
  expect(await draft()).toMatchObject({ status: 'failed', selection, caption: '' })
  const [first, second] = names.filter((name) => name !== names[at])
  await eventually(() =>
    expect(media(bob.desk).map(({ what }) => what)).toEqual([
      [first, 'as promised'],
      [second, undefined],
    ]),
  )
})

it.each<[string, (chat: Chat) => unknown]>([
  ['the dialog', (chat) => chat.run({ action: 'close-attachments' })],
  ['the chat', (chat) => chat.thread.close()],
])(
  'shows all files at once, and sends them in their order, though %s is closed',
  async (_, close) => {
    const { net, chat, alice, bob, make, choose } = await choosing()
    const line = Promise.withResolvers<void>()
    const held = net.faults.on(
      { path: 'PUT /objects/' },
      {
        async *bytes(body) {
          await line.promise
          yield* body
        },
      },
    )
    const names = Array.from({ length: 30 }, (_, at) => `${at}.txt`)
    for (const name of names) make(name, name)
    await choose()
    void chat.run({ action: 'submit-attachments' })
    close(chat)

    await eventually(() => expect(namesIn(alice.desk)).toEqual(names))
    await eventually(() => expect(held.hits).toBe(2))
    expect(namesIn(bob.desk)).toEqual([])
    line.resolve()
    await eventually(() => expect(namesIn(bob.desk)).toEqual(names))
  },
)

it('sends the files although they are deleted, and their page is gone, before all are taken over', async () => {
  const { chat, alice, bob, make, choose } = await choosing()
  const { copying, goOn } = holdCopy(alice.desk, 1)
  const names = ['a.txt', 'b.txt']
  const paths = names.map((name) => make(name, name))
  await choose()
  void chat.run({ action: 'submit-attachments' })
  await copying
  for (const path of paths) rmSync(path)
  const { chatFiles, window } = alice.desk
  chatFiles.resetWindow(window.page.id)
  goOn()
  await eventually(() => expect(namesIn(bob.desk)).toEqual(names))
})

it('puts no more files into a chat that is deleted meanwhile, which would bring it back', async () => {
  const { net, chat, alice, make, choose } = await choosing()
  const { desk, did } = alice
  const { copying, goOn } = holdCopy(desk, 1)
  make('a.txt', 'a')
  await choose()
  const submitted = chat.run({ action: 'submit-attachments' })
  await copying
  net.faults.on({ path: '/v1/messages', account: did }, 'silent')
  const { conversationId } = chat
  await desk.conversations.perform({ action: 'delete', session: desk.session(), conversationId })
  goOn()
  expect(await submitted).toEqual(refused('ERR_MESSAGE_NOT_FOUND'))
  expect(await listOf(desk)).toEqual([])
})

it.each([1, 2, 3])(
  'leaves out what a cancel finds outside the chat, from file %i on',
  async (at) => {
    const { chat, alice, bob, make, choose, draft } = await choosing()
    const names = ['a.txt', 'b.txt', 'c.txt']
    const inChat = names.slice(0, at - 1)
    const { copying, goOn } = holdCopy(alice.desk, at)
    for (const name of names) make(name, name)
    await choose()
    const submitted = chat.run({ action: 'submit-attachments' })
    await copying
    expect((await chat.run({ action: 'cancel-attachments' })).ok).toBe(true)

    make('d.txt', 'chosen since')
    await choose()
    goOn()
    expect(await submitted).toMatchObject({ ok: true })
    expect(await draft()).toMatchObject({ status: 'confirming', plan: [{}] })
    await chat.run({ action: 'submit-attachments' })
    await eventually(() => expect(namesIn(bob.desk)).toEqual([...inChat, 'd.txt']))
  },
)

it.each([
  ['brings the dialog back that was closed', [], 'b.txt'],
  ['leaves the dialog alone that was opened since', ['d.txt'], 'd.txt'],
])('%s, when a file cannot be sent', async (_, since, shown) => {
  const { chat, alice, bob, make, choose, draft } = await choosing()
  const { copying, goOn } = holdCopy(alice.desk, 1)
  make('a.txt', 'a')
  const path = make('b.txt', 'b')
  await choose()
  rmSync(path)
  const submitted = chat.run({ action: 'submit-attachments' })
  await copying
  await chat.run({ action: 'close-attachments' })
  for (const name of since) {
    make(name, 'chosen since')
    await choose()
  }
  goOn()
  expect(await submitted).toEqual(refused('ERR_FILE_UNAVAILABLE'))
  expect(await draft()).toMatchObject({ selection: { items: [{ name: shown }] } })
  await eventually(() => expect(namesIn(bob.desk)).toEqual(['a.txt']))
})

it('goes on with the rest after the disk was full', async () => {
  const { chat, alice, bob, make, choose, draft } = await choosing()
  make('a.txt', 'a')
  make('b.txt', 'b')
  await choose()
  await chat.run({ action: 'set-caption', text: 'two texts' })
  const { attachmentMedia } = alice.desk.data()
  if (!attachmentMedia) throw new Error('the account keeps no files')
  const { stage } = attachmentMedia
  const full = vi.spyOn(attachmentMedia, 'stage').mockImplementation(async (asset, source) => {
    if (full.mock.calls.length === 1) return stage(asset, source)
    throw Object.assign(new Error('full'), { code: 'ENOSPC' })
  })
  expect(await chat.run({ action: 'submit-attachments' })).toEqual(refused('ERR_DISK_FULL'))
  const error = { code: 'ERR_DISK_FULL' }
  expect(await draft()).toMatchObject({ status: 'failed', caption: '', plan: [{}], error })

  full.mockRestore()
  await chat.run({ action: 'submit-attachments' })
  await eventually(() =>
    expect(media(bob.desk).map(({ what }) => what)).toEqual([
      ['a.txt', 'two texts'],
      ['b.txt', undefined],
    ]),
  )
})
