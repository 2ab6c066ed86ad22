/*
 * Sends pictures and films from one account and fetches them from another, with real image bytes
 * and real files. The item made by a prepare call is handed straight to the receiving side, so
 * staging, upload, cache and download are tested without a message in between. Inodes, cached
 * paths and counted fetches show what the results alone would not: that nothing is stored or
 * loaded twice.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { MediaItem } from '@quorl/app-core/domains/message'
import sharp from 'sharp'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { type attachmentsOn, itemOf, twoAccounts } from './testing/attachments.ts'

vi.setConfig({ testTimeout: 60_000 })
beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

type Attachments = ReturnType<typeof attachmentsOn>

const photo = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'red' } })
    .jpeg()
    .toBuffer()

/** The header of a JPEG says how large it is. */
async function bomb(): Promise<Buffer> {
  const bytes = await photo(9, 9)
  // FF C0 opens the frame header of a baseline JPEG. Two bytes of marker, two of length and one of
  // precision come first, so the height lies at 5 and the width at 7. The 9 by 9 picture then
  // claims 16,000 by 16,000, or 256 million pixels, in a tiny file.
  const header = bytes.indexOf(Buffer.from([0xff, 0xc0]))
  bytes.writeUInt16BE(16_000, header + 5)
  bytes.writeUInt16BE(16_000, header + 7)
  return bytes
}

async function sendPhoto(from: Attachments, bytes: Uint8Array, owner?: string): Promise<MediaItem> {
  const uri = await from.stageBytes(bytes)
  return itemOf(await from.mediaUpload.prepareImageFrame(uri, { owner }))
}

describe('a picture', () => {
  it('is fetched once for all who ask, and for those who stay when others leave', async () => {
    const { net, alice, bob } = await twoAccounts()
    const bytes = await photo(30, 20)
    const item = await sendPhoto(alice, bytes)
    // The delay keeps the fetch under way while all three ask and one leaves. Without it the
    // download could be over before the abort.
    const fetched = net.faults.on({ path: 'GET /objects/' }, { delay: 200 })
    const leaving = new AbortController()
    const left = bob.obtain(item, 'image', { signal: leaving.signal })
    const stayed = [bob.obtain(item, 'image'), bob.obtain(item, 'image')]
    leaving.abort()
    await expect(left).rejects.toMatchObject({ code: 'ERR_IMAGE_CANCELLED' })
    const paths = await Promise.all(stayed)
    expect(paths.map((path) => readFileSync(path).equals(bytes))).toEqual([true, true])
    expect(fetched.hits).toBe(1)

    // A file cut to one byte no longer counts as cached, so the next obtain has to bring the whole
    // picture back.
    truncateSync(paths[0], 1)
    expect(bob.cachedPath(item, 'image')).toBeUndefined()
    expect(readFileSync(await bob.obtain(item, 'image')).equals(bytes)).toBe(true)
  })

  it('that was sent is on the disk once, and stays when its source goes', async () => {
    const { alice, bob } = await twoAccounts()
    const { did } = alice.account
    const bytes = await photo(2000, 1000)
    const uri = await alice.stageBytes(bytes)
    const progress: number[] = []
    const onProgress = (ratio: number) => progress.push(ratio)
    const item = itemOf(await alice.mediaUpload.prepareImageFrame(uri, { owner: did, onProgress }))
    expect([progress.at(-2), progress.at(-1)]).toEqual([0.99, 1])

    const path = alice.cachedPath(item, 'image') ?? ''
    const source = join(alice.directory, uri.replace('pending-media/', ''))
    // The same inode means that cache and staged source are two names of one file. That is why the
    // picture outlives the discard below, which takes away only the other names.
    expect(statSync(path).ino).toBe(statSync(source).ino)
    const [archived] = await alice.pendingSources.archivePendingSources([uri], did, [item])
    await alice.discard([uri, archived])
    expect(readFileSync(path).equals(bytes)).toBe(true)

    const preview = await bob.thumbnail(item, undefined, false)?.read()
    expect(await sharp(preview).metadata()).toMatchObject({ width: 200, height: 100 })
    // The preview came without the full picture being downloaded.
    expect(bob.cachedPath(item, 'image')).toBeUndefined()
  })

  it('is as high and wide as it is seen, however the camera was held', async () => {
    const { alice } = await twoAccounts()
    // Orientation 6 means a quarter turn when shown, so 30 by 20 stored pixels are seen as 20 by
    // 30. The size passed in below is the unturned one and must not win.
    const lying = await sharp(await photo(30, 20))
      .withMetadata({ orientation: 6 })
      .toBuffer()
    const uri = await alice.stageBytes(lying)
    const text = await alice.mediaUpload.prepareImageFrame(uri, { w: 30, h: 20 })
    expect(itemOf(text)).toMatchObject({ w: 20, h: 30 })
  })

  it('is sent without a preview where none can be made', async () => {
    const { alice } = await twoAccounts()
    const item = await sendPhoto(alice, Buffer.from('GIF89a'), alice.account.did)
    expect([item.thumbnail, item.ref?.size]).toEqual([undefined, 6])
  })
})

describe('a thumbnail', () => {
  it('is small however large the picture is, and there before the picture is sent', async () => {
    const { alice } = await twoAccounts()
    const uri = await alice.stageBytes(await photo(3000, 1500))
    const item = { mime: 'image/jpeg', ref: { ck: '', nonce: '', sha256: '', size: 9 } }
    const shown = await alice.thumbnail(item, uri, false)?.read()
    expect(await sharp(shown).metadata()).toMatchObject({ width: 520, height: 260 })
    // With neither a staged source nor a preview in the item there is nothing to draw from, which
    // gives undefined at once and not a failing read.
    expect(alice.thumbnail(item, undefined, false)).toBeUndefined()
  })

  it('is nothing that would fill the memory, and nothing but a photo', async () => {
    const { alice, bob } = await twoAccounts()
    for (const bytes of [await bomb(), Buffer.from('GIF89a'), Buffer.from('<svg/>')]) {
      const { ref, mime } = await sendPhoto(alice, bytes)
      // Names the sent file as its own preview, so that the receiver has to decode it. The refusal
      // comes on reading, not on asking.
      const shown = bob.thumbnail({ ref, mime, thumbnail: ref }, undefined, false)
      await expect(shown?.read()).rejects.toThrow('ERR_PREVIEW_FAILED')
    }
  })
})

it('takes a film over once, and sends it with its cover', async () => {
  const { alice, bob } = await twoAccounts()
  const path = join(alice.directory, '..', 'film')
  writeFileSync(path, 'film')
  const film = { id: randomUUID(), bytes: 4, sendAs: 'video' } as const
  await expect(alice.stage(film, { path })).rejects.toThrow('ERR_PREVIEW_FAILED')
  expect(alice.files()).toEqual([])

  const thumbnail = await sharp(await photo(40, 30))
    .png()
    .toBuffer()
  const uri = await alice.stage(film, { path, thumbnail })
  // The staged name follows from the id, so staging the same film again meets the existing file
  // and does not overwrite it.
  await expect(alice.stage(film, { path, thumbnail })).rejects.toThrow('EEXIST')
  const item = itemOf(await alice.mediaUpload.prepareVideoFrame(uri, { messageId: 'm1' }))
  await alice.pendingSources.archivePendingSources([uri], alice.account.did, [item])
  await alice.discard([uri])

  for (const side of [alice, bob]) {
    const cover = await side.thumbnail(item, undefined, true)?.read()
    // The cover went in as PNG and comes out as JPEG on both sides.
    expect(await sharp(cover).metadata()).toMatchObject({ format: 'jpeg', width: 40 })
  }
  expect(bob.cachedPath(item, 'video')).toBeUndefined()
  const paths = [alice.cachedPath(item, 'video') ?? '', await bob.obtain(item, 'video')]
  expect(paths.map((path) => readFileSync(path, 'utf8'))).toEqual(['film', 'film'])
})

// A staged URI must match its form exactly: even a UUID in capitals fails, as do a path that
// climbs out, an absolute path, 64 hex digits without the prefix and an empty text. Both ways in
// are tried, keeping a source and sending it, and each refuses with an error of its own.
it.each([
  'pending-media/0F8FAD5B-D9CB-469F-A165-70867728950E',
  'pending-media/../../secret',
  '/etc/passwd',
  'ab'.repeat(32),
  '',
])('reads no file that a row makes up: %s', async (uri) => {
  const { alice } = await twoAccounts()
  const { pendingSources, mediaUpload, account } = alice
  const retained = pendingSources.retainPendingSources(account.did, [uri])
  await expect(retained).rejects.toThrow('ERR_FILE_GRANT')
  await expect(mediaUpload.prepareVoiceFrame(uri, {})).rejects.toThrow('MEDIA_SIZE_UNAVAILABLE')
})
