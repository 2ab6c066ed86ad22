import { randomUUID } from 'node:crypto'
import { asList, asRecord, bytesToB64 } from '@quorl/app-core/lib'
import { expect, it } from 'vitest'
import { aliceAndBob, areAll, arrive, boot, comeBack, eventually, join } from './conversation.ts'
import { install } from './index.ts'
import type { Messenger } from './messenger.ts'

/** Texts go both ways again, whatever became of those before. */
async function talk(alice: Messenger, bob: Messenger, patience?: number): Promise<void> {
  const text = randomUUID()
  await Promise.all([alice.write(bob.did, text), bob.write(alice.did, text)])
  for (const [reader, writer] of [
    [alice, bob],
    [bob, alice],
  ]) {
    const hasHeard = async () =>
      expect(await reader.received(writer.did)).toContainEqual({ text, status: null })
    await eventually(hasHeard, patience)
  }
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

it('starts a new session with somebody who has lost theirs', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await talk(alice, bob)
  await bob.close()
  const { secrets } = bob.desk.disk
  for (const key of [...secrets.keys()].filter((name) => name.startsWith('dr.')))
    secrets.delete(key)

  const back = await comeBack(net, bob)
  for (const text of ['1', '2', '3']) await alice.write(bob.did, text)
  await eventually(() => talk(alice, back, 1_000))
}, 60_000)

it('does without a one-time prekey that nobody holds any more', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const pub = bytesToB64(new Uint8Array(32).fill(9))
  const fault = net.faults.on(
    { path: '/v1/users/prekey-bundle', times: 1 },
    {
      reply: ({ devices, ...reply }) => ({
        ...reply,
        devices: asList(devices).map((device) => ({ ...asRecord(device), oneTimePrekey: { pub } })),
      }),
    },
  )
  for (const text of ['1', '2', '3']) await alice.write(bob.did, text)
  await eventually(() => talk(alice, bob, 1_000))
  expect(fault.hits).toBe(1)
}, 60_000)

it.each([31 * 60_000, -31 * 60_000, 8 * 3_600_000, -8 * 3_600_000])(
  'does not mind a clock that is off by %i ms',
  async (clockOffMs) => {
    const { net, alice, bob } = await aliceAndBob()
    await talk(alice, bob)
    await alice.close()
    const off = await comeBack(net, alice, clockOffMs)
    await talk(off, bob)
    await talk(off, bob)
    await off.close()
    await talk(await comeBack(net, off), bob)
  },
  30_000,
)

it('goes on without a device that was revoked', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const laptop = await join(net, bob.account)
  await alice.write(bob.did, 'for both')
  for (const device of [bob, laptop]) await arrive(device, alice, ['for both'])

  const device = net.state.accounts.get(bob.did)?.devices.get(laptop.deviceId)
  if (device) device.revoked = true
  await talk(alice, bob)
  await arrive(laptop, alice, ['for both'])
}, 30_000)

it('opens and confirms nothing until it knows who is blocked', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.write(bob.did, 'before')
  await areAll(alice, bob, 'delivered', ['before'])
  await bob.close()
  await alice.write(bob.did, 'while away')
  const back = await boot(install(net, bob.desk))
  await back.start(Promise.reject(new Error('ERR_NETWORK')))
  await alice.write(bob.did, 'live')
  await back.runtime.syncOffline({ afterCurrent: true })

  await arrive(back, alice, ['before'])
  expect(await back.waiting()).toBe(0)
  const written = await alice.written(bob.did)
  expect(written.map(({ status }) => status)).toEqual(['delivered', 'sent', 'sent'])

  back.runtime.setBlockListGate(back.did, Promise.resolve())
  await back.runtime.syncOffline({ afterCurrent: true })
  await arrive(back, alice, ['before', 'while away', 'live'])
  await areAll(alice, bob, 'delivered', ['before', 'while away', 'live'])
}, 30_000)
