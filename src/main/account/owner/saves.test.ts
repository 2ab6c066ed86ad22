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
  const openSaves = createSaves<{ name: string; picture: string }>(owner)
  const steps: unknown[] = []

  function begin(change: { name?: string; picture?: string }, what = 'group') {
    const [ready, written] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    const saves = openSaves({ session: owner.session(), what, work })
    let turn: SaveTurn | undefined
    const save = saves.begin(change, {
      prepare: () => ready.promise,
      async write(_, now, left) {
        turn = now
        steps.push(left)
        await written.promise
      },
    })
    const end = save.outcome.then(
      () => 'saved',
      () => 'ended',
    )
    return { ...save, ready, written, end, coming: saves.coming, commit: () => turn?.commit() }
  }
  return { owner, work, begin, steps }
}

it('lets no save wait for the picture of an earlier one, and none replace a later one', async () => {
  const { begin, steps } = await open()
  const slow = begin({ name: 'a', picture: 'a' })
  const replaced = begin({ name: 'b' })
  const last = begin({ name: 'c' })
  expect(last.coming()).toEqual({ name: 'c', picture: 'a' })
  last.ready.resolve()
  last.written.resolve()
  expect([await last.end, await replaced.end, steps]).toEqual(['saved', 'ended', [{ name: 'c' }]])
  expect(last.coming()).toEqual({ picture: 'a' })

  slow.ready.resolve()
  slow.written.resolve()
  expect(await slow.end).toBe('saved')
  expect([steps, last.coming()]).toEqual([[{ name: 'c' }, { picture: 'a' }], {}])
})

it('writes one thing after the other', async () => {
  const { begin, steps } = await open()
  const [first, second] = [begin({ name: 'a' }), begin({ name: 'b' })]
  for (const { ready } of [first, second]) ready.resolve()
  await settled()
  expect(steps).toEqual([{ name: 'a' }])
  first.written.resolve()
  second.written.resolve()
  expect([await first.end, await second.end]).toEqual(['saved', 'saved'])
  expect(steps).toEqual([{ name: 'a' }, { name: 'b' }])
})

it.each<[string, (opened: Awaited<ReturnType<typeof open>>, cancel: () => void) => unknown]>([
  ['is cancelled', (_, cancel) => cancel()],
  ['has its account left', ({ owner }) => owner.switchAccount(null)],
  ['is interrupted', ({ work }) => work.close()],
])('ends a save that %s, unless the store was asked to write', async (_, leave) => {
  const opened = await open()
  const { begin, work } = opened
  const asked = begin({ name: 'asked' })
  asked.ready.resolve()
  await settled()
  asked.commit()
  const [early, checking] = [begin({ name: 'early' }), begin({ name: 'checking' }, 'another')]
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

it('lets the account be left before the store has answered', async () => {
  const { begin, work } = await open()
  const save = begin({ name: 'a' })
  save.ready.resolve()
  await settled()
  save.commit()
  await work.interrupt(async () => {})
  save.written.resolve()
  expect(await save.end).toBe('saved')
})
