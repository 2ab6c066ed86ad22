import { setImmediate as settled } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import { openOwner } from '../../ipc/testing/owner.ts'
import { createAccountTransferWork } from '../attachments/index.ts'
import { createSaves, type SaveTurn } from './index.ts'

/** The test decides when each save is ready, and when the store has it. */
async function open() {
  const { owner } = await openOwner()
  onTestFinished(owner.stop)
  const work = createAccountTransferWork()
  const openSaves = createSaves<{ name?: string }>(owner)
  const steps: string[] = []

  function begin(name: string, what = 'group') {
    const [ready, written] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    const saves = openSaves({ session: owner.session(), what, work })
    let turn: SaveTurn | undefined
    const save = saves.begin(
      { name },
      {
        prepare: () => ready.promise,
        async write(_, now) {
          turn = now
          steps.push(name)
          await written.promise
        },
      },
    )
    const end = save.outcome.then(
      () => 'saved',
      () => 'ended',
    )
    return { ...save, ready, written, end, coming: saves.coming, commit: () => turn?.commit() }
  }
  return { owner, work, begin, steps }
}

it('writes what is saved of one thing in the order of the saves, and other things beside it', async () => {
  const { begin, steps } = await open()
  const [slow, next, other] = [begin('a'), begin('b'), begin('c', 'another group')]
  next.ready.resolve()
  other.ready.resolve()
  await settled()
  expect([steps, next.coming()]).toEqual([['c'], { name: 'b' }])
  slow.ready.resolve()
  await settled()
  expect(steps).toEqual(['c', 'a'])
  slow.written.resolve()
  next.written.resolve()
  expect([await slow.end, await next.end]).toEqual(['saved', 'saved'])
  expect([steps, next.coming()]).toEqual([['c', 'a', 'b'], {}])
})

it.each<[string, (opened: Awaited<ReturnType<typeof open>>, cancel: () => void) => unknown]>([
  ['is cancelled', (_, cancel) => cancel()],
  ['has its account left', ({ owner }) => owner.switchAccount(null)],
  ['is interrupted', ({ work }) => work.close()],
])('ends a save that %s, unless the store was asked to write', async (_, leave) => {
  const opened = await open()
  const { begin, work } = opened
  const asked = begin('asked')
  asked.ready.resolve()
  await settled()
  asked.commit()
  const [early, checking] = [begin('early'), begin('checking', 'another group')]
  checking.ready.resolve()
  await settled()

  const cancelAll = () => {
    for (const { cancel } of [asked, early, checking]) cancel()
  }
  leave(opened, cancelAll)
  expect(await checking.end).toBe('ended')
  expect(checking.commit).toThrow('ERR_CANCELLED')
  asked.written.resolve()
  expect([await asked.end, await early.end, work.pending()]).toEqual(['saved', 'ended', false])
})
