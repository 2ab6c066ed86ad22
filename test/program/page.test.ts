import { startServiceNetwork } from '@quorl/dev-network'
import type { Locator, Page } from 'playwright-core'
import { describe, expect, it, onTestFinished } from 'vitest'
import { codeIn } from '../../dev-network/src/phone/screen.ts'
import { openDesk, scanCode } from './desk.ts'
import { type Line, PATIENCE } from './screen.ts'
import { writeFirst } from './two-people.ts'

/** How somebody works the window. */
interface Hands {
  press(control: Locator): Promise<void>
  choose(entry: Locator): Promise<void>
  enter(field: Locator): Promise<void>
  send(page: Page): Promise<void>
  leaveDialog(page: Page): Promise<void>
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

const MOUSE: Hands = {
  press: (control) => control.click(),
  choose: (entry) => entry.click(),
  enter: (field) => field.click(),
  send: (page) => button(page, '发送').click(),
  leaveDialog: (page) => button(page, 'Close').click(),
}

async function goTo(control: Locator, key: 'Tab' | 'ArrowDown'): Promise<void> {
  const hasFocus = () => control.evaluate((element) => element === document.activeElement)
  for (let presses = 0; presses < 40; presses++) {
    if (await hasFocus()) return
    await control.page().keyboard.press(key)
  }
  throw new Error(`${key} never leads to ${control}`)
}

const tabTo = (control: Locator) => goTo(control, 'Tab')

const KEYBOARD: Hands = {
  async press(control) {
    await tabTo(control)
    await control.page().keyboard.press('Enter')
  },
  async choose(entry) {
    await goTo(entry, 'ArrowDown')
    await entry.page().keyboard.press('Enter')
  },
  enter: tabTo,
  send: (page) => page.keyboard.press('Enter'),
  leaveDialog: (page) => page.keyboard.press('Escape'),
}

async function start() {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const desk = await openDesk(net, onTestFinished)
  return { net, ...(await desk.start()) }
}

/** Since the page was loaded. The policy's refusals and pictures that are missing are among them. */
async function complaintsOf(page: Page): Promise<string[]> {
  const lines = await page.consoleMessages()
  return [
    ...lines
      .filter((line) => ['error', 'warning'].includes(line.type()))
      .map((line) => line.text()),
    ...(await page.pageErrors()).map(String),
  ]
}

describe('the window of the real program', { timeout: 300_000 }, () => {
  it.each([
    ['the mouse', MOUSE],
    ['the keyboard alone', KEYBOARD],
  ])('leads from the welcome page through a chat to the settings by %s', async (_, hands) => {
    const { net, page, composer, conversation, lines, unread } = await start()
    const shows = (...expected: Line[]) => expect.poll(lines, PATIENCE).toEqual(expected)
    async function write(text: string): Promise<void> {
      await hands.enter(composer)
      await page.keyboard.type(text)
      await hands.send(page)
    }

    await hands.press(button(page, 'English'))
    await page.getByRole('dialog', { name: 'Choose language' }).waitFor()
    await page.keyboard.type('简体')
    await hands.press(page.getByRole('radio', { name: '简体中文' }))
    await hands.press(button(page, 'OK'))
    await hands.press(button(page, '开始使用'))

    const [me, friend] = [net.phone.createAccount(), net.phone.createAccount()]
    await page.getByRole('img', { name: '扫码登录' }).waitFor()
    await net.phone.pair(me, codeIn(await page.screenshot()) ?? 'unreadable')
    await page.getByText('还没有聊天').waitFor()

    await writeFirst(net, friend, me.did, 'hello')
    await expect.poll(unread, PATIENCE).toBe(1)
    await hands.press(conversation)
    await shows(['hello', 'theirs'])
    await expect.poll(unread, PATIENCE).toBe(0)
    await write('hi there')
    await shows(['hello', 'theirs'], ['hi there', 'sent'])

    // A refusal that the outbox takes as final, so that the text fails without minutes of retries.
    const fault = net.faults.on({ push: true, account: me.did }, { code: 'ERR_CALL_NOT_ALLOWED' })
    await write('again')
    await shows(['hello', 'theirs'], ['hi there', 'sent'], ['again', 'failed'])
    fault.lift()
    await hands.press(button(page, '发送失败'))
    await hands.choose(page.getByRole('menuitem', { name: '重新发送' }))
    await shows(['hello', 'theirs'], ['hi there', 'sent'], ['again', 'sent'])

    await hands.press(button(page, '设置'))
    const settings = page.getByRole('dialog', { name: 'Me' })
    await settings.getByText(me.did.slice('did:vq:'.length)).waitFor()
    await hands.leaveDialog(page)
    await settings.waitFor({ state: 'detached' })

    expect(await complaintsOf(page)).toEqual([])
    // The policy is in force, and this test would have heard of it.
    await page.evaluate(() => fetch('https://example.invalid/').catch(() => {}))
    await expect
      .poll(() => complaintsOf(page), PATIENCE)
      .toContainEqual(expect.stringContaining('Content Security Policy'))
  })

  it('shows code after code that a reader takes from a plain picture', async () => {
    const { page } = await start()
    expect(await page.evaluate(() => devicePixelRatio)).toBe(1)

    const codes = new Set<string>()
    for (let round = 0; round < 10; round++) {
      await button(page, 'Get started').click()
      codes.add(await scanCode(page))
      await button(page, 'Back').click()
    }
    expect(codes.size).toBe(10)
  })
})
