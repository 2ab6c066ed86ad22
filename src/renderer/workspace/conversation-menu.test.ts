import { expect, it } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { ACCOUNT } from '../testing/open-page.ts'

const browser = browserForTests()

async function open() {
  const page = await browser.open('least', { account: ACCOUNT })
  return {
    page,
    ...keyboardOf(page),
    // Matches text anywhere within a row, not just its name.
    row: (name: string) => page.locator('.conversation-row', { hasText: name }),
    menu: page.getByRole('menu', { name: '更多' }),
    // Without `exact`, '免打扰' would also match '取消免打扰'.
    choose: (name: string) => page.getByRole('menuitem', { name, exact: true }).click(),
    /** What was asked of the program, but for the profiles of those in sight. */
    asked: () =>
      page.evaluate(() =>
        program.conversations.commands.flatMap(({ session, ...command }) =>
          command.action === 'refresh-profile' ? [] : Object.values(command),
        ),
      ),
  }
}

it('offers by mouse what a row does not have yet, and takes back what it has', async () => {
  const { row, choose, asked } = await open()
  await row('韩梅梅').click({ button: 'right' })
  await choose('取消置顶')
  await row('韩梅梅').click({ button: 'right' })
  await choose('免打扰')
  await row('徒步').click({ button: 'right' })
  await choose('取消免打扰')
  await row('徒步').click({ button: 'right' })
  await choose('标记已读')
  // Each command is flattened to conversation, action and, where it has one, value. Row 1 was
  // pinned, so its toggle asks for false; 'mark-read' carries no value and leaves two entries.
  expect(await asked()).toEqual([
    ...['1', 'set-pinned', false],
    ...['1', 'set-muted', true],
    ...['4', 'set-muted', false],
    ...['4', 'mark-read'],
  ])
})

it('deletes by keyboard what the user confirms, and closes the chat with it', async () => {
  const { page, press, focused, row, menu, asked } = await open()
  const dialog = page.getByRole('alertdialog', { name: '删除会话' })
  await row('李雷').press('Enter')
  await page.getByRole('textbox', { name: '输入消息' }).waitFor()

  await row('李雷').press('Shift+F10')
  // The first item has the focus, and reads '置顶' because this row is not pinned yet.
  expect(await focused()).toBe('置顶')
  // End leads to the last item, delete, which asks first instead of sending a command.
  await press('End', 'Enter')
  await menu.waitFor({ state: 'detached' })
  // The question starts on cancel, so a second Enter by mistake would delete nothing.
  expect([await focused(), await dialog.textContent()]).toEqual([
    '取消',
    expect.stringContaining('「李雷」'),
  ])
  await press('Escape')
  await dialog.waitFor({ state: 'detached' })
  // Cancelling hands the focus back to the row from which the menu was opened.
  expect(await focused()).toContain('李雷')

  // ArrowUp from the first item wraps to the last, delete. Enter opens the question, Tab moves
  // from cancel to confirm, and the last Enter confirms.
  await press('ContextMenu', 'ArrowUp', 'Enter', 'Tab', 'Enter')
  await dialog.waitFor({ state: 'detached' })
  await page.getByText('选择一个聊天').waitFor()
  // One command in all: the cancelled round before sent nothing.
  expect(await asked()).toEqual(['2', 'delete'])

  // The row goes with the next list rather than with the command, so the test publishes a list
  // without it.
  await page.evaluate(() => {
    const { query } = program.conversations
    const { conversations, ...rest } = query.get()
    if (conversations.status !== 'ready') return
    const value = conversations.value.filter(({ id }) => id !== '2')
    query.publish({ ...rest, conversations: { status: 'ready', value } })
  })
  await row('李雷').waitFor({ state: 'detached' })
  // The focused row is gone, and the focus must pass to one that remains.
  expect(await focused()).toContain('王芳')
})

it('closes a chat before it is hidden, and opens it again where that fails', async () => {
  const { page, row, choose, focused } = await open()
  // Holds the command's answer back, so that the state between sending and failing can be seen.
  // The handle keeps the resolving function inside the page, where a plain return value could not
  // carry it out.
  const held = await page.evaluateHandle(() => {
    const { promise, resolve } = Promise.withResolvers<undefined>()
    program.conversations.client.perform = async () => {
      await promise
      return { ok: false, error: { code: 'ERR_CONVERSATIONS_COMMAND' } }
    }
    return { answer: () => resolve(undefined) }
  })
  await row('李雷').click()
  const composer = page.getByRole('textbox', { name: '输入消息' })
  await composer.waitFor()
  await row('李雷').click({ button: 'right' })
  await choose('隐藏会话')
  // The chat is closed already, although the command has no answer yet.
  await page.getByText('选择一个聊天').waitFor()
  // The focus moves away before the failure arrives, to show that the chat coming back does not
  // take it.
  await page.getByRole('textbox', { name: '搜索' }).focus()
  await held.evaluate(({ answer }) => answer())
  await page.locator('.composer textarea:enabled').waitFor()
  expect(await focused()).toBe('搜索')
})

it('offers nothing while the list loads anew', async () => {
  const { page, row, menu } = await open()
  const load = () =>
    page.evaluate(() => {
      const conversations = { status: 'loading' } as const
      program.conversations.query.publish({ connection: 'connecting', conversations })
    })
  await row('李雷').click({ button: 'right' })
  await load()
  // The menu was opened while the list was ready; now none of its buttons may be usable.
  await expect.poll(() => menu.locator('button:enabled').count()).toBe(0)
  await page.keyboard.press('Escape')
  // A list that is not ready makes openConversationMenu ignore the request.
  await row('李雷').click({ button: 'right' })
  expect(await menu.count()).toBe(0)
})

it('says that the disk is full, and offers what can be done all the same', async () => {
  const { page, row, choose, asked } = await open()
  await page.evaluate(async () => {
    const { query } = program.conversations
    // Republishes the current data with just the disk flag added, so the rows stay usable.
    const answer = await query.getSnapshot()
    if (answer.ok) query.publish({ ...answer.value.data, isDiskFull: true })
  })
  await page.getByText('存储空间不足，请清理后重试').waitFor()
  await row('韩梅梅').click({ button: 'right' })
  await choose('取消置顶')
  expect(await asked()).toEqual(['1', 'set-pinned', false])
})
