import { expect, it } from 'vitest'
import { aliceAndBob, areAll, arrive, comeBack, eventually } from './conversation.ts'
import type { Messenger } from './messenger.ts'

/** Texts go both ways again, whatever became of those before. */
async function talk(alice: Messenger, bob: Messenger): Promise<void> {
  await alice.write(bob.did, 'so?')
  await bob.write(alice.did, 'well')
  await eventually(async () => {
    expect((await bob.received(alice.did)).at(-1)?.text).toBe('so?')
    expect((await alice.received(bob.did)).at(-1)?.text).toBe('well')
  })
}

const numbers = (count: number): string[] => Array.from({ length: count }, (_, i) => `${i}`)

it('brings all texts of a week away, with the reactions in between missing', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.write(bob.did, '0')
  await areAll(alice, bob, 'delivered', ['0'])
  await bob.close()
  const texts = numbers(130)
  for (const text of texts.slice(1)) {
    await alice.write(bob.did, text)
    if (Number(text) % 9 !== 0) continue
    const target = `${alice.deviceId}:1`
    await alice.slots.setReactionSender?.({ peerDid: bob.did }, target, '👍', 'add')
  }
  const back = await comeBack(net, bob)
  await arrive(back, alice, texts)
  await talk(alice, back)
}, 60_000)

it('finds together when both write first at the same moment', async () => {
  const { alice, bob } = await aliceAndBob()
  await Promise.all([alice.write(bob.did, 'a'), bob.write(alice.did, 'b')])
  await arrive(bob, alice, ['a'])
  await arrive(alice, bob, ['b'])
  await talk(alice, bob)
}, 30_000)
