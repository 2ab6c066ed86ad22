import { expect, it, onTestFinished } from 'vitest'
import { aliceAndBob, areAll, comeBack, eventually, handshakes } from './conversation.ts'

const DAY = 24 * 3_600_000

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
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  await bob.stop()
  const { secrets } = bob.disk
  for (const key of secrets.keys()) if (key.startsWith('dr.')) secrets.delete(key)

  const back = await comeBack(net, bob)
  for (const text of ['lost', 'lost too']) alice.write(bob.did, text)
  await eventually(async () => expect(handshakes(net)).toBe(2))
  const seen = ['hello', '?', '?']
  const states = ['read', 'delivered', 'delivered']
  const convId = back.messages.addConversation(alice.did)
  for (const text of ['again', 'after the stores have forgotten them']) {
    await alice.caughtUp()
    alice.write(bob.did, text)
    seen.push(text)
    states.push('read')
    await eventually(async () => {
      await back.caughtUp()
      expect((await back.received(alice.did)).map((line) => line.text)).toEqual(seen)
    })
    back.messages.markRead(convId)
    await eventually(async () =>
      expect((await alice.written(bob.did)).map(({ status }) => status)).toEqual(states),
    )
    pass(15 * DAY)
    await back.caughtUp()
    expect(await back.waiting()).toBe(0)
  }
}, 60_000)
