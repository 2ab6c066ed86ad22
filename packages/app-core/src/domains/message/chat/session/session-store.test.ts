/*
 * Tests the session store through its public methods, on storage in memory whose raw entries the
 * tests also write and inspect directly. Each test gets new storage and a new store for the same
 * device. Failing reads and writes are made by mocking single storage methods, so that the store's
 * own handling of errors runs.
 */
import { generateAccountIk, initRatchet, type RatchetSession } from '@quorl/crypto-app-sdk'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createMessageDeps } from '../dependencies.ts'
import { createSessionStore } from './session-store.ts'
import { sessionStoragePrefixes } from './storage-keys.ts'
import { serializeSession } from './stored-session.ts'
import { memoryStorage } from './testing/storage.ts'

const IK = '0123456789abcdef'.repeat(4)
const [PEER, DEVICE] = ['a'.repeat(32), 'b'.repeat(32)]
/**
 * The tag is the first 16 digits of the identity key, followed by peer and device, as the store's
 * `keyFor` joins them.
 */
const PLACE = `0123456789abcdef.${PEER}.${DEVICE}`
const DAY = 24 * 60 * 60 * 1000
const INIT = { ikPub: '1'.repeat(64), ekPub: '2'.repeat(64), opkPub: null }

/**
 * One key pair serves both sides, since these tests only store sessions and open no message with
 * them.
 */
function newSession(): RatchetSession {
  const { publicKey, secretKey } = generateAccountIk()
  return initRatchet({ role: 'initiator', sk: secretKey, peerDhPub: publicKey })
}

let storage: ReturnType<typeof memoryStorage>
let store: ReturnType<typeof createSessionStore>

beforeEach(() => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warn.mockRestore())
  storage = memoryStorage()
  const deps = createMessageDeps()
  deps.configureMessageDeps(storage)
  store = createSessionStore(deps, IK)
})

const key = (digit: string) => digit.repeat(64)
const GAP = `{"dhPub":"${key('9')}","start":3,"ck":"${key('c')}","missing":"${key('0')}"}`

it.each([
  ['', ''],
  [', which overlook where much is missing', `,"gaps":[${GAP}]`],
])('keeps sessions in the form that earlier versions can read%s', async (_, more) => {
  // Compared as exact text below, so the fields stand in the order that `toStored` writes. The
  // skipped keys run 2 before 1 to show that their order survives too.
  const text = `{"dhs":{"secretKey":"${key('1')}","publicKey":"${key('2')}"},"dhr":"${key('3')}","rk":"${key('4')}","cks":null,"ckr":"${key('5')}","ns":6,"nr":7,"pn":8,"skipped":[["${key('9')}:2","${key('a')}"],["${key('9')}:1","${key('b')}"]]${more}}`
  storage.secrets.set(`dr.session.v1.${PLACE}`, text)

  const session = await store.loadSession(PEER, DEVICE)
  expect(session).toMatchObject({ ns: 6, nr: 7, pn: 8, cks: null })
  expect(session && serializeSession(session)).toBe(text)
})

describe('a read that fails', () => {
  it.each([
    ['the session', () => store.loadSession(PEER, DEVICE)],
    ['the archive', () => store.loadArchive(PEER, DEVICE)],
    ['the handshake', () => store.loadPendingInit(PEER, DEVICE, null)],
  ])('never counts as an absent one: %s', async (_, read) => {
    vi.spyOn(storage.secure, 'get').mockRejectedValue(new Error('the disk is busy'))
    await expect(read()).rejects.toThrow('session store unavailable: the disk is busy')
    // Here the failure becomes a state of its own, so a caller can tell it from a peer without a
    // session.
    expect(await store.readSession(PEER, DEVICE)).toEqual({ state: 'unavailable', session: null })
  })

  it('leaves the known chains alone', async () => {
    await store.saveChainProgress(PEER, DEVICE, 'old', 5)
    // Only the read inside the next save fails. It comes before the write, so 5 stays for the old
    // chain and the new one is not added.
    const get = vi.spyOn(storage.kv, 'get').mockRejectedValueOnce(new Error('the disk is busy'))
    await store.saveChainProgress(PEER, DEVICE, 'new', 1)
    expect(await store.loadChainProgress(PEER, DEVICE)).toEqual({ old: 5 })
    get.mockRestore()
  })
})

it.each([
  ['cut off', '{"dhs":'],
  ['empty', '{}'],
  ...['z', 'ü', ''].map((digit) => [
    `with “${digit}” in a key`,
    serializeSession(newSession()).replace(/(?<="rk":")./, digit),
  ]),
])('takes a damaged session for none: %s', async (_, text) => {
  // The replacement touches only the first digit of `rk`. An empty one leaves 63 digits, which
  // fails the length check; “ü” has code 252, beyond the 128 entries of the digit table, and gives
  // NaN as “z” does.
  storage.secrets.set(`dr.session.v1.${PLACE}`, text)
  expect(await store.readSession(PEER, DEVICE)).toEqual({ state: 'none', session: null })
})

describe('a retired session', () => {
  it('stays among the last four of two weeks', async () => {
    const now = 20 * DAY
    const s = newSession()
    // On day 20 these are 1, 2, 13, 13.5, 14 and 19 days old. The limit is strict, so exactly 14
    // days is too old. With the retired session in front five remain, and the cap of four drops
    // day 6.5.
    const entries = [19, 18, 7, 6.5, 6, 1].map((day) => ({ gen: day, at: day * DAY, s }))
    await store.saveArchive(PEER, DEVICE, { currentId: 'hello', entries })
    await store.saveSession(PEER, DEVICE, s)
    await store.savePendingInit(PEER, DEVICE, INIT, s)

    await store.retireSession(PEER, DEVICE, now)

    const archive = await store.loadArchive(PEER, DEVICE)
    // The id moves from the archive to the entry of the retired session, as no session is in use
    // now.
    expect(archive.currentId).toBeUndefined()
    expect(archive.entries.map(({ id, gen }) => [id, gen])).toEqual([
      ['hello', 0],
      [undefined, 19],
      [undefined, 18],
      [undefined, 7],
    ])
    // The session and its handshake are gone; only the archive is left.
    expect([...storage.secrets.keys()]).toEqual([`dr.sessarch.v1.${PLACE}`])
    expect(await store.loadSessionGen(PEER, DEVICE)).toBe(1)
  })

  it('counts as in use while it cannot be removed', async () => {
    await store.saveSession(PEER, DEVICE, newSession())
    vi.spyOn(storage.secure, 'remove').mockRejectedValue(new Error('the disk is full'))
    await expect(store.retireSession(PEER, DEVICE, 0)).rejects.toThrow('the disk is full')
    // The generation is raised only after the removal succeeds. The archive has been written by
    // then, so the session stands in both places.
    expect(await store.loadSessionGen(PEER, DEVICE)).toBe(0)
  })
})

it('forgets a handshake once its session goes on under another key', async () => {
  const session = newSession()
  await store.savePendingInit(PEER, DEVICE, INIT, session)
  expect(await store.loadPendingInit(PEER, DEVICE, session)).toEqual(INIT)
  // The handshake is stored with the public ratchet key of its session, and reads as none when the
  // current session has a different one.
  expect(await store.loadPendingInit(PEER, DEVICE, newSession())).toBeNull()
  expect(await store.loadPendingInit(PEER, DEVICE, null)).toBeNull()
})

describe('the cutoff of messages from before chains were kept', () => {
  it('is fixed at the first look', async () => {
    // With no number received nothing is written, so a later call can still fix the cutoff.
    expect(await store.migrationCutoff(PEER, DEVICE)).toBeUndefined()
    await store.savePeerSeq(PEER, DEVICE, 41)
    expect(await store.migrationCutoff(PEER, DEVICE)).toBe(41)
    // A later number does not move the cutoff, because the stored record is no longer empty.
    await store.savePeerSeq(PEER, DEVICE, 50)
    // Nine chains are one more than are kept, so the first goes. The cutoff is the oldest entry,
    // but is neither counted nor dropped.
    for (let chain = 1; chain <= 9; chain++) {
      await store.saveChainProgress(PEER, DEVICE, `chain ${chain}`, chain)
    }
    expect(await store.migrationCutoff(PEER, DEVICE)).toBe(41)
    expect(Object.keys(await store.loadChainProgress(PEER, DEVICE))).toEqual([
      '#cut',
      ...[2, 3, 4, 5, 6, 7, 8, 9].map((chain) => `chain ${chain}`),
    ])
  })

  it('is never set where a chain is known: it would drop what is still on its way', async () => {
    await store.saveChainProgress(PEER, DEVICE, 'chain', 3)
    await store.savePeerSeq(PEER, DEVICE, 41)
    expect(await store.migrationCutoff(PEER, DEVICE)).toBeUndefined()
    expect(await store.loadChainProgress(PEER, DEVICE)).toEqual({ chain: 3 })
  })
})

it('lies under the device that it belongs to, where an account is cleaned up', async () => {
  const session = newSession()
  await store.saveSession(PEER, DEVICE, session)
  await store.saveArchive(PEER, DEVICE, { entries: [{ gen: 0, at: 0, s: session }] })
  await store.savePendingInit(PEER, DEVICE, INIT, session)
  await store.bumpSessionGen(PEER, DEVICE)
  await store.saveChainProgress(PEER, DEVICE, 'chain', 1)
  await store.savePeerSeq(PEER, DEVICE, 1)
  // One key is far below the limit, so nobody is asked who is a stranger; the call only makes the
  // list exist.
  await store.limitStrangerKeys([{ peer: PEER, device: DEVICE, keys: 1 }], async () => true)

  // Compared in order: the writes above follow the order in which the namespaces are declared. A
  // new namespace needs a write here as well.
  const { secure, kv } = sessionStoragePrefixes(store.tag)
  expect([...storage.secrets.keys()]).toEqual(secure.map((prefix) => `${prefix}${PEER}.${DEVICE}`))
  // Only the prefix is compared, because the list of strangers is one for all peers and does not
  // end in this device.
  expect([...storage.kvTexts.keys()]).toEqual(kv.map((prefix) => expect.stringContaining(prefix)))
  // A tag is 8 to 16 hex digits. “none” is what too short an identity key gives; the others have 7
  // and 17 digits.
  for (const tag of ['none', '1234567', '0123456789abcdef0']) {
    expect(() => sessionStoragePrefixes(tag)).toThrow('ERR_SESSION_TAG')
  }
})
