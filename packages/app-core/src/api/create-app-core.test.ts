import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { coreConfig, coreLog } from '../lib/index.ts'
import { type AppCorePorts, createAppCore, messageStateOf } from './create-app-core.ts'

const config = {
  proverBaseUrl: 'prover',
  nameBaseUrl: 'names',
  thresholdSrvName: '',
  storeSwarm0Url: '',
  storeSwarm1Url: '',
}

function core(ports: Partial<AppCorePorts> = {}) {
  const trace = vi.fn()
  const made = createAppCore({ config, log: { trace }, serverTimeNow: Date.now, ...ports })
  onTestFinished(() => made.stop().catch(() => {}))
  return { ...made, made, trace, state: () => made.state }
}

describe('a core', () => {
  it('is the process’s environment from its start to its stop, which each happen once', async () => {
    const { start, stop, on, state, trace } = core()
    const events: string[] = []
    on('started', () => events.push('started'))
    on('stopped', () => events.push(`stopped, ${coreConfig().nameBaseUrl}`))
    start()
    start()
    coreLog().trace('here')
    expect(stop()).toBe(stop())
    await stop()
    coreLog().trace('gone')
    expect(events).toEqual(['started', 'stopped, names'])
    expect(trace.mock.calls).toEqual([['here', undefined]])
    expect(state()).toBe('stopped')
    expect(start).toThrow('ERR_CORE_STOPPED')
  })

  it('that was taken over leaves its successor alone', async () => {
    const [old, next] = [core(), core({ config: { ...config, nameBaseUrl: 'next' } })]
    old.start()
    next.start()
    await old.stop()
    expect(coreConfig().nameBaseUrl).toBe('next')
  })

  it('starts although a listener fails', () => {
    const { start, on, state, trace } = core()
    const heard = vi.fn()
    on('started', () => {
      throw new Error('no')
    })
    on('started', heard)
    start()
    expect([state(), heard.mock.calls.length]).toEqual(['started', 1])
    expect(trace).toHaveBeenCalledWith('core.listener_failed', { event: 'started', message: 'no' })
  })
})

describe('what is registered', () => {
  it('is released in reverse, and one failure keeps nothing', async () => {
    const { addDisposer, stop, state } = core()
    const released: string[] = []
    const failure = new Error('stuck')
    addDisposer('A', () => released.push('A'))
    addDisposer('B', () => Promise.reject(failure))
    addDisposer('C', async () => {
      await Promise.resolve()
      released.push(`C, ${state()}`)
    })
    await expect(stop()).rejects.toMatchObject({
      message: '[ERR_CORE_STOP_FAILED] 1 个资源释放失败(其余已释放):B',
      causes: [failure],
    })
    expect(released).toEqual(['C, created', 'A'])
  })

  it('early is released once, and late not at all', async () => {
    const { addDisposer, stop } = core()
    const dispose = vi.fn()
    const release = addDisposer('A', dispose)
    await release()
    await release()
    const stopped = stop()
    expect(() => addDisposer('B', dispose)).toThrow('「B」')
    await stopped
    expect(dispose).toHaveBeenCalledTimes(1)
  })

  it('at a port ends with the core, or before', async () => {
    const listeners = new Set<(did: string | null) => void>()
    const account = {
      currentDid: () => 'did:vq:a',
      onChange(listener: (did: string | null) => void) {
        listeners.add(listener)
        return () => void listeners.delete(listener)
      },
    }
    const { currentDid, onAccountChange, stop, appState } = core({ account })
    expect(currentDid()).toBe('did:vq:a')
    expect(appState).toThrow('ERR_CORE_PORT_MISSING')
    onAccountChange(() => {})()
    expect(listeners.size).toBe(0)
    onAccountChange(() => {})
    await stop()
    expect(listeners.size).toBe(0)
    expect(() => onAccountChange(() => {})).toThrow('ERR_CORE_STOPPED')
    expect(listeners.size).toBe(0)
  })
})

it('reaches the timeline by the names that are bound to it', () => {
  const { made, messages } = core()
  expect(() => messages.markRead('c1')).toThrow('message command markRead has not been assembled')
  const markRead = vi.fn()
  messageStateOf(made).bindCommands({ markRead })
  messages.markRead('c1', { sendReceipt: false })
  expect(markRead).toHaveBeenCalledWith('c1', { sendReceipt: false })
  expect(() => messageStateOf({ ...made })).toThrow('ERR_CORE_PORT_MISSING')
})
