import { writeFileSync } from 'node:fs'
import { parseMedia } from '@quorl/app-core/domains/message'
import { expect, it, vi } from 'vitest'
import { eventually, refused } from './chats.ts'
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

it('sends none of the files when one has changed since it was chosen', async () => {
  const { chat, alice, make, choose, draft } = await choosing()
  make('a.txt', 'a')
  const path = make('b.txt', 'b')
  await choose()
  writeFileSync(path, 'something else')
  expect(await chat.run({ action: 'submit-attachments' })).toMatchObject({ ok: false })
  expect(await draft()).toMatchObject({ status: 'failed', plan: [{}, {}] })
  expect(media(alice.desk)).toEqual([])
})

it.each([1, 2, 3])('leaves out what a cancel during file %i finds outside the chat', async (at) => {
  const { net, chat, alice, bob, make, choose, draft } = await choosing()
  const names = ['a.txt', 'b.txt', 'c.txt']
  const inChat = names.slice(0, at)
  const silence = Promise.withResolvers<void>()
  let uploads = 0
  net.faults.on(
    { path: 'PUT /objects/' },
    {
      async *bytes(body) {
        if (++uploads === at) await silence.promise
        yield* body
      },
    },
  )
  const sent = (desk: Desk) => media(desk).map(({ what: [name] }) => name)

  for (const name of names) make(name, name)
  await choose()
  const submitted = chat.run({ action: 'submit-attachments' })
  await eventually(() => expect([uploads, sent(alice.desk)]).toEqual([at, inChat]))
  expect((await chat.run({ action: 'cancel-attachments' })).ok).toBe(true)
  expect([await submitted, await draft()]).toMatchObject([{ ok: true }, { status: 'closed' }])

  make('d.txt', 'chosen since')
  await choose()
  silence.resolve()
  await eventually(() => expect(sent(bob.desk)).toEqual(inChat))
  expect(await draft()).toMatchObject({ status: 'confirming', plan: [{}] })
  await chat.run({ action: 'submit-attachments' })
  await eventually(() => expect(sent(bob.desk)).toEqual([...inChat, 'd.txt']))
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
