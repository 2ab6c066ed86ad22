import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { DecryptorDeps } from '../receive/index.ts'
import { quiet } from '../receive/testing/scenes.ts'
import { createMessageLifecycle, type LifecyclePorts } from './lifecycle.ts'
import { NO_GROUPS } from './testing/no-groups.ts'
import type { RealtimeTransport } from './waku-link.ts'

beforeEach(() => {
  quiet()
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
})

const sessionOf = (digit: string) =>
  ({ did: `did:vq:${digit.repeat(32)}`, deviceId: digit.repeat(32) }) as DeviceSession
const [ALICE, BOB] = [sessionOf('a'), sessionOf('b')]

const nothing = () => {}
const done = async () => {}

function createTransport() {
  const topics = new Set<string>()
  const listeners = { health: (_: boolean) => {}, recovered: nothing }
  const transport = {
    state: 'connected',
    connect: vi.fn(done),
    disconnect: vi.fn(done),
    publish: done,
    subscribe(topic) {
      topics.add(topic)
      return () => topics.delete(topic)
    },
    onFilterHealth(callback) {
      listeners.health = callback
      return nothing
    },
    onRealtimeRecovered(callback) {
      listeners.recovered = callback
      return nothing
    },
    setRealtimeNeeded: nothing,
    refreshSubscriptions: done,
    refreshIfLost: vi.fn(done),
  } satisfies RealtimeTransport
  return { transport, topics, listeners }
}

function engine() {
  const state = { session: ALICE as DeviceSession | null, batch: done() }
  const ports = {
    calls: { bind: nothing, activate: vi.fn(done), deactivate: nothing },
    groups: NO_GROUPS,
    loadDeviceSession: async () => state.session,
    defaultDecryptorDeps: async () =>
      state.session &&
      ({
        session: state.session,
        receiveBatches: { close: () => state.batch },
        dispose: nothing,
      } as DecryptorDeps),
    runOfflineSync: vi.fn(async () => 0),
    noteNetStep: vi.fn(),
    clearOwedReceipts: vi.fn(),
    syncMerged: () => 0,
    callTag: () => '',
    onIncoming: done,
    pullPeer: done,
    retryPendingPublish: done,
    replaceOpksOnce: done,
    topUpOpksIfNeeded: done,
    prewarmRelaySeed: nothing,
    prewarmRelays: nothing,
    requestDeviceCheck: nothing,
    bindSenders: nothing,
    unbindSenders: nothing,
    forgetAccount: nothing,
    addNetMs: nothing,
    markColdStart: nothing,
    diag: nothing,
    noise: nothing,
  } satisfies LifecyclePorts

  /** How many passes over the stores begin in this time. */
  async function passesIn(ms: number): Promise<number> {
    await vi.advanceTimersByTimeAsync(ms)
    const { length } = ports.runOfflineSync.mock.calls
    ports.runOfflineSync.mockClear()
    return length
  }
  return { state, ports, passesIn, ...createMessageLifecycle(ports), ...createTransport() }
}

it('changes only the topic for another account, once the batch that runs is through', async () => {
  const { state, transport, topics, onAccountChanged, sameAccount } = engine()
  await onAccountChanged(transport)
  const batch = Promise.withResolvers<void>()
  Object.assign(state, { session: BOB, batch: batch.promise })
  const change = onAccountChanged(transport)
  await vi.advanceTimersByTimeAsync(0)
  expect(sameAccount(ALICE)).toBe(true)
  batch.resolve()
  await change

  expect([sameAccount(ALICE), sameAccount({ ...BOB })]).toEqual([false, true])
  expect([...topics]).toEqual([`/im/1/0x${BOB.deviceId}/proto`])
  expect(transport.disconnect).not.toHaveBeenCalled()
})

it('lets the next account come although the last one could not let go of everything', async () => {
  const { state, ports, transport, onAccountChanged, sameAccount, syncOffline } = engine()
  const fail = () => {
    throw new Error('gone already')
  }
  vi.spyOn(transport, 'subscribe').mockReturnValueOnce(fail)
  vi.spyOn(ports, 'unbindSenders').mockImplementationOnce(fail)
  await onAccountChanged(transport)
  state.session = BOB
  await onAccountChanged(transport)
  expect([sameAccount(BOB), await syncOffline({ afterCurrent: true })]).toEqual([true, 0])
})

it('keeps the receipts that it owes for the new connection, but not for another account', async () => {
  const { state, ports, transport, start, reconnect, onAccountChanged } = engine()
  await start(transport)
  await reconnect(transport)
  expect(transport.disconnect).toHaveBeenCalledOnce()
  expect(ports.clearOwedReceipts).not.toHaveBeenCalled()
  state.session = BOB
  await onAccountChanged(transport)
  expect(ports.clearOwedReceipts).toHaveBeenCalledOnce()
})

it('starts once for all who ask, and anew after a failure', async () => {
  const { ports, transport, start, session } = engine()
  ports.calls.activate.mockRejectedValueOnce(new Error('ERR_STORAGE_IO'))
  await expect(start(transport)).rejects.toThrow('ERR_STORAGE_IO')
  expect(session()).toBeNull()
  await Promise.all([start(transport), start(transport)])
  expect(transport.connect).toHaveBeenCalledOnce()
})

it('asks the stores at once although no relay answers, and tries that again', async () => {
  const { ports, transport, start, passesIn, connected } = engine()
  transport.connect.mockRejectedValueOnce(new Error('ERR_WAKU_CONNECT'))
  await start(transport)
  expect([await passesIn(19_999), connected()]).toEqual([1, false])
  await passesIn(1)
  expect(ports.noteNetStep.mock.calls.map(([, result]) => result)).toEqual(['fail', 'ok'])
})

it('hears nothing of a connection that fails after its end', async () => {
  const { ports, transport, start, stop } = engine()
  const connection = Promise.withResolvers<void>()
  transport.connect.mockReturnValueOnce(connection.promise)
  await start(transport)
  await stop()
  connection.reject(new Error('ERR_WAKU_CONNECT'))
  await vi.advanceTimersByTimeAsync(0)
  expect([ports.noteNetStep.mock.calls, vi.getTimerCount()]).toEqual([[], 0])
})

it('asks stores and relay every half minute while it may hear nothing, the stores once more after', async () => {
  const { transport, listeners, start, passesIn } = engine()
  await start(transport)
  await passesIn(0)
  listeners.health(false)
  listeners.health(false)
  expect(await passesIn(60_000)).toBe(3)
  expect(transport.refreshIfLost).toHaveBeenCalledTimes(2)

  for (let topics = 0; topics < 10; topics++) {
    listeners.recovered()
    await vi.advanceTimersByTimeAsync(0)
  }
  expect(await passesIn(0)).toBe(1)
  listeners.health(true)
  expect(await passesIn(600_000)).toBe(1)
})
