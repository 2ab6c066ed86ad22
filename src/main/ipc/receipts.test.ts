/*
 * Tests how commands are answered by request id: a repeat gets the stored answer, another command
 * under a known id is a conflict, and a full store makes room or refuses. Each test opens a store
 * of its own, so the ids they share do not meet. Mocks count the runs, because an equal answer
 * alone would not show that the command stayed unrun.
 */
import { expect, it, vi } from 'vitest'
import { DesktopSessionError } from '../desktop/session-error.ts'
import { failure } from './failures.ts'
import { createReceipts, type ReceiptsOptions } from './receipts.ts'

const accepted = (requestId: string) => ({ ok: true, value: { outcome: 'accepted', requestId } })
const open = (options?: Partial<ReceiptsOptions>) =>
  createReceipts({ codeOf: () => 'ERR_GROUP_INFO_UPDATE', ...options })

it('runs a command once, and answers it again while it runs and after', async () => {
  const execute = open()
  const saved = Promise.withResolvers<undefined>()
  const save = vi.fn(() => saved.promise)

  const first = execute('r1', { action: 'save', name: 'A' }, save)
  // The keys come in another order, yet the comparison is by structure, so this counts as the same
  // command while the first still runs.
  const again = execute('r1', { name: 'A', action: 'save' }, save)
  saved.resolve(undefined)

  expect(await Promise.all([first, again])).toEqual([accepted('r1'), accepted('r1')])
  expect(await execute('r1', { action: 'save', name: 'A' }, save)).toEqual(accepted('r1'))
  expect(execute('r1', { action: 'save', name: 'B' }, save)).toEqual(
    failure('ERR_REQUEST_CONFLICT'),
  )
  expect(save).toHaveBeenCalledOnce()
})

it('remembers refusals, whether they were answered or thrown', async () => {
  const execute = open()
  const refuse = vi.fn(() => failure('ERR_GROUP_NAME_TOO_LONG'))
  const fail = vi.fn(async () => {
    throw new DesktopSessionError('ERR_STORE')
  })

  for (const _ of ['first', 'again']) {
    expect(execute('r1', 'a', refuse)).toEqual(failure('ERR_GROUP_NAME_TOO_LONG'))
    expect(await execute('r2', 'a', fail)).toEqual(failure('ERR_GROUP_INFO_UPDATE'))
  }
  expect([refuse, fail].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
})

it('makes room by the oldest command that is neither running nor kept', async () => {
  const kept = new Set(['kept'])
  const execute = open({ limit: 3, keeps: (requestId) => kept.has(requestId) })
  const running = Promise.withResolvers<undefined>()
  const run = vi.fn(() => undefined)
  void execute('running', 'a', () => running.promise)
  for (const requestId of ['kept', 'old', 'new']) void execute(requestId, 'a', run)
  // With a limit of 3, `new` found `running` busy and `kept` held, so it took the place of `old`.
  // That is why `old` may come with another command here without a conflict, and it pushes out
  // `new` in turn.
  expect(execute('old', 'another', run)).toEqual(accepted('old'))

  kept.add('old')
  // Nothing can go now: one command runs and the other two are kept.
  expect(execute('more', 'a', run)).toEqual(failure('ERR_BUSY'))
  expect(execute('kept', 'a', run)).toEqual(accepted('kept'))
  running.resolve(undefined)
  await running.promise
  await vi.waitFor(() => expect(execute('more', 'a', run)).toEqual(accepted('more')))
})
