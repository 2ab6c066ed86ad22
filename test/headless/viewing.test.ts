import { existsSync, readdirSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs'
import { basename, join } from 'node:path'
import { mediaFrameItems, parseMedia } from '@quorl/app-core/domains/message'
import { didKey } from '@quorl/app-core/lib'
import { expect, it, vi } from 'vitest'
import { temporaryDirectory } from '../../packages/persistence/src/testing/database.ts'
import { type Chat, eventually, openOnly, refused, restart } from './chats.ts'
import { choosing, photo } from './chosen-files.ts'

vi.setConfig({ testTimeout: 90_000 })

/** The failure of a command, or how far it is. */
async function outcomeOf(chat: Chat, requestId: string) {
  const operation = (await chat.view()).operations[requestId]
  return operation.status === 'failed' ? operation.error.code : operation.status
}

it('shows what a picture is before it is fetched, then the picture itself', async () => {
  const { chat, alice, bob, net, make, choose } = await choosing()
  const pictures = [await photo(1), await photo(2)]
  for (const [at, picture] of pictures.entries()) make(`${at}.png`, picture)
  make('notes.txt', 'notes')
  await choose()
  await chat.run({ action: 'set-caption', text: 'two reds' })
  await chat.run({ action: 'submit-attachments' })

  const received = async () => (await bob.chat.rows()).slice(-2)
  await eventually(async () =>
    expect(await received()).toMatchObject([
      { body: { kind: 'album', caption: 'two reds', images: [{ width: 40, height: 30 }, {}] } },
      { body: { kind: 'file', asset: { name: 'notes.txt', bytes: 5 } } },
    ]),
  )
  const [album] = await received()
  const images = album?.body.kind === 'album' ? album.body.images : []
  const ids = images.map(({ id }) => id)
  const tile = await bob.desk.chatFiles.resource(images[0]?.displayUrl ?? '')
  expect(tile.mime).toBe('image/jpeg')

  await bob.chat.run({ action: 'preview', assetId: ids[0] })
  const navigation = { index: 0, count: 2 }
  const viewed = async () => (await bob.chat.view()).viewer
  expect(await viewed()).toEqual({ status: 'thumbnail', assetId: ids[0], navigation })
  await bob.chat.run({ action: 'download', assetId: ids[0], intent: 'background' })
  const here = { status: 'downloaded' }
  const downloads = async () => (await bob.chat.view()).downloads
  await eventually(async () =>
    expect(await downloads()).toEqual({ [ids[0]]: here, [ids[1]]: here }),
  )

  await bob.chat.run({ action: 'step-media', direction: 'next' })
  const shown = await eventually(async () => {
    const viewer = await viewed()
    if (viewer.status !== 'image') throw new Error(viewer.status)
    return viewer
  })
  expect(shown.navigation).toEqual({ index: 1, count: 2 })
  const { bytes } = await bob.desk.chatFiles.resource(shown.displayUrl)
  expect(Buffer.from(bytes)).toEqual(pictures[1])
  await bob.chat.run({ action: 'close-viewer' })
  await eventually(() => expect(bob.desk.chatFiles.resource(shown.displayUrl)).rejects.toThrow())

  // The sender has them already.
  expect(Object.values((await alice.chat.view()).downloads)).toEqual([here, here, here])

  // Nor does anybody fetch a picture twice, whatever happens to the program.
  const again = await openOnly(await restart(net, bob.desk))
  const fetches = net.faults.on({ path: 'GET /objects/' }, { status: 404, code: 'ERR_MISSING' })
  await eventually(async () => expect(Object.keys((await again.view()).downloads)).toEqual(ids))
  await again.run({ action: 'preview', assetId: ids[0] })
  await eventually(async () => expect((await again.view()).viewer.status).toBe('image'))
  expect(fetches.hits).toBe(0)
})

it('offers a picture anew whose file is gone or damaged', async () => {
  const { chat, bob, make, choose } = await choosing()
  make('0.png', await photo(1))
  await choose()
  await chat.run({ action: 'submit-attachments' })
  const assetId = await eventually(async () => {
    const body = (await bob.chat.rows()).at(-1)?.body
    if (body?.kind !== 'image') throw new Error(body?.kind)
    return body.asset.id
  })
  const folder = join(bob.desk.disk.media, didKey(bob.did))
  const sizes = () => readdirSync(folder).map((name) => statSync(join(folder, name)).size)

  for (const damage of [rmSync, (file: string) => truncateSync(file, 10)]) {
    await bob.chat.run({ action: 'download', assetId, intent: 'background' })
    const here = { [assetId]: { status: 'downloaded' } }
    await eventually(async () => expect((await bob.chat.view()).downloads).toEqual(here))
    for (const name of readdirSync(folder)) damage(join(folder, name))
    expect(sizes().filter((size) => size > 10)).toEqual([])

    await bob.chat.run({ action: 'preview', assetId })
    const { viewer, downloads } = await bob.chat.view()
    expect([viewer.status, downloads]).toEqual(['thumbnail', {}])
  }
})

it('goes on showing an own picture whose message leaves meanwhile', async () => {
  const { chat, alice, net, make, choose } = await choosing()
  make('a.png', await photo(1))
  await choose()
  net.faults.on({ push: true, account: alice.did }, { delay: 2000 })
  await chat.run({ action: 'submit-attachments' })
  const assetId = await eventually(async () => {
    const [uploaded] = Object.keys((await chat.view()).downloads)
    if (uploaded) return uploaded
    throw new Error('it is not uploaded yet')
  })
  await chat.run({ action: 'preview', assetId })
  await eventually(async () => expect((await chat.view()).viewer.status).toBe('image'))

  await eventually(async () => expect((await chat.statuses()).at(-1)).toMatch(/sent|delivered/))
  const { id } = (await chat.rows()).at(-1) ?? {}
  const navigation = { index: 0, count: 1 }
  const shown = { status: 'image', assetId: `${id}/0`, navigation }
  expect((await chat.view()).viewer).toMatchObject(shown)
})

it('shows and saves own pictures and films that could not be sent, and still sends them', async () => {
  const target = join(temporaryDirectory(), 'saved')
  const { chat, alice, bob, net, make, choose } = await choosing({ save: async () => target })
  const track = `\0\0\0$trak\0\0\0\x1cmdia\0\0\0\x14hdlr${'\0'.repeat(8)}vide`
  const film = Buffer.from(`\0\0\0\x10ftypisom\0\0\0\0\0\0\0,moov${track}`)
  const contents = [await photo(1), await photo(2), film]
  for (const [at, name] of ['0.png', '1.png', 'film.mp4'].entries()) make(name, contents[at])
  await choose()
  const fault = net.faults.on({ path: 'PUT /objects/' }, { status: 500, code: 'ERR_STORAGE' })
  await chat.run({ action: 'submit-attachments' })
  await eventually(async () =>
    expect(await chat.statuses()).toEqual(['delivered', 'failed', 'failed']),
  )

  const [, album, video] = await chat.rows()
  await chat.run({ action: 'preview', assetId: `${album.id}/0` })
  for (const [index, content] of contents.entries()) {
    const displayUrl = await eventually(async () => {
      const { viewer } = await chat.view()
      expect(viewer).toMatchObject({ navigation: { index, count: 3 } })
      return 'displayUrl' in viewer ? viewer.displayUrl : expect.fail(viewer.status)
    })
    const { bytes } = await alice.desk.chatFiles.resource(displayUrl)
    expect(Buffer.from(bytes)).toEqual(content)
    await chat.run({ action: 'step-media', direction: 'next' })
  }
  await chat.run({ action: 'save-as', assetId: `${video.id}/0` })
  await eventually(() => expect(readFileSync(target)).toEqual(film))

  fault.lift()
  for (const { id } of [album, video]) await chat.run({ action: 'retry-message', messageId: id })
  await eventually(async () =>
    expect((await bob.chat.rows()).map(({ body }) => body.kind)).toEqual([
      'text',
      'album',
      'video',
    ]),
  )
})

/** Bob has been sent a file, and has not fetched it. */
async function sentFile() {
  const { chat, bob, net, make, choose } = await choosing()
  make('notes.txt', 'notes')
  await choose()
  await chat.run({ action: 'submit-attachments' })
  const assetId = await eventually(async () => {
    const body = (await bob.chat.rows()).at(-1)?.body
    if (body?.kind !== 'file') throw new Error(body?.kind)
    return body.asset.id
  })
  const download = () => bob.chat.run({ action: 'download', assetId, intent: 'background' })
  const state = async () => (await bob.chat.view()).downloads[assetId]
  return { bob, net, assetId, download, state }
}

it('offers a download again that has failed', async () => {
  const { bob, net, download, state } = await sentFile()
  const fault = net.faults.on({ path: 'GET /objects/' }, { status: 404, code: 'ERR_MISSING' })
  await download()
  await eventually(async () => expect(await state()).toMatchObject({ status: 'failed' }))
  expect(fault.hits).toBeGreaterThan(0)
  fault.lift()
  await download()
  await eventually(async () => expect(await state()).toEqual({ status: 'downloaded' }))
  expect(await bob.chat.run({ action: 'seek', positionMs: 1 })).toEqual(
    refused('ERR_INVALID_STATE'),
  )
})

it('fetches a file anew whose last request was cancelled and has no answer yet', async () => {
  const { bob, net, assetId, download, state } = await sentFile()
  const slow = net.faults.on({ path: '/v1/media/presign', times: 1 }, { delay: 5000 })
  await download()
  await eventually(async () => expect(slow.hits).toBe(1))
  await bob.chat.run({ action: 'cancel-download', assetId })
  await download()
  await eventually(async () => expect(await state()).toEqual({ status: 'downloaded' }))
})

it.each([1, 2])('has %i pictures that came although they were cancelled', async (count) => {
  const { chat, bob, make, choose } = await choosing()
  for (let red = 0; red < count; red++) make(`${red}.png`, await photo(red))
  await choose()
  await chat.run({ action: 'submit-attachments' })
  await eventually(async () => expect(await bob.chat.rows()).toHaveLength(2))
  const downloads = async () => Object.values((await bob.chat.view()).downloads)
  expect(await downloads()).toEqual([])
  // As the last step of a download, which nothing ends any more.
  const { attachmentMedia } = bob.desk.data()
  const [, { text }] = bob.desk.core().messages.snapshot()[0].messages
  for (const item of mediaFrameItems(parseMedia(text) ?? expect.fail('no picture has come'))) {
    await attachmentMedia.obtain(item, 'image')
  }

  const assetId = `${(await bob.chat.rows())[1].id}/0`
  await bob.chat.run({ action: 'download', assetId, intent: 'background' })
  const here = Array.from({ length: count }, () => ({ status: 'downloaded' }))
  await eventually(async () => expect(await downloads()).toEqual(here))
})

it('ends what is left of an album on its way, also after one of its pictures has failed', async () => {
  const { chat, bob, net, make, choose } = await choosing()
  for (const red of [1, 2]) make(`${red}.png`, await photo(red))
  await choose()
  await chat.run({ action: 'submit-attachments' })
  const ids = await eventually(async () => {
    const body = (await bob.chat.rows()).at(-1)?.body
    if (body?.kind !== 'album') throw new Error(body?.kind)
    return body.images.map(({ id }) => id)
  })
  const states = async () => {
    const { downloads } = await bob.chat.view()
    return ids.flatMap((id) => downloads[id]?.status ?? [])
  }

  net.faults.on({ path: 'GET /objects/', times: 1 }, { status: 404, code: 'ERR_MISSING' })
  net.faults.on({ path: 'GET /objects/' }, { delay: 60_000 })
  await bob.chat.run({ action: 'download', assetId: ids[0], intent: 'background' })
  await eventually(async () => expect((await states()).sort()).toEqual(['downloading', 'failed']))
  const { downloads } = await bob.chat.view()
  const [failed = ''] = ids.filter((id) => downloads[id]?.status === 'failed')
  await bob.chat.run({ action: 'cancel-download', assetId: failed })
  expect(await states()).toEqual([])
})

it('goes back to the small picture at a failure, and stops waiting for one that was left', async () => {
  const { chat, bob, net, make, choose } = await choosing()
  for (const red of [1, 2]) make(`${red}.png`, await photo(red))
  await choose()
  await chat.run({ action: 'submit-attachments' })
  await eventually(async () => expect(await bob.chat.rows()).toHaveLength(2))
  const [, { id }] = await bob.chat.rows()
  const open = (requestId: string) =>
    bob.chat.run({ action: 'download', assetId: `${id}/0`, intent: 'open' }, requestId)
  const seen = async () => {
    const { viewer, downloads } = await bob.chat.view()
    return { viewer, downloads }
  }
  const tile = (index: number) => ({
    ...{ status: 'thumbnail', assetId: `${id}/${index}` },
    navigation: { index, count: 2 },
  })

  const fault = net.faults.on({ path: 'GET /objects/' }, { status: 404, code: 'ERR_MISSING' })
  await open('first')
  const error = { code: 'ERR_DOWNLOAD_FAILED' }
  const downloads = { [`${id}/0`]: { status: 'failed', error } }
  await eventually(async () => expect(await seen()).toEqual({ viewer: tile(0), downloads }))
  fault.lift()

  const slow = net.faults.on({ path: 'GET /objects/' }, { delay: 60_000 })
  await open('second')
  await eventually(() => expect(slow.hits).toBe(1))
  expect(await seen()).toMatchObject({ viewer: { status: 'loading' } })
  await bob.chat.run({ action: 'step-media', direction: 'next' })
  expect(await seen()).toEqual({ viewer: tile(1), downloads: {} })
  await eventually(async () => expect(await outcomeOf(bob.chat, 'second')).toBe('succeeded'))
})

it('gives the small picture of a message another address after an outage', async () => {
  const { chat, bob, net, make, choose } = await choosing()
  make('0.png', await photo(1))
  await choose()
  const outage = net.faults.on({ path: 'GET /objects/' }, 'cut')
  await chat.run({ action: 'submit-attachments' })
  const fetchTile = async () => {
    const body = (await bob.chat.rows()).at(-1)?.body
    const url = body?.kind === 'image' ? body.asset.displayUrl : undefined
    if (!url) throw new Error('no picture has come')
    return bob.desk.chatFiles.resource(url)
  }
  await eventually(() => expect(fetchTile()).rejects.toThrow('ECONNRESET'))
  outage.lift()
  for (const result of ['fail', 'ok'] as const) {
    bob.desk.data().noteNetStep('waku', result)
    await bob.chat.view()
  }
  expect(await fetchTile()).toMatchObject({ mime: 'image/jpeg' })
})

it('lets a small picture come later that has failed while the connection was there', async () => {
  const { chat, bob, net, make, choose } = await choosing()
  const seen = new Set<string>()
  const results: string[] = []
  // As the page, which asks for each address once, and for nothing by itself.
  await bob.chat.thread.subscribe((change) => {
    const messages = change.kind === 'snapshot' ? change.snapshot.data.messages : undefined
    const body = messages?.status === 'ready' ? messages.value.at(-1)?.body : undefined
    const url = body?.kind === 'image' ? body.asset.displayUrl : undefined
    if (!url || seen.has(url)) return
    seen.add(url)
    bob.desk.chatFiles.resource(url).then(
      ({ mime }) => results.push(mime),
      ({ code }) => results.push(code),
    )
  })

  net.faults.on({ path: 'GET /objects/', times: 1 }, 'cut')
  make('0.png', await photo(1))
  await choose()
  await chat.run({ action: 'submit-attachments' })
  await eventually(() => expect(results).toEqual(['ERR_NETWORK', 'image/jpeg']))
})

it('opens a document with the system, unless the user looks at something else by then', async () => {
  const opened: string[] = []
  const open = async (path: string) => void opened.push(basename(path))
  const { chat, bob, net, make, choose } = await choosing({ open })
  make('0.png', await photo(1))
  make('notes.txt', 'notes')
  await choose()
  await chat.run({ action: 'submit-attachments' })
  await eventually(async () => expect(await bob.chat.rows()).toHaveLength(3))
  const [picture, notes] = (await bob.chat.rows()).slice(1).map(({ id }) => `${id}/0`)
  const line = Promise.withResolvers<void>()
  const slow = net.faults.on(
    { path: 'GET /objects/', times: 1 },
    {
      async *bytes(body) {
        await line.promise
        yield* body
      },
    },
  )
  const ask = (requestId: string) =>
    bob.chat.run({ action: 'download', assetId: notes, intent: 'open' }, requestId)

  await ask('first')
  await eventually(() => expect(slow.hits).toBe(1))
  await bob.chat.run({ action: 'preview', assetId: picture })
  line.resolve()
  await eventually(async () => expect(await outcomeOf(bob.chat, 'first')).toBe('succeeded'))
  expect(opened).toEqual([])
  await ask('second')
  await eventually(() => expect(opened).toEqual(['notes.txt']))
})

it('keeps a file busy until it is saved, and saves nothing once that was cancelled', async () => {
  const target = join(temporaryDirectory(), 'saved')
  const chosen = Promise.withResolvers<string>()
  const save = vi.fn(() => chosen.promise)
  const { chat, make, choose } = await choosing({ save })
  make('notes.txt', 'notes')
  await choose()
  await chat.run({ action: 'submit-attachments' })
  await eventually(async () => expect(await chat.statuses()).toEqual(['delivered', 'delivered']))
  const assetId = `${(await chat.rows())[1].id}/0`

  await chat.run({ action: 'save-as', assetId }, 'first')
  await eventually(() => expect(save).toHaveBeenCalled())
  await chat.run({ action: 'save-as', assetId }, 'second')
  await eventually(async () => expect(await outcomeOf(chat, 'second')).toBe('ERR_BUSY'))
  await chat.run({ action: 'cancel-download', assetId })
  chosen.resolve(target)
  await eventually(async () => expect(await outcomeOf(chat, 'first')).toBe('succeeded'))
  expect(existsSync(target)).toBe(false)
})
