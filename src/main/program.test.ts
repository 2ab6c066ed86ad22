/*
 * Starts the real program in a home of its own and drives its page from outside, through the life
 * of its window, stored secrets, sign-in and a failed start. What the program does is seen through
 * its bridge, its log lines, its exit code and the files it leaves. Window and account changes
 * arrive some time after their cause, so they are polled for and not read once.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { startServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import type { DesktopGlobals } from '../bridge/index.ts'
import { openDesktop } from './testing/launch.ts'

/** What the page's scripts see. */
type Scope = typeof globalThis & DesktopGlobals

/**
 * The inner function runs in the page, where the bridge's globals exist, so it can use nothing
 * from this module but types. A refused answer becomes false, which matches no expected object,
 * and polling goes on.
 */
const windowOf = (page: Page) =>
  page.evaluate(async () => {
    const answer = await (globalThis as Scope).desktopWindow.getSnapshot()
    return answer.ok && answer.value
  })

const accountOf = (page: Page) =>
  page.evaluate(async () => {
    const { session } = await (globalThis as Scope).desktopApp.getSnapshot()
    return session.account
  })

it('keeps its one window through a close, another start and a crash of the page', async () => {
  const desktop = await openDesktop()
  const program = desktop.start()
  await program.said('runtime_ready')
  const page = await program.page()
  await page.waitForSelector('text=Quorl')
  await expect
    .poll(() => windowOf(page))
    .toMatchObject({ visible: true, closeBehavior: 'minimize' })

  await page.evaluate(() => (globalThis as Scope).desktopWindow.closeWindow())
  await expect.poll(() => windowOf(page)).toMatchObject({ minimized: true })
  // A second start finds the first one running, ends by itself with 0 and brings the minimized
  // window back.
  expect(await desktop.start().exited).toBe(0)
  await expect.poll(() => windowOf(page)).toMatchObject({ minimized: false, focused: true })

  // The navigation may reject because its page dies, so that error is swallowed. The log line
  // awaited next is the proof of the crash.
  await page.goto('chrome://crash').catch(() => {})
  await program.said('renderer_gone')
  expect(await desktop.start().exited).toBe(0)
  // The crashed page can't be used any more, so the page is asked for again after the new start.
  const fresh = await program.page()
  await fresh.waitForSelector('text=Quorl')
  await expect.poll(() => windowOf(fresh)).toMatchObject({ visible: true })

  expect(await program.quit()).toBe(0)
}, 60_000)

it('keeps secrets over a restart, where nobody else can read them', async () => {
  const desktop = await openDesktop()

  /** As an operator does it, on the page for that. */
  async function check(button: 'verify' | 'write') {
    const program = desktop.start(['--diagnostics'])
    const page = await program.page()
    await page.click(`[data-testid=foundation-${button}] button`)
    const result = page.locator('[data-testid=foundation-result]')
    // The result fills in some time after the click. Waiting for this text keeps the parse below
    // from reading it too early.
    await result.getByText('"database":true').waitFor()
    const snapshot = JSON.parse((await result.textContent()) ?? '')
    // Each check ends its program, so 'verify' can find only what 'write' left on disk.
    expect(await program.quit()).toBe(0)
    return snapshot
  }

  const found = { secureStorage: true, preferences: true, code: null }
  expect(await check('write')).toMatchObject({ ...found, phase: 'written', restored: false })
  expect(await check('verify')).toMatchObject({ ...found, phase: 'verified', restored: true })

  // The slash added to each path lets the filter drop the `engine` directory itself along with its
  // contents.
  const entries = readdirSync(desktop.profile, { recursive: true, withFileTypes: true })
    .filter(({ parentPath, name }) => !`${join(parentPath, name)}/`.includes('/engine/'))
    .map((entry) => ({ path: join(entry.parentPath, entry.name), isFile: entry.isFile() }))
  // Collects the entries with wrong permissions. The mask strips the bits for the kind of entry: a
  // file with mode 0o100600 gives 0o600 and passes, one with 0o100644 gives 0o644 and is listed.
  // Directories must have 0o700.
  const open = entries.filter(
    ({ path, isFile }) => (statSync(path).mode & 0o777) !== (isFile ? 0o600 : 0o700),
  )
  const files = entries.filter(({ isFile }) => isFile).map(({ path }) => path)
  // Latin-1 turns every byte into one character, so binary files can be searched for the plain
  // words as well.
  const readable = files.filter((path) => /probe|self_check/.test(readFileSync(path, 'latin1')))
  // Only base names are compared, which is why `preferences.json` appears twice: the two lie in
  // different directories.
  expect(files.map((path) => basename(path)).sort()).toEqual([
    'app-detail-0.jsonl',
    'app-key-0.jsonl',
    'foundation-self-check.db',
    'preferences.json',
    'preferences.json',
    'secrets.bin',
  ])
  expect([open, readable]).toEqual([[], []])
}, 60_000)

it('signs in by the code on its page, and finds the account after a restart', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const phone = net.phone.createAccount()
  const desktop = await openDesktop()
  const file = join(desktop.home, 'services.json')
  writeFileSync(file, JSON.stringify(net.services))
  const start = async () => {
    const program = desktop.start([], { QUORL_SERVICES_FILE: file })
    await program.said('runtime_ready')
    return { program, page: await program.page() }
  }

  const first = await start()
  await first.page.getByRole('button', { name: 'Get started' }).click()
  await first.page.getByRole('img', { name: 'Sign in with QR code' }).waitFor()
  // Read once the image is visible, because the code is available only in the phase that waits for
  // a scan.
  const qr = await first.page.evaluate(async () => {
    const answer = await (globalThis as Scope).desktopPairLogin.getSnapshot()
    return answer.ok && answer.value.data.phase === 'waiting-scan' ? answer.value.data.qr : ''
  })
  net.phone.endorse(phone, qr)
  await expect.poll(() => accountOf(first.page), { timeout: 10_000 }).toBe(phone.did)
  expect(await first.program.quit()).toBe(0)

  // The same home and no sign-in this time, so the account can come only from what the first run
  // stored.
  const second = await start()
  await expect.poll(() => accountOf(second.page)).toBe(phone.did)
  expect(await second.program.quit()).toBe(0)
}, 60_000)

it('ends with one line when it cannot read which services it belongs to', async () => {
  const desktop = await openDesktop()
  const file = join(desktop.home, 'services.json')
  // Valid JSON with a number as the seed URL, so it is the content that is refused and not the
  // syntax.
  writeFileSync(file, '{"relaySeedUrl": 1}')
  const { exited, lines } = desktop.start([], { QUORL_SERVICES_FILE: file })
  expect(await exited).toBe(1)
  expect(lines).toEqual([
    expect.stringMatching(/startup_failed.*ERR_DESKTOP_SERVICES_CONFIG.*services\.json/),
  ])
}, 60_000)
