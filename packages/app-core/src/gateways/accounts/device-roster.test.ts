/*
 * Checks which network read a caller of the device roster ends up with. The fake store numbers its
 * requests and puts the number into the device id, so "read 2" means that the second request
 * supplied the answer. Only `Date` is faked, which lets the tests set the age of a warmed read to
 * the millisecond.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createDeviceRoster } from './device-roster.ts'

const DID = `did:vq:${'ab'.repeat(16)}`

beforeEach(() => vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => vi.useRealTimers())

/** A store whose answers name the request that they belong to. */
function rosterOver(failures = 0) {
  let requests = 0
  const roster = createDeviceRoster({
    resolveStoreForDid: async () => 'https://store',
    serverTimeNow: Date.now,
    async postProto() {
      requests++
      if (requests <= failures) throw new Error('ERR_NETWORK')
      return { devices: [{ deviceId: `read ${requests}` }] }
    },
  })
  const read = async (maxStaleMs?: number) =>
    (await roster.storeListDevices(DID, { maxStaleMs }))[0]?.deviceId
  return { ...roster, read }
}

it('shares a read among those who ask meanwhile, and gives each a copy', async () => {
  const { storeListDevices, read } = rosterOver()
  // The two spellings differ in prefix and letter case but must lead to the same key, or there
  // would be two requests.
  const [first, second] = await Promise.all([
    storeListDevices(DID),
    storeListDevices(DID.toUpperCase().replace('DID:VQ', 'did:vorlink')),
  ])
  expect(first).toEqual([{ deviceId: 'read 1', signerPub: '', revoked: false }])
  expect(second).toEqual(first)
  expect(second[0]).not.toBe(first[0])
  expect(await read()).toBe('read 2')
})

it('uses an early read as long as the caller allows', async () => {
  const { warmStoreDevices, read } = rosterOver()
  warmStoreDevices(DID)
  expect(await read(10_000)).toBe('read 1')
  vi.setSystemTime(Date.now() + 10_000)
  // An age of exactly 10,000 ms still passes. Without a limit the warmed read is ignored, hence
  // request 2.
  expect([await read(10_000), await read()]).toEqual(['read 1', 'read 2'])
  vi.setSystemTime(Date.now() + 1)
  expect(await read(10_000)).toBe('read 3')
})

it('reads anew when the early read failed', async () => {
  const { warmStoreDevices, read } = rosterOver(1)
  warmStoreDevices(DID)
  expect(await read(10_000)).toBe('read 2')
})

it('gives nobody what was read before a change, even one that failed', async () => {
  const { warmStoreDevices, changingDevices, read } = rosterOver()
  warmStoreDevices(DID)
  await read(10_000)
  const change = changingDevices(DID, async () => {
    // The warm-up was request 1 and this read is request 2. The warm-up below is request 3,
    // forgotten when the change fails, which leaves request 4 for the last read.
    expect(await read(10_000)).toBe('read 2')
    warmStoreDevices(DID)
    throw new Error('ERR_REFUSED')
  })
  await expect(change).rejects.toThrow('ERR_REFUSED')
  expect(await read(10_000)).toBe('read 4')
})
