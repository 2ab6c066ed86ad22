import { asList, asRecord } from '@quorl/app-core/lib'
import type { ServiceNetwork } from '@quorl/dev-network'
import { describe, expect, it } from 'vitest'
import {
  aliceAndBob,
  areAll,
  arrive,
  comeBack,
  eventually,
  handedOver,
  inStores,
  join,
  network,
} from './conversation.ts'

/** As the store has them, receipts aside. */
const typesOfTexts = (net: ServiceNetwork) =>
  inStores(net)
    .map(({ messageType }) => messageType)
    .filter((type) => type !== 'MESSAGE_TYPE_DELIVERED')

it('opens a session with the first text, and goes on in it', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  alice.write(bob.did, 'are you there?')
  await arrive(bob, alice, ['hello', 'are you there?'])
  expect(typesOfTexts(net)).toEqual(['MESSAGE_TYPE_HELLO', 'MESSAGE_TYPE_MESSAGE'])
})

it('says of a text on each device that it was sent, and then that it has arrived', async () => {
  const net = await network()
  const account = net.phone.createAccount()
  const [desk, laptop] = [await join(net, account), await join(net, account)]
  const bob = await join(net)
  await bob.stop()

  desk.write(bob.did, 'hello')
  for (const device of [desk, laptop]) await areAll(device, bob, 'sent', ['hello'])
  await comeBack(net, bob)
  await areAll(desk, bob, 'delivered', ['hello'])
})

describe('what arrives', () => {
  it.each(['behind', 'drop', 'double'] as const)(
    'live, with the second one in trouble (%s), is shown once and in order',
    async (action) => {
      const { net, alice, bob } = await aliceAndBob()
      const texts = handedOver()
      alice.write(bob.did, '1')
      await areAll(alice, bob, 'delivered', ['1'])
      const fault = net.faults.on({ deliver: true, account: bob.did, times: 1 }, action)
      for (const text of ['2', '3']) alice.write(bob.did, text)
      await arrive(bob, alice, ['1', '2', '3'])
      expect(fault.hits).toBe(1)
      await areAll(alice, bob, 'delivered', ['1', '2', '3'])
      // The pull for a gap begins with the journal, and may hand over again what is just being shown.
      const shown = [1, 2, 3].map((seq) => `${alice.deviceId}:${seq}`)
      expect(action === 'double' ? texts() : [...new Set(texts())]).toEqual(shown)
    },
  )

  it('live and from the store is shown once', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const texts = handedOver()
    for (const text of '12') alice.write(bob.did, text)
    await areAll(alice, bob, 'delivered', ['1', '2'])
    const pulled: unknown[] = []
    net.faults.on(
      { path: '/v1/messages' },
      {
        reply(page) {
          pulled.push(...asList(page.messages).map((message) => asRecord(message).messageType))
          return page
        },
      },
    )
    await bob.caughtUp()
    expect(pulled).toEqual(expect.arrayContaining(typesOfTexts(net)))
    expect([texts(), await bob.waiting()]).toEqual([
      [1, 2].map((seq) => `${alice.deviceId}:${seq}`),
      0,
    ])
  })
})

describe('a relay that', () => {
  it.each([
    ['refuses', { code: 'ERR_RATE_LIMITED' }],
    ['does not answer', 'silent'],
    ['breaks off', 'cut'],
    ['breaks off once it has the text', 'cut-after-applying'],
  ] as const)('%s loses nothing, and doubles nothing', async (_, action) => {
    const { net, alice, bob } = await aliceAndBob({ timeoutMs: 2000 })
    const fault = net.faults.on({ push: true, account: alice.did, times: 2 }, action)
    for (const text of '12') alice.write(bob.did, text)
    await arrive(bob, alice, ['1', '2'])
    expect(fault.hits).toBe(2)
    await eventually(async () => expect(await alice.waiting()).toBe(0))
    await areAll(alice, bob, 'delivered', ['1', '2'])
    expect(await bob.received(alice.did)).toHaveLength(2)
  })

  it.each([
    ['it', ['1', '3']],
    ['its chat', ['3']],
  ])('gets a text twice brings it back to nobody who has deleted %s', async (what, left) => {
    const { net, alice, bob } = await aliceAndBob()
    alice.write(bob.did, '1')
    await arrive(bob, alice, ['1'])
    net.faults.on({ push: true, account: alice.did, times: 1 }, 'cut-after-applying')
    alice.write(bob.did, '2')
    await arrive(bob, alice, ['1', '2'])
    const [{ id, messages }] = bob.messages.snapshot()
    if (what === 'it') bob.messages.deleteMessagesLocal(id, [messages[1].id])
    else bob.messages.removeConversation(id)

    await alice.retryNow()
    alice.write(bob.did, '3')
    await areAll(alice, bob, 'delivered', ['1', '2', '3'])
    await arrive(bob, alice, left)
  })

  it('goes away and comes back loses nothing, and doubles nothing', async () => {
    const { net, alice, bob } = await aliceAndBob()
    alice.write(bob.did, '1')
    await arrive(bob, alice, ['1'])
    await net.relays[0].stop()
    alice.write(bob.did, '2')
    bob.write(alice.did, 'a')
    for (const { failures } of [alice, bob]) {
      await eventually(async () => expect(await failures()).toBeGreaterThan(0))
    }
    expect(await alice.written(bob.did)).toContainEqual({ text: '2', status: 'sending' })
    await net.relays[0].restart()
    await Promise.all([alice, bob].map(({ messages }) => messages.reconnect()))
    await arrive(bob, alice, ['1', '2'])
    await arrive(alice, bob, ['a'])
    await areAll(alice, bob, 'delivered', ['1', '2'])
  })
})
