import { chmodSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { Launcher } from '../../tools/desktop/launch.ts'
import { LOCK_KEYRING } from '../../tools/desktop/lock-keyring.ts'
import { outputOf } from '../../tools/desktop/shell.ts'
import { openNetwork } from '../headless/chats.ts'
import { openDesktop } from './launch.ts'
import { onScreen, PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

/** On such a bus, nobody keeps secrets. */
const NO_KEYRING = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' }

/** The titles of all windows, with the programs that they belong to. */
const windowsOn = (desktop: Launcher) => outputOf(desktop, 'wmctrl -l -x')

it('says why it ends without the keyring, and is signed in again with it', async () => {
  const net = await openNetwork()
  const { desk, program } = await seat(net, onTestFinished)
  const { desktop } = desk
  await program.quit()

  expect(await desktop.start([], NO_KEYRING).exited).toBe(1)
  await expect.poll(() => windowsOn(desktop), PATIENCE).toContain('zenity')

  const services = { QUORL_SERVICES_FILE: join(desktop.home, 'services.json') }
  await desktop.start([], services).said("core: 'account'")
}, 180_000)

it('can be closed, called back and ended while the keyring asks for its password', async () => {
  const desktop = await openDesktop()
  await outputOf(desktop, LOCK_KEYRING)
  const program = desktop.start()
  const { page, isMinimized } = onScreen(await program.page())
  await page.getByText('Please wait').waitFor()
  await page.getByRole('button', { name: 'Close window' }).click()
  await expect.poll(isMinimized, PATIENCE).toBe(true)

  expect(await desktop.start().exited).toBe(0)
  await expect.poll(isMinimized, PATIENCE).toBe(false)
  expect(await program.quit()).toBe(0)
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

it('says why it ends where the engine of its page may write nothing', async () => {
  const desktop = await openDesktop()
  const first = desktop.start()
  await first.said('runtime_ready')
  await first.quit()
  const engine = join(desktop.profile, 'engine')
  rmSync(join(engine, 'SingletonLock'), { force: true })
  chmodSync(engine, 0o500)
  onTestFinished(() => chmodSync(engine, 0o700)) // or only root could delete it

  const program = desktop.start()
  expect(await program.exited).toBe(1)
  expect(program.lines.join()).toContain('window_load_failed')
  await expect.poll(() => windowsOn(desktop), PATIENCE).toContain('zenity')
}, 120_000)
