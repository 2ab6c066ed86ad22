import { expect, it, vi } from 'vitest'
import { desktopErrorCode } from './installed.ts'
import { parsePlayerLog } from './player-log.ts'
import { tellCause } from './tell-cause.ts'

it.each([
  [new Error('group ERR_GROUP_INFO_LOAD failed'), 'ERR_GROUP_INFO_LOAD'],
  [Object.assign(new Error('x'), { code: 'ERR_DB_2' }), 'ERR_DB_2'],
  [Object.assign(new Error('ERR_HIDDEN'), { code: 'ENOENT' }), 'ERR_ELSE'],
  ['ERR_TEXT', 'ERR_ELSE'],
])('finds the code of %j', (error, code) => {
  expect(desktopErrorCode(error, 'ERR_ELSE')).toBe(code)
})

const coded = (code: string, options?: ErrorOptions) =>
  Object.assign(new Error('with a text', options), { code })

it.each([
  [coded('ERR_ELSE', { cause: coded('ENOSPC') }), ['[desktop] cause: the disk is full']],
  [coded('SQLITE_IOERR_WRITE'), ['[desktop] cause: the disk fails, or is full']],
  [new AggregateError([coded('ECONNREFUSED')]), []],
])('names what is wrong with the computer, and nothing else: %j', (error, lines) => {
  const console = vi.spyOn(globalThis.console, 'error').mockImplementation(() => {})
  tellCause(error)
  expect(console.mock.calls.flat()).toEqual(lines)
  console.mockRestore()
})

const attempt = '0f8fad5b-d9cb-469f-a165-70867728950e'
const reason = 'DECODER_ERROR_NOT_SUPPORTED'

it("reads a player's line", () => {
  expect(parsePlayerLog(`[quorl-video] ${attempt} error 4 1 3 ${reason}`)).toEqual({
    attempt,
    stage: 'error',
    code: 4,
    readyState: 1,
    networkState: 3,
    reason,
  })
})

it.each([
  `[quorl-video] ${attempt} error 4 1 4 none`,
  `[quorl-video] ${attempt} stalled 4 1 3 none`,
  `[quorl-video] ${attempt} error 4 1 3 none `,
  `[quorl-video] ${attempt} error 4 1 3 secret`,
  `log ${attempt} error 4 1 3 none`,
])('takes nothing else for one: %s', (line) => {
  expect(parsePlayerLog(line)).toBeUndefined()
})
