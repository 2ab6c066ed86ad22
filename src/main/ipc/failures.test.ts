import { runInThisContext } from 'node:vm'
import { expect, it, onTestFinished, vi } from 'vitest'
import { installDesktopLog } from '../desktop/log/index.ts'
import { publicCode } from './failures.ts'

/** What the log and the console hear of these, while the page hears a general code. */
function toldOf(...errors: readonly unknown[]) {
  const trace = vi.fn()
  installDesktopLog({ trace, clear: async () => {} })
  onTestFinished(() => installDesktopLog())
  const console = vi.spyOn(globalThis.console, 'error').mockImplementation(() => {})
  onTestFinished(() => console.mockRestore())
  const codes = errors.map((error) => publicCode(error, () => false, 'ERR_OTHER'))
  expect(new Set(codes)).toEqual(new Set(['ERR_OTHER']))
  return { traces: trace.mock.calls, all: JSON.stringify([trace.mock.calls, console.mock.calls]) }
}

const SECRETS = 'secret\n    at secret (secret.ts:1:1)'
const withCode = (code: string, error = new Error('secret')) => Object.assign(error, { code })
function reworded(error: Error, isRead: boolean): Error {
  if (isRead) void error.stack // which keeps the first wording from then on
  error.message = 'secret'
  return error
}

it.each([
  ['TypeError', new TypeError(SECRETS)],
  ['Error', Object.assign(withCode('secret'), { name: SECRETS, cause: new Error('secret') })],
  ['Error', reworded(new Error(SECRETS), false)],
  ['Error', withCode('ENOENT')],
  ['RangeError', withCode('ERR_OUT_OF_RANGE', new RangeError('secret'))],
  ['Error', runInThisContext('new Error()', '/home/secret person/failures.test.ts')],
])('says where an unexpected %s comes from, and none of its words', (name, error) => {
  const { traces, all } = toldOf(error)
  const at = expect.stringContaining('failures.test.ts:')
  expect(traces).toEqual([['proc.unexpected', { name, at }]])
  expect(all).not.toContain('secret')
})

it('names a code of the program that the page does not hear, once for each place', () => {
  const { traces, all } = toldOf(...Array.from({ length: 9 }, () => withCode('ERR_HIDDEN')))
  const at = expect.stringContaining('failures.test.ts:')
  expect(traces).toEqual([['proc.hidden', { code: 'ERR_HIDDEN', at }]])
  expect(all).not.toContain('secret')
})

it.each([
  ['that is no error', 1, ['secret']],
  ['that several hear of', 1, Array(2).fill(new Error('secret'))],
  ['that comes again and again', 1, Array.from({ length: 9 }, () => new Error('secret'))],
  ['that the page hears of', 0, [withCode('ERR_OTHER')]],
  ['whose place is not known', 1, [reworded(new Error(SECRETS), true)]],
])('tells little of a failure %s', (_, count, errors) => {
  const { traces, all } = toldOf(...errors)
  expect(traces).toHaveLength(count)
  expect(all).not.toContain('secret')
})
