import { it } from 'vitest'
import { aliceAndBob, areAll, arrive, boot, comeBack } from './conversation.ts'
import { createMachine } from './machine.ts'

it('opens a first message that waited at the store while the signed prekey was rotated', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await bob.stop()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'sent', ['hello'])

  const { promise: firstScreen } = Promise.withResolvers<void>()
  const { device, stop } = await boot(net, createMachine({ disk: bob.disk }), { firstScreen })
  const session = await device.loadDeviceSession()
  if (!session) throw new Error('no device is in use')
  await device.rotateSpk(session)
  await stop()
  // Only the old prekey can open it now: nobody is there to greet once more.
  await alice.stop()

  await arrive(await comeBack(net, bob), alice, ['hello'])
})
