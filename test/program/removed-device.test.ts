/*
 * Signs a device in, removes it from the phone while its program is down, and follows the notice
 * over two more starts on the same desk.
 */
import { startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import { openDesk, signIn } from './desk.ts'

it('tells at each start that the phone has removed this device, until the user has read it', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const desk = await openDesk(net, onTestFinished)
  const alice = net.phone.createAccount()
  const signedIn = await desk.start()
  await signIn(net, alice, signedIn.page)
  // The program must not run during the unlinking, so that it learns of it at a start.
  await signedIn.kill()
  net.phone.unlink(alice)

  const news = { name: 'This device has been removed' }
  const first = await desk.start()
  await first.page.getByRole('dialog', news).waitFor()
  // Ends with the notice unread, which is why the next start must show it again.
  await first.kill()
  const { page } = await desk.start()
  await page.getByRole('dialog', news).waitFor()
  await page.getByRole('button', { name: 'Got it' }).click()
  await page.getByRole('button', { name: 'Get started' }).click()
  await page.getByRole('img', { name: 'Sign in with QR code' }).waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
})
