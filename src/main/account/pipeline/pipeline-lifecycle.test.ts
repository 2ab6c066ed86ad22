import type { AppState } from '@quorl/app-core/api'
import type { RealtimeTransport } from '@quorl/app-core/domains/message/chat/runtime'
import { DEFAULT_PRIVACY_PREFS } from '@quorl/app-core/gateways'
import { createListeners } from '@quorl/app-core/lib'
import type { SystemLifecycleEvent } from '@quorl/platform-desktop/lifecycle'
import type { WakuTransport } from '@quorl/platform-desktop/waku'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { offlineCore } from '../../../../test/headless/offline-core.ts'
import { createAccountTransferWork } from '../attachments/index.ts'
import { createAdmission } from '../contacts/admission.ts'
import type { AccountPart } from './part.ts'
import { createPipelineLifecycle } from './pipeline-lifecycle.ts'

beforeEach(() => {
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

const settled = () => vi.advanceTimersByTimeAsync(0)
const listeners = <Values extends unknown[]>() =>
  createListeners<Values>((error) => expect.unreachable(String(error)))

interface World {
  readonly isHeld?: boolean
  readonly firstScreen?: Promise<void>
  readonly parts?: readonly AccountPart[]
}

/** An account whose core has started. The test holds its local data and its privacy settings. */
function started({ isHeld = false, firstScreen = Promise.resolve(), parts = [] }: World = {}) {
  const [loading, privacy] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  if (!isHeld) for (const { resolve } of [loading, privacy]) resolve()
  const world = { phase: 'active' as AppState, waku: 'connected', hasPrivacy: true }
  const phases = listeners<[AppState]>()
  const events = listeners<[SystemLifecycleEvent]>()
  const health = listeners<[boolean]>()
  const heard = listeners<[]>()
  const core = offlineCore({ state: () => world.phase, onChange: phases.add })
  const work = createAccountTransferWork()
  const runtime = {
    onAccountChanged: vi.fn(async (_: RealtimeTransport) => {}),
    reconnect: vi.fn(async () => {}),
    refreshRealtimeIfLost: vi.fn(async () => {}),
    setBlockListGate: vi.fn<(did: string, gate: Promise<unknown>) => void>(),
    setRealtimeNeeded() {},
    settleReceipts: async () => {},
    stop: async () => {},
    syncOffline: vi.fn(async () => 0),
    whenSettled: async () => {},
  }
  const texts = {
    afterAccountLoaded: vi.fn(async () => {}),
    sendHeldReadReceipts() {},
    stopReadReceipts() {},
    outbox: { resume: vi.fn(async () => {}), sendCutOff: vi.fn(async () => {}), stop() {} },
  }
  const transport = {
    get state() {
      return world.waku
    },
    onFilterHealth: health.add,
    onRealtimeRecovered: heard.add,
    publish: async () => {},
  } as unknown as WakuTransport
  const data = {
    accountDid: 'did:vq:a11ce',
    loadError: undefined,
    ready: loading.promise,
    serverTimeNow: () => Date.now(),
    noteNetStep: vi.fn(),
  }
  const swarmLookup = vi.fn(async () => ({ endpoints: [] }))
  const forgetContacts = vi.fn()
  const contacts = createAdmission({
    data,
    privacy: {
      hydratePrivacyPrefs: () => privacy.promise,
      privacyPrefsLoadedFor: () => world.hasPrivacy,
      getPrivacyPrefsSnapshot: () => DEFAULT_PRIVACY_PREFS,
    },
    contacts: {
      contactsLoadedFor: () => true,
      getContacts: () => [],
      hydrateContactIdentities: async () => {},
      waitForFreshBlocks: async () => [],
    },
    sync: { refreshAfterContactChange: async () => {} },
    loadContacts: async () => {},
    refreshAccountConvPrefs: async () => {},
    refreshPrivacy: async () => {},
    runtime: () => ({ ...runtime, pullPeerNow: async () => {} }),
  })
  const pipeline = createPipelineLifecycle({
    core,
    work,
    runtime,
    texts,
    transport,
    firstScreen,
    data,
    parts: [{ close: forgetContacts }, contacts, ...parts],
    swarm: { swarmLookup },
    systemLifecycle: { onEvent: events.add },
  })
  core.start()
  onTestFinished(core.stop)

  function enter(phase: AppState): void {
    world.phase = phase
    phases.emit(phase)
  }
  return {
    pipeline,
    runtime,
    texts,
    work,
    world,
    noteNetStep: data.noteNetStep,
    swarmLookup,
    forgetContacts,
    loading,
    privacy,
    events,
    health,
    heard,
    enter,
  }
}

describe('the engine', () => {
  it('starts once the local data is loaded, and the outbox once messages may pass', async () => {
    const { pipeline, runtime, texts, loading, privacy } = started({ isHeld: true })
    runtime.onAccountChanged.mockImplementation(async () => {
      // Whatever arrives before there is a gate passes.
      expect(runtime.setBlockListGate).toHaveBeenCalledOnce()
    })
    const progress = async () => {
      await settled()
      const calls = [runtime.onAccountChanged, texts.outbox.resume]
      return [...calls.map(({ mock }) => mock.calls.length), pipeline.isSteady()]
    }
    expect(await progress()).toEqual([0, 0, false])
    loading.resolve()
    expect(await progress()).toEqual([1, 0, false])
    privacy.resolve()
    expect(await progress()).toEqual([1, 1, true])
  })

  it.each([
    ['starts when it is drawn', 1],
    ['stops without it', 0],
  ])('leaves the network alone for the first screen, and %s', async (_, starts) => {
    const screen = Promise.withResolvers<void>()
    const { pipeline, runtime, events } = started({ firstScreen: screen.promise })
    const calls = () =>
      [runtime.onAccountChanged, runtime.reconnect].map(({ mock }) => mock.calls.length)
    events.emit({ type: 'network', onlineHint: true, interfacesChanged: true })
    await settled()
    expect(calls()).toEqual([0, 0])

    if (starts === 0) await pipeline.stop()
    screen.resolve()
    await settled()
    expect(calls()).toEqual([starts, starts])
  })

  it('gets a new gate after a start that failed, also in a window that stays in front', async () => {
    const { runtime, world } = started()
    world.hasPrivacy = false
    await settled()
    world.hasPrivacy = true
    await vi.advanceTimersByTimeAsync(20_000)
    const gates = runtime.setBlockListGate.mock.calls.map(([, gate]) => gate)
    expect(await Promise.allSettled(gates)).toMatchObject([
      { reason: { code: 'ERR_MESSAGE_PRIVACY_NOT_READY' } },
      { status: 'fulfilled' },
    ])
    expect(runtime.syncOffline).toHaveBeenCalledTimes(1)
  })

  it('finds the store once it is back, also for a window that stays in front', async () => {
    const { noteNetStep, swarmLookup } = started()
    swarmLookup.mockRejectedValueOnce(new Error('ERR_NETWORK'))
    await vi.advanceTimersByTimeAsync(60_000)
    const found = noteNetStep.mock.calls.filter(([step]) => step === 'store')
    expect(found).toEqual([
      ['store', 'fail'],
      ['store', 'ok'],
    ])
  })

  it('publishes nothing for a send that was interrupted', async () => {
    const { runtime, work } = started()
    await settled()
    const [guarded] = runtime.onAccountChanged.mock.calls[0]
    const publish = () => guarded.publish('topic', new Uint8Array(), { ephemeral: true })
    const sending = work.track(() => Promise.resolve().then(publish))
    await work.interrupt(async () => {})
    await expect(sending).rejects.toThrow('ERR_TRANSFER_INTERRUPTED')
    await work.track(publish)
  })
})

describe('the connection', () => {
  it.each([
    ['a moment', 20_000, 'connected', 0],
    ['a moment in which it was lost', 1, 'closed', 1],
    ['a sleep of the machine', 20_001, 'connected', 1],
  ])('is made anew only where it may be lost: after %s away', async (_, away, waku, reconnects) => {
    const { runtime, world, enter } = started()
    await settled()
    enter('background')
    vi.setSystemTime(Date.now() + away) // the monotonic clock stands still
    world.waku = waku
    enter('active')
    await settled()
    const { reconnect, refreshRealtimeIfLost, syncOffline } = runtime
    expect(
      [reconnect, refreshRealtimeIfLost, syncOffline].map(({ mock }) => mock.calls.length),
    ).toEqual([reconnects, 1 - reconnects, 1])
  })

  it('lets waiting texts leave as soon as the account hears, once its messages pass', async () => {
    const { texts, heard, privacy, loading } = started({ isHeld: true })
    const { sendCutOff } = texts.outbox
    loading.resolve()
    await settled()
    heard.emit()
    expect(sendCutOff).not.toHaveBeenCalled()
    privacy.resolve()
    await settled()
    heard.emit()
    expect(sendCutOff).toHaveBeenCalledOnce()
  })

  it('is made anew when it is lost while nobody looks at the window', async () => {
    const { runtime, world, health, enter } = started()
    await settled()
    enter('inactive')
    world.waku = 'reconnecting'
    health.emit(false)
    await settled()
    expect(runtime.reconnect).toHaveBeenCalledOnce()
  })

  it('is made anew once for several reasons at a time, as no part of a send', async () => {
    const { pipeline, runtime, world, events, health, work } = started()
    await settled()
    const { promise: connecting, resolve: connect } = Promise.withResolvers<void>()
    let isInterrupted: boolean | undefined
    runtime.reconnect.mockImplementation(async () => {
      await connecting
      isInterrupted = work.interruptedSend()
    })
    world.waku = 'reconnecting'
    work.run(() => health.emit(false))
    events.emit({ type: 'network', onlineHint: true, interfacesChanged: true })
    await work.interrupt(async () => {})
    expect(pipeline.isSteady()).toBe(false)
    connect()
    await settled()
    expect(pipeline.isSteady()).toBe(true)
    expect([runtime.reconnect.mock.calls.length, isInterrupted]).toEqual([1, false])
  })
})

it('closes without waiting for the store, and loads nothing when that answers later', async () => {
  const { pipeline, texts, forgetContacts, loading, privacy, events, runtime } = started({
    isHeld: true,
  })
  loading.resolve()
  await settled()
  await pipeline.stop()
  expect(forgetContacts).toHaveBeenCalledOnce() // or they would ask for blocks for ever
  privacy.resolve()
  events.emit({ type: 'network', onlineHint: true, interfacesChanged: true })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(texts.afterAccountLoaded).not.toHaveBeenCalled()
  expect(texts.outbox.resume).not.toHaveBeenCalled()
  expect(runtime.onAccountChanged).toHaveBeenCalledTimes(1)
})

describe('the parts of an account', () => {
  /** Notes what it is asked, and how far the engine is by then. */
  function scripted(name: string, steps: string[], change: Partial<AccountPart> = {}): AccountPart {
    const step = (what: string) => async () => void steps.push(`${name} ${what}`)
    return {
      load: step('load'),
      admit: step('admit'),
      catchUp: step('catchUp'),
      stop: () => void steps.push(`${name} stop`),
      close: step('close'),
      ...change,
    }
  }

  it('learn, let messages pass, catch up and end in their order', async () => {
    const steps: string[] = []
    const loading = Promise.withResolvers<void>()
    const slow = { load: () => loading.promise }
    const parts = [scripted('groups', steps, slow), scripted('media', steps)]
    const { pipeline, runtime, texts, enter } = started({ parts })
    runtime.stop = async () => void steps.push('engine stop')
    texts.afterAccountLoaded.mockImplementation(async () => void steps.push('texts admit'))
    texts.outbox.resume.mockImplementation(async () => void steps.push('texts resume'))
    const take = async () => {
      await settled()
      return steps.splice(0).join()
    }

    expect(await take()).toBe('media load')
    enter('background')
    enter('active')
    expect(await take()).toBe('')
    loading.resolve()
    expect(await take()).toBe(
      'groups admit,media admit,texts admit,groups catchUp,media catchUp,texts resume',
    )
    enter('background')
    enter('active')
    expect(await take()).toBe('groups catchUp,media catchUp')
    await pipeline.reconnect()
    expect(await take()).toBe('groups catchUp,media catchUp')
    await pipeline.stop()
    expect(await take()).toBe('groups stop,media stop,engine stop,media close,groups close')
  })

  it('catch up again by themselves after a failure, until the account is left', async () => {
    const catchUp = vi.fn(() => Promise.reject(new Error('ERR_NETWORK')))
    const { pipeline } = started({ parts: [{ catchUp }] })
    await vi.advanceTimersByTimeAsync(20_000)
    expect(catchUp).toHaveBeenCalledTimes(2)
    await pipeline.stop()
    await vi.advanceTimersByTimeAsync(60_000)
    expect(catchUp).toHaveBeenCalledTimes(2)
  })

  it('may let the messages of a new connection wait, but not in place of the first', async () => {
    const { promise, resolve } = Promise.withResolvers<void>()
    const parts = [{ readmit: () => promise }]
    const { pipeline, runtime, loading, privacy } = started({ isHeld: true, parts })
    const gates = () => runtime.setBlockListGate.mock.calls.map(([, gate]) => gate)
    const gatesAtReconnect: number[] = []
    runtime.reconnect.mockImplementation(async () => void gatesAtReconnect.push(gates().length))
    loading.resolve()
    await settled()
    await pipeline.reconnect()
    privacy.resolve()
    await settled()
    await pipeline.reconnect()
    expect(gatesAtReconnect).toEqual([1, 2])

    const passed = vi.fn()
    gates()[1].then(passed)
    await settled()
    expect(passed).not.toHaveBeenCalled()
    resolve()
    await settled()
    expect(passed).toHaveBeenCalledOnce()
  })

  it.each(['stop', 'close'] as const)('end although one fails to %s', async (step) => {
    const steps: string[] = []
    const failing = () => {
      throw new Error('stuck')
    }
    const parts = [
      scripted('first', steps),
      scripted('second', steps, { [step]: failing, catchUp: failing }),
      scripted('third', steps),
    ]
    const { pipeline, runtime } = started({ parts })
    await settled()
    expect(pipeline.isSteady()).toBe(true)
    steps.length = 0
    runtime.stop = async () => void steps.push('engine stop')
    await expect(pipeline.stop()).rejects.toThrow('ERR_MESSAGES_STOP')
    expect(steps.filter((each) => !each.startsWith('second'))).toEqual([
      'first stop',
      'third stop',
      'engine stop',
      'third close',
      'first close',
    ])
  })

  it('know whom to refuse as long as the engine runs, also if that does not stop', async () => {
    const { pipeline, runtime, forgetContacts } = started()
    await settled()
    runtime.stop = () => Promise.reject(new Error('stuck'))
    await expect(pipeline.stop()).rejects.toThrow('ERR_MESSAGES_STOP')
    expect(forgetContacts).not.toHaveBeenCalled()
  })
})
