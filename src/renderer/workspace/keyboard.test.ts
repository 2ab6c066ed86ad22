/*
 * Checks the workspace as a keyboard user meets it: where the focus goes, when a focus ring shows,
 * and that an open settings dialog leaves the title bar usable. The last test turns to the list
 * and counts which rows ask for a fresh profile. Every test opens its own page, so no focus or
 * recorded command passes from one to the next.
 */
import { expect, it } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { ACCOUNT } from '../testing/open-page.ts'
import { followToasts } from '../testing/toasts.ts'

const browser = browserForTests()

it('leads through the workspace by keyboard, and the console stays silent', async () => {
  // Gathers what the page writes to the console; the test ends by expecting none.
  const complaints: string[] = []
  const page = await browser.open('usual', { account: ACCOUNT }, (line) => complaints.push(line))
  const { press, focused, reach } = keyboardOf(page)
  // A locator is looked up at each use, so it follows the selection from row to row.
  const selected = page.getByRole('button', { pressed: true })
  const told = await followToasts(page)
  const toldInDialog = await followToasts(page, 'dialog')

  await reach('搜索')
  await page.keyboard.type('x')
  await press('Enter')
  await told('暂未开放')
  // Escape in the search field also empties it.
  await press('Escape')
  expect(await page.getByRole('textbox').inputValue()).toBe('')

  await reach('新建聊天')
  // Tab enters the list at one row; two steps down and one up end on the row below it, 李雷.
  await press('Tab', 'ArrowDown', 'ArrowDown', 'ArrowUp', 'Enter')
  expect(await selected.textContent()).toContain('李雷')
  // The chat takes a moment to open before its input gets the focus, hence the polling.
  await expect.poll(focused).toBe('输入消息')
  await reach('新建聊天')
  // ArrowDown after End must stay on the last row, and Space selects just as Enter does.
  await press('Tab', 'End', 'ArrowDown', 'Space')
  expect(await selected.textContent()).toContain('新朋友')

  await reach('设置')
  await press('Enter')
  const dialog = page.getByRole('dialog', { name: '我的' })
  await dialog.waitFor()
  expect(await focused()).toBe('关闭')
  await reach('我的')
  await press('ArrowDown', 'ArrowDown', 'Enter')
  await toldInDialog('暂未开放')
  // The notice appears inside the dialog and leaves the focus on the item that caused it.
  expect(await focused()).toBe('语言')
  await press('Escape')
  await dialog.waitFor({ state: 'detached' })
  // Closing gives the focus back to the button that opened the dialog.
  expect(await focused()).toBe('设置')
  expect(complaints).toEqual([])
})

it('rings what the keyboard has led to, not what was clicked before a letter', async () => {
  const page = await browser.open('usual', { account: ACCOUNT })
  const tab = page.getByTestId('nav-conversations')
  const ring = () => tab.evaluate((button) => getComputedStyle(button).outlineStyle)

  await tab.click()
  // A letter does not lead anywhere, so the clicked tab stays without a ring; Home is a navigation
  // key and brings it out.
  await page.keyboard.press('x')
  expect(await ring()).toBe('none')
  await page.keyboard.press('Home')
  expect(await ring()).toBe('solid')
})

it('leaves the window to the mouse while the settings are open', async () => {
  const page = await browser.open('usual', { account: ACCOUNT })
  const maximize = page.getByRole('button', { name: '最大化窗口' })
  // Measured before the dialog opens, since the click below goes to a point on the screen and not
  // to an element.
  const { x, y } = (await maximize.boundingBox()) ?? { x: 0, y: 0 }
  await page.getByRole('button', { name: '设置' }).click()
  await page.getByRole('dialog', { name: '我的' }).waitFor()

  await page.mouse.click(x + 5, y + 5)

  await page.locator('[aria-label="还原窗口"]').first().waitFor()
  const isTitleBar = () => document.elementFromPoint(500, 10)?.matches('.title-bar')
  // The point in the bar must belong to the title bar itself, with nothing of the dialog lying
  // over it.
  expect(await page.evaluate(isTitleBar)).toBe(true)
  // The click on the window's button has not drawn the focus out of the dialog.
  expect(await page.evaluate(() => document.activeElement?.closest('dialog') !== null)).toBe(true)
})

it('refreshes the people whom the user sees, and no others', async () => {
  const page = await browser.open('least', { account: ACCOUNT })
  const list = page.getByRole('list', { name: '会话' })
  await list.waitFor()
  await page.evaluate(() => {
    const { query, commands } = program.conversations
    const { conversations } = query.get()
    const [row] = conversations.status === 'ready' ? conversations.value : []
    // Forgets the refreshes of the first list, so that only those for the new rows are counted.
    commands.length = 0
    // A thousand copies of the first row, told apart by ids from 'row 0' to 'row 999'.
    const value = Array.from({ length: 1000 }, (_, i) => ({ ...row, id: `row ${i}` }))
    query.publish({ connection: 'connected', conversations: { status: 'ready', value } })
  })
  const refreshed = () =>
    page.evaluate(() => program.conversations.commands.map(({ conversationId }) => conversationId))

  await expect.poll(refreshed, { timeout: 60_000 }).toContain('row 7')
  // Fewer than 12 of 1000 were asked for, so rows out of sight are not refreshed.
  expect((await refreshed()).length).toBeLessThan(12)
  await list.evaluate((element) => element.scrollTo(0, element.scrollHeight))
  await expect.poll(refreshed, { timeout: 60_000 }).toContain('row 999')
  // The jump to the end adds about one more screenful; the rows passed over in between must not
  // ask.
  expect((await refreshed()).length).toBeLessThan(24)
})
