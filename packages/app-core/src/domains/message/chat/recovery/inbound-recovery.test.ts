/*
 * Plays out what Bob's device does when messages from Alice do not open. Payloads are handed over
 * directly with `send` and `hear`, failures come from mocked reads or a deleted session, and
 * `pullPeer` then sets off the retries. What Bob shows, publishes, logs and keeps in his journal
 * tells whether he waited, began a new session or gave up.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { aliceAndBob, quiet } from '../receive/testing/scenes.ts'

beforeEach(() => {
  quiet()
  // Fakes the clocks alone: a test can jump through time while `setTimeout` stays real.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
})

type Scene = Awaited<ReturnType<typeof aliceAndBob>>

const DAY = 24 * 60 * 60 * 1000

/**
 * Deletes the session on Bob's side only, so Alice goes on sealing for one he no longer has.
 */
async function loseSession({ a, b }: Scene): Promise<void> {
  const { selfDidHex, selfDevKeys } = a.deps
  await b.deps.sessions.clearSession(selfDidHex, selfDevKeys.deviceId)
}

it.each([
  [
    'the secrets could not be read',
    ({ b }: Scene) => vi.spyOn(b.storage.secure, 'get').mockRejectedValue(new Error('locked')),
  ],
  [
    "the sender's store was away",
    ({ world }: Scene) =>
      vi.spyOn(world.accounts, 'storeGetAccountIK').mockRejectedValue(new Error('ERR_NETWORK')),
  ],
])('opens later what came while %s', async (_, fail) => {
  const scene = await aliceAndBob()
  const { world, alice, bob, a, b } = scene
  const sent = [await a.send(bob, '1'), await a.send(bob, '2')]
  // Leaves the later pull no stored copy to bring, so the texts can come only from what Bob kept.
  world.stored.length = 0
  const failure = fail(scene)
  for (const payload of sent) await b.hear(payload)
  failure.mockRestore()
  expect(await b.shown(alice)).toEqual([])

  await b.pullPeer(alice)
  expect(await b.shown(alice)).toEqual(['1', '2'])
  // Neither failure may count against the session, or Bob would have published a handshake here.
  expect(b.published).toEqual([])
})

it('starts anew with a peer whose messages no longer open', async () => {
  const scene = await aliceAndBob()
  const { alice, bob, a, b } = scene
  await b.hear(await a.send(bob, 'hello'))
  await a.hear(await b.send(alice, 'hi'))
  b.published.length = 0
  await loseSession(scene)
  // Two failures ahead of the highest opened number are what it takes to condemn a session, so the
  // second sets off the handshake. That runs unawaited, hence the `waitFor`.
  for (const text of ['lost', 'lost too']) await b.hear(await a.send(bob, text))

  await vi.waitFor(() => expect(b.published).toHaveLength(1))
  await a.hear(b.published[0])
  await b.hear(await a.send(bob, 'are you there?'))
  expect(b.log.merged.at(-1)).toBe('are you there?')
})

it('starts anew later where the store was away as the session turned out to be broken', async () => {
  const scene = await aliceAndBob()
  const { world, alice, bob, a, b } = scene
  await b.hear(await a.send(bob, 'hello'))
  await a.hear(await b.send(alice, 'hi'))
  b.published.length = 0
  await loseSession(scene)
  const lost = [await a.send(bob, 'lost'), await a.send(bob, 'lost too')]
  const outage = vi.spyOn(world.accounts, 'storeListDevices')
  outage.mockRejectedValue(new Error('ERR_NETWORK'))
  for (const payload of lost) await b.hear(payload)
  await vi.waitFor(() => expect(b.log.later).toEqual([alice]))
  expect(b.published).toEqual([])

  outage.mockRestore()
  // The pull greets whoever is still untold before it retries messages, which puts the handshake
  // first in `published`.
  await b.pullPeer(alice)
  await a.hear(b.published[0])
  await b.hear(await a.send(bob, 'are you there?'))
  expect(b.log.merged.at(-1)).toBe('are you there?')
})

it('tries a message again ever more rarely, and shows in the end that it is missing', async () => {
  const scene = await aliceAndBob()
  const { world, alice, bob, a, b } = scene
  await b.hear(await a.send(bob, 'hello'))
  await a.hear(await b.send(alice, 'hi'))
  await loseSession(scene)
  await b.hear(await a.send(bob, 'lost'))
  world.stored.length = 0

  const tries = async () => (await b.journal.listByPeer(alice)).map((row) => row.tries)
  const seen = []
  // The second try is due 15 s after the first and the third 30 s after that: at 14 s the count is
  // still 1, one second later 2, after 29 more still 2, then 3.
  for (const seconds of [0, 14, 1, 29, 1]) {
    vi.advanceTimersByTime(seconds * 1000)
    await b.pullPeer(alice)
    seen.push(...(await tries()))
  }
  expect(seen).toEqual([1, 1, 2, 2, 3])

  const [{ id }] = await b.journal.listByPeer(alice)
  vi.advanceTimersByTime(14 * DAY)
  await b.pullPeer(alice)
  expect([b.log.missing.at(-1), b.log.lost, await tries()]).toEqual([id, [id], []])
})
