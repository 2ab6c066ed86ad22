/*
 * Checks that two devices end up with one working session after a disturbed start: when both write
 * first, and when one cannot open what the other sent. Each test delivers the messages by hand in
 * a chosen order, then lets `expectToTalk` prove that the conversation goes on.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { decodeMessage, MSG_TYPE } from '../../../../lib/proto/index.ts'
import { start } from './testing/installation.ts'
import { aliceAndBob, quiet } from './testing/scenes.ts'

beforeEach(quiet)

type Scene = Awaited<ReturnType<typeof aliceAndBob>>

/** Each answers the other, and neither opens a session any more. */
async function expectToTalk({ alice, bob, a, b }: Scene): Promise<void> {
  for (const round of [1, 2, 3]) {
    await b.hear(await a.send(bob, `question ${round}`))
    await a.hear(await b.send(alice, `answer ${round}`))
  }
  // Only the last three count, so texts from before the call do no harm.
  expect(b.log.merged.slice(-3)).toEqual(['question 1', 'question 2', 'question 3'])
  expect(a.log.merged.slice(-3)).toEqual(['answer 1', 'answer 2', 'answer 3'])
  // A plain message instead of a hello shows that the session counts as answered.
  const last = await a.send(bob, 'bye')
  expect(decodeMessage(last).messageType).toBe(MSG_TYPE.MESSAGE)
}

it('has one session when both start at the same moment', async () => {
  const scene = await aliceAndBob()
  const { alice, bob, a, b } = scene
  // Both sides send before either hears anything, so each has opened a session of its own.
  const fromAlice = [await a.send(bob, 'a1'), await a.send(bob, 'a2')]
  const fromBob = [await b.send(alice, 'b1'), await b.send(alice, 'b2')]
  for (const message of fromBob) await a.hear(message)
  for (const message of fromAlice) await b.hear(message)
  expect([a.log.merged, b.log.merged]).toEqual([
    ['b1', 'b2'],
    ['a1', 'a2'],
  ])
  await expectToTalk(scene)
})

it.each([
  ['before', [0, 1]],
  ['after', [1, 0]],
])('gives up its own session when the peer starts anew, %s the next text', async (_, order) => {
  const scene = await aliceAndBob()
  const { world, alice, bob, a, bobsDisk } = scene
  // What Alice opens her session with is gone, so Bob can never answer it.
  const b = await start(world, { ...bobsDisk, session: { ...bobsDisk.session, opks: [] } })
  for (const text of ['1', '2']) await b.hear(await a.send(bob, text))
  // Bob's reaction is published outside of what `hear` awaits. It must take index 0 before `next`
  // takes index 1, as `order` picks by these.
  await vi.waitFor(() => expect(b.published).toHaveLength(1))
  await b.send(alice, 'next')
  for (const index of order) await a.hear(b.published[index])
  expect(a.log.merged).toEqual(['next'])
  await expectToTalk({ ...scene, b })
})
