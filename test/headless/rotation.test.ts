import { startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import { aliceAndBob, areAll, arrive, boot, comeBack, eventually } from './conversation.ts'
import { startDesk } from './desk.ts'
import { createClock, createMachine } from './machine.ts'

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

it('rotates the signed prekey of a program that stays open for weeks', async () => {
  const clock = createClock()
  const net = await startServiceNetwork({ now: clock.serverTimeNow })
  onTestFinished(net.close)
  const { window, ...alice } = await startDesk(net, createMachine({ clock }))
  const account = net.phone.createAccount()
  await alice.enroll(account)
  const { deviceId = '' } = (await alice.login.device.loadDeviceSession()) ?? {}
  const device = () => net.state.accounts.get(account.did)?.devices.get(deviceId)
  const rotated = () => alice.login.kv.get(`spk.lastrotate.v1.${deviceId}`)
  await eventually(async () => expect(await rotated()).not.toBeNull())

  for (const id of [2, 3]) {
    clock.move(8 * 24 * 3_600_000)
    window.turn(false)
    window.turn(true)
    await eventually(async () => expect(device()?.bundle.signedPrekey).toMatchObject({ id }))
    await eventually(async () =>
      expect(await rotated()).toBeGreaterThan(clock.serverTimeNow() - 3_600_000),
    )
  }
})
