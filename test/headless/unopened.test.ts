import { setTimeout as sleep } from 'node:timers/promises'
import type { Fault } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import {
  afterLostSessions,
  aliceAndBob,
  areAll,
  arrive,
  comeBack,
  eventually,
  fillDisk,
  handshakes,
  inStores,
} from './conversation.ts'

type Scene = Awaited<ReturnType<typeof aliceAndBob>>

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** Answers what moves the calendar of the whole machine. */
function movableDate(): (ms: number) => void {
  const { now } = Date
  let ahead = 0
  Date.now = () => now() + ahead
  onTestFinished(() => {
    Date.now = now
  })
  return (ms) => {
    ahead += ms
  }
}

it('never tells that a text was read which its reader cannot open', async () => {
  const pass = movableDate()
  const { net, alice, bob } = await afterLostSessions()
  for (const text of ['lost', 'lost too']) alice.write(bob.did, text)
  await eventually(async () => expect(handshakes(net)).toBe(2))
  const seen = ['hello', '?', '?']
  const states = ['read', 'delivered', 'delivered']
  const convId = bob.messages.addConversation(alice.did)
  for (const text of ['again', 'after the stores have forgotten them']) {
    await alice.caughtUp()
    alice.write(bob.did, text)
    seen.push(text)
    states.push('read')
    await eventually(async () => {
      pass(MINUTE) // until those are tried again
      await bob.caughtUp()
      expect((await bob.received(alice.did)).map((line) => line.text)).toEqual(seen)
    })
    bob.messages.markRead(convId)
    await eventually(async () =>
      expect((await alice.written(bob.did)).map(({ status }) => status)).toEqual(states),
    )
    pass(15 * DAY)
    await bob.caughtUp()
    expect(await bob.waiting()).toBe(0)
  }
}, 60_000)

it.each([
  [
    'the devices of its writer cannot be read',
    async ({ net }: Scene) => {
      const failure = { status: 500, code: 'ERR_INTERNAL' }
      const { promise, resolve } = Promise.withResolvers<Fault>()
      const before = () => resolve(net.faults.on({ path: '/v1/devices' }, failure))
      net.faults.on({ push: true, times: 1 }, { before })
      return async () => (await promise).lift()
    },
  ],
  [
    'the disk is full',
    async ({ bob }: Scene) => (await fillDisk(bob.data, 'pending_inbound')).makeRoom,
  ],
])('shows a first text that comes while %s, although nobody looks', async (_, fail) => {
  const scene = await aliceAndBob()
  const { alice, bob } = scene
  const mend = await fail(scene)
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'sent', ['hello'])
  await sleep(1000)
  expect(await bob.received(alice.did)).toEqual([])
  await mend()
  await arrive(bob, alice, ['hello'])
})

it.each(['their places in the chat', 'the whole chat'])(
  'shows no more that texts are missing where the user has deleted %s',
  async (what) => {
    const pass = movableDate()
    const { net, alice, bob } = await afterLostSessions()
    const seen = async () => (await bob.received(alice.did)).map(({ text }) => text)
    for (const text of ['lost', 'lost too']) alice.write(bob.did, text)
    await eventually(async () => expect(handshakes(net)).toBe(2))
    await alice.caughtUp()
    alice.write(bob.did, 'again')
    await eventually(async () => {
      pass(MINUTE) // until those are tried again
      await bob.caughtUp()
      expect(await seen()).toEqual(['hello', '?', '?', 'again'])
    })

    const { messages } = bob
    const convId = messages.addConversation(alice.did)
    const isWhole = what === 'the whole chat'
    if (isWhole) await messages.removeConversation(convId)
    for (const { id, undecryptable } of messages.getConversation(convId)?.messages ?? []) {
      if (undecryptable) messages.deleteMessageLocal(convId, id)
    }
    const left = isWhole ? [] : ['hello', 'again']
    await eventually(async () => expect(await seen()).toEqual(left))
    pass(15 * DAY)
    await bob.caughtUp()
    expect([await seen(), await bob.waiting()]).toEqual([left, 0])
  },
  60_000,
)

it('learns that a text was read although the receipt could not be opened when it came', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  await alice.stop()
  const before = inStores(net).length
  bob.messages.markRead(bob.messages.addConversation(alice.did))
  await eventually(async () => expect(inStores(net).length).toBeGreaterThan(before))

  const outage = net.faults.on({ path: '/v1/users/account-ik' }, 'cut')
  const back = await comeBack(net, alice)
  expect([await back.waiting(), outage.hits > 0]).toEqual([1, true])
  outage.lift()
  await back.caughtUp()
  await areAll(back, bob, 'read', ['hello'])
  expect(await back.waiting()).toBe(0)
})

it('takes a text that the user has deleted for none that is missing', async () => {
  const pass = movableDate()
  const { net, alice, bob } = await aliceAndBob()
  const texts = Array.from({ length: 12 }, (_, i) => `${i}`)
  for (const i of texts.keys()) {
    alice.write(bob.did, texts[i])
    await arrive(bob, alice, texts.slice(0, i + 1))
    bob.write(alice.did, texts[i])
    await arrive(alice, bob, texts.slice(0, i + 1))
  }
  bob.messages.deleteMessageLocal(bob.messages.addConversation(alice.did), `${alice.deviceId}:1`)
  await bob.stop()

  const back = await comeBack(net, bob)
  await back.caughtUp()
  await arrive(back, alice, texts.slice(1))
  pass(15 * DAY)
  await back.caughtUp()
  await arrive(back, alice, texts.slice(1))
}, 60_000)
