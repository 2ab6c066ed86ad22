import { it } from 'vitest'
import { aliceAndBob, areAll, arrive, comeBack } from './conversation.ts'

it('opens a first message that waited at the store while the signed prekey was rotated', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await bob.close()
  await alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'sent', ['hello'])

  const { device } = bob.desk
  const session = await device.loadDeviceSession()
  if (!session) throw new Error('no device is in use')
  await device.rotateSpk(session)
  // Only the old prekey can open it now: nobody is there to greet once more.
  await alice.close()

  await arrive(await comeBack(net, bob), alice, ['hello'])
}, 30_000)
