/*
 * Runs the built program on a desktop of its own and judges it from outside: by its exit code, its
 * console lines, the files it leaves and what its page reports. A test opens a desktop, starts the
 * program, waits for a line or a page, acts on it, and polls until the expected state shows. Tests
 * about a restart quit the program first and start it again on the same desktop, so that whatever
 * is found the second time must come from the profile. The tests share helpers but no state.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { startServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import type { DesktopGlobals } from '../../src/bridge/index.ts'
import { openDesktop } from './launch.ts'
import { openPanel } from './panel.ts'
import { readSecrets } from './profile.ts'
import { PATIENCE } from './screen.ts'
import { seat, writeFirst } from './two-people.ts'

/** What the page's scripts see. */
type Scope = typeof globalThis & DesktopGlobals

/**
 * Holds five full waits of `PATIENCE`, so that one slow step fails by its own poll and not by the
 * test's limit.
 */
const TIMEOUT_MS = 300_000

/**
 * Lists directories as well as files, at every depth, because `openToOthers` expects a different
 * mode of each kind.
 */
const entriesOf = (directory: string) =>
  readdirSync(directory, { recursive: true, withFileTypes: true }).map((entry) => ({
    path: join(entry.parentPath, entry.name),
    isFile: entry.isFile(),
  }))

/** What others could get at. The engine's files have its own modes, inside a directory that is closed. */
const openToOthers = (profile: string) =>
  [{ path: profile, isFile: false }, ...entriesOf(profile)]
    .filter(({ path }) => !path.includes('/engine/'))
    .filter(({ path, isFile }) => (statSync(path).mode & 0o777) !== (isFile ? 0o600 : 0o700))

/**
 * Gives `false` when the bridge's answer isn't ok. A poll with `toMatchObject` then fails for that
 * round and asks again, instead of throwing inside the page.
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

it(
  'keeps its one window through a close, another start and a crash of the page',
  async () => {
    const desktop = await openDesktop()
    const program = desktop.start()
    await program.said('runtime_ready')
    const page = await program.page()
    await page.waitForSelector('text=Quorl')
    await expect
      .poll(() => windowOf(page), PATIENCE)
      .toMatchObject({ visible: true, focused: true, closeBehavior: 'minimize' })

    // With 'minimize' as its close behaviour, the window must survive this, so the same `page` can
    // still be asked afterwards.
    await page.evaluate(() => (globalThis as Scope).desktopWindow.closeWindow())
    await expect.poll(() => windowOf(page), PATIENCE).toMatchObject({ minimized: true })
    // A second start ends by itself with 0, and its effect shows in the first program's window,
    // which is restored and focused.
    expect(await desktop.start().exited).toBe(0)
    await expect
      .poll(() => windowOf(page), PATIENCE)
      .toMatchObject({ minimized: false, focused: true })

    // The navigation fails because the page's process dies under it, so the rejection is expected.
    // The proof of the crash is the console line awaited next.
    await page.goto('chrome://crash').catch(() => {})
    await program.said('renderer_gone')
    expect(await desktop.start().exited).toBe(0)
    // The old `page` died with its process. The start above makes the running program show another
    // one, which has to be fetched anew.
    const fresh = await program.page()
    await fresh.waitForSelector('text=Quorl')
    await expect.poll(() => windowOf(fresh), PATIENCE).toMatchObject({ visible: true })

    expect(await program.quit()).toBe(0)
    // The release of resources must be the last thing said: a line after it would mean that
    // something was still at work.
    expect(program.lines.at(-1)).toBe('[desktop] resources_released')
  },
  TIMEOUT_MS,
)

it(
  'hides in the tray where the desktop has one, and comes back or quits from there',
  async () => {
    const desktop = await openDesktop()
    // Stands before the program starts. With it the window reports 'hide-to-tray', where the test
    // above gets 'minimize' without a panel.
    const panel = await openPanel(desktop)
    const program = desktop.start()
    await program.said('runtime_ready')
    const page = await program.page()
    const expectWindow = (state: object) =>
      expect.poll(() => windowOf(page), PATIENCE).toMatchObject(state)
    // The numbers by which `panel.choose` picks the entries that show the window and end the
    // program.
    const [OPEN, QUIT] = [1, 4]
    await expectWindow({ focused: true, closeBehavior: 'hide-to-tray' })

    desktop.run('wmctrl', { args: ['-c', ':ACTIVE:'] }) // as Alt+F4 does
    // `minimized: false` tells a hidden window from one that is merely minimized, which would be
    // invisible to the user too.
    await expectWindow({ visible: false, minimized: false })
    panel.clickIcon()
    await expectWindow({ visible: true, focused: true })

    await page.evaluate(() => (globalThis as Scope).desktopWindow.closeWindow())
    await expectWindow({ visible: false })
    panel.choose(OPEN)
    await expectWindow({ visible: true, focused: true })

    // Unlike closing the window, this ends the process, so the test awaits the exit without
    // calling `program.quit()`.
    panel.choose(QUIT)
    expect(await program.exited).toBe(0)
  },
  TIMEOUT_MS,
)

it(
  'keeps secrets over a restart, where nobody else can read them',
  async () => {
    const desktop = await openDesktop()

    /** As an operator does it, on the page for that. */
    async function check(button: 'verify' | 'write') {
      // Each check is a whole run of the program, from start to quit, so the second can only know
      // what the first left on disk.
      const program = desktop.start(['--diagnostics'])
      const page = await program.page()
      await page.click(`[data-testid=foundation-${button}] button`)
      const result = page.locator('[data-testid=foundation-result]')
      // The text is parsed only after it reports the database; before that, the element might not
      // hold the complete result.
      await result.getByText('"database":true').waitFor()
      const snapshot = JSON.parse((await result.textContent()) ?? '')
      expect(await program.quit()).toBe(0)
      return snapshot
    }

    const found = { secureStorage: true, preferences: true, code: null }
    // The order matters: the first run writes and finds nothing to restore, and the second must
    // restore what was written.
    expect(await check('write')).toMatchObject({ ...found, phase: 'written', restored: false })
    expect(await check('verify')).toMatchObject({ ...found, phase: 'verified', restored: true })

    const files = entriesOf(desktop.profile)
      .filter(({ path, isFile }) => isFile && !path.includes('/engine/'))
      .map(({ path }) => path)
    // Latin-1 turns each byte into one character, so the pattern can search binary files too
    // without decoding errors.
    const readable = files.filter((path) => /probe|self_check/.test(readFileSync(path, 'latin1')))
    // The list is exact, so a new file in the profile fails here until it is added. Sorting makes
    // the order of the directory irrelevant.
    expect(files.map((path) => basename(path)).sort()).toEqual([
      'app-detail-0.jsonl',
      'app-key-0.jsonl',
      'foundation-self-check.db',
      'preferences.json',
      'secrets.bin',
    ])
    // Compares the paths themselves and not their number, so a failure names the files concerned.
    expect([openToOthers(desktop.profile), readable]).toEqual([[], []])
  },
  TIMEOUT_MS,
)

it(
  'signs in by the code on its page, and finds the account after a restart',
  async () => {
    const net = await startServiceNetwork()
    onTestFinished(net.close)
    const phone = net.phone.createAccount()
    const desktop = await openDesktop()
    const file = join(desktop.home, 'services.json')
    writeFileSync(file, JSON.stringify(net.services))
    // Passes the same services file at each start, so that both runs belong to the one network
    // where the phone knows the account.
    const start = async () => {
      const program = desktop.start([], { QUORL_SERVICES_FILE: file })
      await program.said('runtime_ready')
      return { program, page: await program.page() }
    }

    const first = await start()
    await first.page.getByRole('button', { name: 'Get started' }).click()
    await first.page.getByRole('img', { name: 'Sign in with QR code' }).waitFor()
    // Takes the code from the bridge instead of decoding the picture. In any phase but
    // 'waiting-scan' it yields an empty text.
    const qr = await first.page.evaluate(async () => {
      const answer = await (globalThis as Scope).desktopPairLogin.getSnapshot()
      return answer.ok && answer.value.data.phase === 'waiting-scan' ? answer.value.data.qr : ''
    })
    net.phone.endorse(phone, qr)
    await expect.poll(() => accountOf(first.page), PATIENCE).toBe(phone.did)
    expect(await first.program.quit()).toBe(0)

    const second = await start()
    // The phone endorses nothing this time, so the account can only come from the profile.
    await expect.poll(() => accountOf(second.page), PATIENCE).toBe(phone.did)
    expect(await second.program.quit()).toBe(0)
  },
  TIMEOUT_MS,
)

it(
  'leaves no message and no key readable, in its home or on its console',
  async () => {
    const net = await startServiceNetwork()
    onTestFinished(net.close)
    const bob = await seat(net, onTestFinished)
    const { desktop } = bob.desk
    // One text for each way into the program: received, sent, and left as a draft in the composer.
    const texts = ['what alice confided', 'what bob answered', 'what bob never sent']
    await expect.poll(() => accountOf(bob.page), PATIENCE).toBe(bob.account.did)
    await writeFirst(net, net.phone.createAccount(), bob.account.did, texts[0])
    await bob.openChat()
    await bob.write(texts[1])
    // Quitting earlier could end the run before the text had gone through the whole path of
    // sending.
    await expect.poll(bob.lines, PATIENCE).toContainEqual([texts[1], 'sent'])
    await bob.composer.fill(texts[2])
    expect(await bob.program.quit()).toBe(0)

    const secrets = await readSecrets(desktop)
    // Picks 64 hex digits, which are 32 bytes, after one of the known names. In `"sk":"ab…"` the
    // `\W+` spans the quotes and the colon between the name and the value.
    const keys = [...secrets.matchAll(/(?:sk|sqlcipher[^"]*|pdk[^"]*)\W+([0-9a-f]{64})/gi)].map(
      ([, hex]) => hex,
    )
    // Guards the searches below: with a pattern that matches nothing, they would pass without
    // having looked for any key.
    expect(keys.length).toBeGreaterThan(20)
    // Looks for texts and hex keys in UTF-8 and UTF-16, and for keys as raw bytes too. With 3
    // texts and 21 keys that makes 24 × 2 + 21 = 69 forms.
    const forms = [
      ...[...texts, ...keys].flatMap((text) => [Buffer.from(text), Buffer.from(text, 'utf16le')]),
      ...keys.map((hex) => Buffer.from(hex, 'hex')),
    ]
    const tells = (content: Buffer) => forms.some((form) => content.includes(form))
    const files = entriesOf(desktop.home).filter(({ isFile }) => isFile)
    // Makes sure that the search covers the files that matter, for an empty home would pass it as
    // well.
    expect(files.map(({ path }) => basename(path))).toEqual(
      expect.arrayContaining([
        'secrets.bin',
        'app-key-0.jsonl',
        expect.stringMatching(/^kestro-.*\.db$/),
      ]),
    )
    expect(files.filter(({ path }) => tells(readFileSync(path)))).toEqual([])
    expect(bob.program.lines.filter((line) => tells(Buffer.from(line)))).toEqual([])
    expect(openToOthers(desktop.profile)).toEqual([])
  },
  TIMEOUT_MS,
)

it(
  'confirms what has arrived although its page never draws',
  async () => {
    const net = await startServiceNetwork()
    onTestFinished(net.close)
    const bob = await seat(net, onTestFinished)
    expect(await bob.program.quit()).toBe(0)
    const { desktop } = bob.desk
    const script = join(desktop.readable(desktop.folder), 'page.js')
    const sound = readFileSync(script)
    // Puts the script back however the test ends, since the next line overwrites it in the
    // program's own folder.
    onTestFinished(() => writeFileSync(script, sound))
    // An endless loop keeps the page's thread busy from its first script on, so whatever confirms
    // the message can't depend on the page.
    writeFileSync(script, 'for (;;);')

    desktop.start([], { QUORL_SERVICES_FILE: join(desktop.home, 'services.json') })

    // Stands in for an `expect`: it completes only when the sender's device sees its message as
    // delivered.
    await writeFirst(net, net.phone.createAccount(), bob.account.did, 'hello', 'delivered')
  },
  TIMEOUT_MS,
)

it(
  'refuses to start without the sandbox',
  async () => {
    const { exited, lines } = (await openDesktop()).start(['--no-sandbox'])
    expect(await exited).toBe(1)
    expect(lines).toEqual([expect.stringMatching(/startup_failed.*ERR_DESKTOP_SANDBOX_DISABLED/)])
  },
  TIMEOUT_MS,
)

it(
  "ends with a failure, not without a window, when the page's engine cannot start",
  async () => {
    const desktop = await openDesktop()
    // The engine wants a directory for temporary files.
    const { exited, lines } = desktop.start([], { TMPDIR: '/nonexistent' })
    expect(await exited).toBe(1)
    // Other lines may stand beside this one, whereas the tests around it allow exactly one.
    expect(lines).toContainEqual(expect.stringContaining('window_load_failed'))
  },
  TIMEOUT_MS,
)

it(
  'ends with one line when it cannot read which services it belongs to',
  async () => {
    const desktop = await openDesktop()
    const file = join(desktop.home, 'services.json')
    // This is valid JSON, so it is the content that gets refused, and the line must name the file.
    writeFileSync(file, '{"relaySeedUrl": 1}')
    const { exited, lines } = desktop.start([], { QUORL_SERVICES_FILE: file })
    expect(await exited).toBe(1)
    expect(lines).toEqual([
      expect.stringMatching(/startup_failed.*ERR_DESKTOP_SERVICES_CONFIG.*services\.json/),
    ])
  },
  TIMEOUT_MS,
)
