import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { changeByte, cutAfter, lengthen, type RequestAction, trickle } from '@quorl/dev-network'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { attachmentsOn, twoAccounts } from './testing/attachments.ts'

vi.setConfig({ testTimeout: 60_000 })
beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

const MIB = 1024 * 1024

it.each([0, 8 * MIB, 8 * MIB + 1, 20 * MIB])('brings a file of %i bytes', async (size) => {
  const { alice, bob } = await twoAccounts()
  const bytes = randomBytes(size)
  const sent: number[] = []
  const received: number[] = []
  const item = await alice.send(bytes, (ratio) => sent.push(ratio))
  const path = await bob.obtain(item, 'file', { onProgress: (ratio) => received.push(ratio) })

  expect(readFileSync(path).equals(bytes)).toBe(true)
  expect(bob.cachedPath(item, 'file')).toBe(path)
  expect(bob.files()).toHaveLength(1)
  for (const ratios of [sent, received]) {
    expect(ratios).toEqual(ratios.toSorted((a, b) => a - b))
    expect(ratios.at(-1)).toBe(1)
  }
})

describe('a transfer that fails at first', () => {
  const bytes = randomBytes(9 * MIB)

  it.each<[string, string, RequestAction]>([
    ['an upload that is cut', 'PUT', { bytes: cutAfter(4 * MIB) }],
    ['an upload that a proxy answers', 'PUT', { body: '\n<html>Welcome to the hotel</html>' }],
    ['an upload that the store has no time for', 'PUT', { status: 503, code: 'ERR_BUSY' }],
    ['an upload whose answer is lost', 'PUT', 'cut-after-applying'],
    ['a download that is cut', 'GET', { bytes: cutAfter(4 * MIB) }],
    ['a download that gets no answer', 'GET', 'cut'],
  ])('finishes by itself: %s', async (_, method, action) => {
    const { net, alice, bob } = await twoAccounts()
    const fault = net.faults.on({ path: `${method} /objects/`, times: 1 }, action)
    const path = await bob.obtain(await alice.send(bytes), 'file')
    expect([fault.hits, readFileSync(path).equals(bytes)]).toEqual([1, true])
    expect([alice.files().length, bob.files().length]).toEqual([1, 1])
  })

  it.each<[string, RequestAction]>([
    ['MEDIA_DECRYPT_FAILED', { bytes: changeByte(5 * MIB) }],
    ['ERR_MEDIA_SIZE', { bytes: lengthen(1) }],
    ['ERR_DOWNLOAD', { status: 404, code: 'ERR_NOT_FOUND' }],
  ])('leaves nothing behind, and can be begun again: %s', async (code, action) => {
    const { net, alice, bob } = await twoAccounts()
    const item = await alice.send(bytes)
    const fault = net.faults.on({ path: 'GET /objects/' }, action)
    await expect(bob.obtain(item, 'file')).rejects.toMatchObject({ code })
    expect([bob.files(), bob.cachedPath(item, 'file')]).toEqual([[], undefined])
    fault.lift()
    expect(readFileSync(await bob.obtain(item, 'file')).equals(bytes)).toBe(true)
  })
})

it('ends at once when it is cancelled or its account closes, and leaves no part', async () => {
  const { net, alice, bob } = await twoAccounts()
  const item = await alice.send(randomBytes(9 * MIB))
  net.faults.on({ path: '/objects/' }, { bytes: trickle(1024, 50) })

  const cancelling = new AbortController()
  const begun = Promise.withResolvers<void>()
  const onProgress = (ratio: number) => ratio > 0 && begun.resolve()
  const download = bob.obtain(item, 'file', { signal: cancelling.signal, onProgress })
  await begun.promise
  cancelling.abort()
  await expect(download).rejects.toMatchObject({ code: 'ERR_CANCELLED' })
  expect(bob.files()).toEqual([])

  const uri = await alice.stageBytes(randomBytes(9 * MIB))
  const uploading = Promise.withResolvers<void>()
  const upload = alice.mediaUpload.prepareFileFrame(uri, { onProgress: () => uploading.resolve() })
  await uploading.promise
  alice.close()
  await expect(upload).rejects.toMatchObject({ code: 'ERR_CANCELLED' })
  await alice.discard([uri])
  expect(alice.files().filter((name) => !name.startsWith('pending'))).toHaveLength(1)
  await expect(alice.obtain(item, 'file')).rejects.toThrow('ERR_TRANSFER_INTERRUPTED')
})

it('removes what a killed program has left of its transfers, and nothing else', async () => {
  const { net, alice } = await twoAccounts()
  const uri = await alice.stageBytes(randomBytes(1))
  const { directory, files } = alice
  const kept = files()
  mkdirSync(join(directory, 'receive-a1B2c3'))
  for (const name of ['receive-a1B2c3/0.part', 'chunk-1', 'part-1']) {
    writeFileSync(join(directory, name), 'x')
  }
  attachmentsOn(net, join(directory, '..'), alice.account)
  expect(files()).toEqual(kept)
  expect(uri).toBe(`pending-media/${kept[0]}`)
})
