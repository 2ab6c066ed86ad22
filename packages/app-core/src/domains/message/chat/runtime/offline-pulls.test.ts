import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createMessageDeps } from '../dependencies.ts'
import type { DecryptorDeps, ReceivedMessage } from '../receive/index.ts'
import { quiet } from '../receive/testing/scenes.ts'
import { createOfflinePulls, type OfflinePullsPorts } from './offline-pulls.ts'
import type { PulledPage } from './store-page.ts'
import { createSyncTiming } from './sync-timing.ts'

const did = (name: string): string => `did:vq:${name.charCodeAt(0).toString(16).repeat(16)}`
const nameOf = (peerDid: string): string =>
  String.fromCharCode(Number.parseInt(peerDid.slice(-2), 16))

beforeEach(quiet)

const END: PulledPage = { messages: [], reachedEnd: true, aborted: false }
const MORE: PulledPage = { ...END, reachedEnd: false, nextCursor: {} }
const HELD: PulledPage = { ...END, reachedEnd: false }

function pulls(pages: PulledPage[] = []) {
  const deps = {
    session: { did: did('o') },
    selfDidHex: did('o').slice(-32),
    receiveBatches: { closed: false },
  } as unknown as DecryptorDeps
  const pullPage = vi.fn<OfflinePullsPorts['pullPage']>(async () => pages.shift() ?? END)
  const ports: OfflinePullsPorts = {
    gate: { hasBufferedSelfSync: () => false },
    timing: createSyncTiming(createMessageDeps()),
    pullPage,
    deps: () => deps,
    sameAccount: () => true,
    waitForBlockList: async () => true,
    conversationDids: () => [],
    contactDids: () => [],
    hasPrivacyHistory: () => false,
    setSyncing: vi.fn(),
    getSyncedOnce: () => false,
    markSyncedOnce: vi.fn(),
    refreshGroupSubs() {},
    pullGroups: async () => {},
    syncOffline: vi.fn(async () => 0),
    completed: vi.fn(),
    listStrangers: async () => [],
    replayDecrypted: vi.fn(async () => []),
    sweepTerminal: async () => {},
    retryPending: async () => {},
    recovered() {},
    hasHeldUp: async () => false,
    mergeGuarded: async () => true,
    fireDelivered() {},
  }
  const offlinePulls = createOfflinePulls(ports)
  onTestFinished(offlinePulls.forgetLaterPulls)
  return {
    ports,
    pullPage,
    pulled: () => pullPage.mock.calls.map(([, peerDid]) => nameOf(peerDid)).join(''),
    ...offlinePulls,
  }
}

it('asks for each conversation once, wherever the account has it', async () => {
  const { ports, run, pulled } = pulls()
  ports.conversationDids = () => ['a', 'b', 'a', 'o'].map(did)
  ports.contactDids = () => ['b', 'c'].map((name) => did(name).toUpperCase())
  ports.listStrangers = async () => ['a', 'd', 'o'].map(did)
  expect(await run(() => true)).toBe(0)
  expect([...pulled()].sort().join('')).toBe('abcd')
  expect(ports.completed).toHaveBeenCalledWith(expect.objectContaining({ peers: 4 }))
})

it('goes on without the strangers, and without a store that fails', async () => {
  const { ports, pullPage, run, pulled } = pulls()
  ports.conversationDids = () => ['a', 'b'].map(did)
  ports.listStrangers = () => Promise.reject(new Error('ERR_NETWORK'))
  pullPage.mockRejectedValueOnce(new Error('ERR_NETWORK'))
  await run(() => true)
  expect(pulled()).toBe('ab')
  expect(vi.mocked(ports.setSyncing).mock.calls).toEqual([[true], [false]])
})

it.each<[string, (scene: ReturnType<typeof pulls>) => void]>([
  ['a conversation', ({ pullPage }) => pullPage.mockRejectedValueOnce(new Error('ERR_NETWORK'))],
  ['strangers', ({ ports }) => (ports.listStrangers = () => Promise.reject(new Error('ERR')))],
])('looks everywhere again by itself where a store did not answer about %s', async (_, fail) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const scene = pulls()
  const { ports, run } = scene
  ports.conversationDids = () => [did('a')]
  fail(scene)
  await run(() => true)
  await vi.advanceTimersByTimeAsync(5_000)
  expect(ports.syncOffline).toHaveBeenCalledOnce()

  ports.listStrangers = async () => []
  await run(() => true)
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(ports.syncOffline).toHaveBeenCalledOnce()
})

it.each([
  ['a page that is held is asked for again at once', [HELD, HELD, MORE, HELD, MORE, END], 6],
  ['but not forever', Array(20).fill(HELD), 6],
  ['a page that was given up is left for later', [{ ...HELD, aborted: true }, MORE], 1],
  ['the end of one pass begins the next', [...Array(250).fill(MORE), END], 251],
])('%s', async (_, pages, requests) => {
  const { ports, pullPage, pullPeer } = pulls([...pages])
  await pullPeer(did('a'))
  expect(pullPage).toHaveBeenCalledTimes(requests)
  expect(ports.replayDecrypted).toHaveBeenCalledTimes(Math.ceil(requests / 100))
})

it('asks for nothing while the block list is not known', async () => {
  const { ports, run, pullPeer, pullPage } = pulls()
  ports.conversationDids = () => [did('a')]
  ports.waitForBlockList = async () => false
  await pullPeer(did('a'))
  expect(await run(() => true)).toBe(-1)
  expect(pullPage).not.toHaveBeenCalled()
})

it('confirms what was opened before the program ended, and is shown only now', async () => {
  const { ports, pullPeer } = pulls()
  const late = [{ id: 'a:1' }] as ReceivedMessage[]
  ports.replayDecrypted = async () => late
  const fireDelivered = vi.spyOn(ports, 'fireDelivered')
  await pullPeer(did('a'))
  expect(fireDelivered).toHaveBeenCalledWith(ports.deps(), late)
})

it('confirms pages that come fast with one receipt, also when the store fails after them', async () => {
  const { ports, pullPeer, pullPage } = pulls()
  const messages = [{ id: 'a:1' }, { id: 'a:2' }] as ReceivedMessage[]
  for (const message of messages) pullPage.mockResolvedValueOnce({ ...MORE, messages: [message] })
  pullPage.mockRejectedValueOnce(new Error('ERR_NETWORK'))
  const fireDelivered = vi.spyOn(ports, 'fireDelivered')
  await expect(pullPeer(did('a'))).rejects.toThrow('ERR_NETWORK')
  expect(fireDelivered.mock.calls.map(([, confirmed]) => confirmed)).toEqual([[], messages])
})

it('does not let senders wait for the pages behind theirs where these come slowly', async () => {
  const { ports, pullPeer, pullPage } = pulls()
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  const messages = [{ id: 'a:1' }, { id: 'a:2' }] as ReceivedMessage[]
  for (const message of messages) {
    pullPage.mockImplementationOnce(async () => {
      clock.mockReturnValue(performance.now() + 2_000)
      return { ...MORE, messages: [message] }
    })
  }
  const fireDelivered = vi.spyOn(ports, 'fireDelivered')
  await pullPeer(did('a'))
  clock.mockRestore()
  expect(fireDelivered.mock.calls.map(([, confirmed]) => confirmed)).toEqual([
    [],
    ...messages.map((message) => [message]),
  ])
})

it('stops at the page during which another account comes', async () => {
  const { ports, pullPeer, pullPage } = pulls([MORE, MORE])
  const fireDelivered = vi.spyOn(ports, 'fireDelivered')
  ports.mergeGuarded = async () => false
  await pullPeer(did('a'))
  expect(pullPage).toHaveBeenCalledOnce()
  expect(fireDelivered.mock.calls.flatMap(([, messages]) => messages)).toEqual([])
})
