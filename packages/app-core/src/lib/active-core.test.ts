/*
 * Checks the module-wide slot that holds the running core: who may fill it, who may clear it, and
 * what readers get meanwhile.
 */
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { type ActiveCorePorts, activate, coreConfig, coreLog, deactivate } from './active-core.ts'

const portsOf = (nameBaseUrl: string, trace = vi.fn()): ActiveCorePorts => ({
  config: {
    nameBaseUrl,
    proverBaseUrl: '',
    thresholdSrvName: null,
    storeSwarm0Url: '',
    storeSwarm1Url: '',
  },
  log: { trace },
})

/**
 * Must be called before the code that warns. It silences console.warn and compares the count once
 * the test has finished.
 */
function expectWarnings(count: number) {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => {
    expect(warn).toHaveBeenCalledTimes(count)
    warn.mockRestore()
  })
}

/**
 * Owners are compared by identity, so two empty objects count as different cores.
 */
const [first, second] = [{}, {}]

// The slot outlives a single test. Clearing with an owner that does not hold it merely returns
// false.
afterEach(() => {
  deactivate(first)
  deactivate(second)
})

it('has a configuration only while a core is active', () => {
  expect(coreConfig).toThrow(expect.objectContaining({ code: 'ERR_CORE_NOT_STARTED' }))
  activate(first, portsOf('a'))
  expect(coreConfig().nameBaseUrl).toBe('a')
  deactivate(first)
  expect(coreConfig).toThrow('ERR_CORE_NOT_STARTED')
})

it('keeps the core that took over, and sends it the traces', () => {
  expectWarnings(1)
  const trace = vi.fn()
  activate(first, portsOf('a'))
  // Taken while the first core is active, yet its trace must reach the second.
  const log = coreLog()
  activate(second, portsOf('b', trace))

  expect(deactivate(first)).toBe(false)
  expect(coreConfig().nameBaseUrl).toBe('b')
  log.trace('tx.ok', { n: 1 })
  expect(trace).toHaveBeenCalledExactlyOnceWith('tx.ok', { n: 1 })
})

it('survives a log that fails', () => {
  expectWarnings(1)
  activate(first, portsOf('a', vi.fn().mockThrow(new Error('ERR_DISK'))))
  expect(() => coreLog().trace('tx.ok')).not.toThrow()
})
