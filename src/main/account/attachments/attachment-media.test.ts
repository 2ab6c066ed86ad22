import { randomBytes, randomUUID } from 'node:crypto'
import { readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { MediaItem } from '@quorl/app-core/domains/message'
import { sealForFrame } from '@quorl/app-core/domains/message/media'
import { mediaKey } from '@quorl/app-core/gateways'
import sharp from 'sharp'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { type attachmentsOn, twoAccounts } from './testing/attachments.ts'

vi.setConfig({ testTimeout: 60_000 })
beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

type Attachments = ReturnType<typeof attachmentsOn>

const photo = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'red' } })
    .jpeg()
    .toBuffer()

/** Stores a sealed object, as a picture or its preview is. */
async function storeSealed({ sender }: Attachments, bytes: Uint8Array) {
  const { ciphertext, ref } = sealForFrame(bytes)
  const url = await sender.presignMedia(mediaKey(ref.sha256), 'put')
  await sender.uploadCiphertext(url, ciphertext)
  return ref
}

const picture = async (from: Attachments, bytes: Uint8Array): Promise<MediaItem> => ({
  mime: 'image/jpeg',
  ref: await storeSealed(from, bytes),
})

describe('a picture', () => {
  it('is fetched once for all who ask, and for those who stay when others leave', async () => {
    const { net, alice, bob } = await twoAccounts()
    const bytes = await photo(30, 20)
    const item = await picture(alice, bytes)
    const fetched = net.faults.on({ path: 'GET /objects/' }, { delay: 200 })
    const leaving = new AbortController()
    const left = bob.obtain(item, 'image', { signal: leaving.signal })
    const stayed = [bob.obtain(item, 'image'), bob.obtain(item, 'image')]
    leaving.abort()
    await expect(left).rejects.toMatchObject({ code: 'ERR_IMAGE_CANCELLED' })
    const paths = await Promise.all(stayed)
    expect(paths.map((path) => readFileSync(path).equals(bytes))).toEqual([true, true])
    expect(fetched.hits).toBe(1)

    truncateSync(paths[0], 1)
    expect(bob.cachedPath(item, 'image')).toBeUndefined()
    expect(readFileSync(await bob.obtain(item, 'image')).equals(bytes)).toBe(true)
  })

  it('that was sent is on the disk once, and stays when its source goes', async () => {
    const { alice } = await twoAccounts()
    const bytes = await photo(2000, 1000)
    const uri = await alice.stageBytes(bytes, 'image')
    const read = await alice.sender.readBytes(uri)
    const item = await picture(alice, read)
    if (!item.ref) throw new Error('nothing was sealed')
    const cached = await alice.sender.saveCachedImage(alice.account.did, item.ref, read)

    const path = alice.cachedPath(item, 'image') ?? ''
    expect(statSync(path).nlink).toBeGreaterThan(1)
    const { did } = alice.account
    expect(await alice.pendingSources.archivePendingSources([uri], did, [item])).toEqual([cached])
    await alice.discard([uri, cached])
    expect(readFileSync(path).equals(bytes)).toBe(true)
  })
})

describe('a thumbnail', () => {
  it('is small however large the picture is, and needs no download where the picture is', async () => {
    const { alice } = await twoAccounts()
    const uri = await alice.stageBytes(await photo(3000, 1500), 'image')
    const item = { mime: 'image/jpeg', ref: { ck: '', nonce: '', sha256: '', size: 9 } }
    const shown = alice.thumbnail(item, uri, false)
    const { width, height } = await sharp(await shown?.read()).metadata()
    expect([width, height]).toEqual([520, 260])
    expect(alice.thumbnail(item, undefined, false)).toBeUndefined()
  })

  it('is the preview that came with the item, unless that is a bomb or no picture', async () => {
    const { alice, bob } = await twoAccounts()
    const film = { mime: 'video/mp4', ref: { ck: 'a', nonce: 'b', sha256: 'c', size: 9 } }
    const small = await photo(40, 30)
    const shown = bob.thumbnail(
      { ...film, thumbnail: await storeSealed(alice, small) },
      undefined,
      true,
    )
    expect(Buffer.compare((await shown?.read()) ?? randomBytes(1), small)).toBe(0)

    const bomb = await photo(9000, 9000)
    for (const bytes of [bomb, Buffer.from('GIF89a'), Buffer.from('<svg/>')]) {
      const item = { ...film, thumbnail: await storeSealed(alice, bytes) }
      await expect(bob.thumbnail(item, undefined, true)?.read()).rejects.toThrow(
        'ERR_PREVIEW_FAILED',
      )
    }
  })
})

it('stages a chosen file once, with the cover of a video', async () => {
  const { alice } = await twoAccounts()
  const path = join(alice.directory, '..', 'film')
  writeFileSync(path, 'film')
  const film = { id: randomUUID(), bytes: 4, sendAs: 'video' } as const
  await expect(alice.stage(film, { path })).rejects.toThrow('ERR_PREVIEW_FAILED')
  expect(alice.files()).toEqual([])

  const thumbnail = await sharp(await photo(40, 30))
    .png()
    .toBuffer()
  const uri = await alice.stage(film, { path, thumbnail })
  await expect(alice.stage(film, { path, thumbnail })).rejects.toThrow('EEXIST')
  const cover = await alice.sender.readBytes(await alice.sender.resolveVideoCover(uri))
  expect(await sharp(cover).metadata()).toMatchObject({ format: 'jpeg', width: 40 })
  await alice.discard([uri])
  expect(alice.files()).toEqual([])
})

it.each([
  'pending-media/0F8FAD5B-D9CB-469F-A165-70867728950E',
  'pending-media/../../secret',
  '/etc/passwd',
  'ab'.repeat(32),
  '',
])('reads no file that a row makes up: %s', async (uri) => {
  const { alice } = await twoAccounts()
  await expect(alice.sender.readBytes(uri)).rejects.toThrow('ERR_FILE_GRANT')
  expect(await alice.sizes.checkLocalMediaSize(uri)).toEqual({ ok: false, reason: 'unavailable' })
})
