import { once } from 'node:events'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it, onTestFinished } from 'vitest'
import { openNetwork } from '../headless/chats.ts'
import { openDesktop } from './launch.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

/** On such a bus, nobody keeps secrets. */
const NO_KEYRING = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' }

it('says why it ends without the keyring, and is signed in again with it', async () => {
  const net = await openNetwork()
  const { desk, program } = await seat(net, onTestFinished)
  const { desktop } = desk
  await program.quit()

  expect(await desktop.start([], NO_KEYRING).exited).toBe(1)
  const message = () => {
    const windows = desktop.run('wmctrl', { args: ['-l', '-x'] })
    return Promise.all([windows.stdout ? text(windows.stdout) : '', once(windows, 'exit')])
  }
  await expect.poll(async () => (await message())[0], PATIENCE).toContain('zenity')

  const services = { QUORL_SERVICES_FILE: join(desktop.home, 'services.json') }
  await desktop.start([], services).said("core: 'account'")
}, 180_000)

it('offers no way to sign in that would be gone in vain', async () => {
  const desktop = await openDesktop()
  const page = await desktop.start([], NO_KEYRING).page()
  page.setDefaultTimeout(PATIENCE.timeout)
  await page.getByRole('button', { name: 'Get started' }).click()
  const reason = page.getByRole('dialog').getByText('keyring')
  await reason.waitFor()
  expect(await page.getByRole('img', { name: 'Sign in with QR code' }).count()).toBe(0)
  await page.getByRole('dialog').getByRole('button').click()
  await reason.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'WalletConnect' }).click()
  await reason.waitFor()
}, 120_000)
