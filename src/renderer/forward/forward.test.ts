import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import type { ForwardTarget, ForwardView } from '../../bridge/chat/index.ts'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { fakeHistory } from '../testing/fake-chat.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { openChat } from '../testing/open-chat.ts'
import { ACCOUNT } from '../testing/open-page.ts'

const browser = browserForTests()

const person = (id: string, name: string, selectable = true): ForwardTarget => ({
  id,
  name,
  kind: 'direct',
  selectable,
})

async function open() {
  const complaints: string[] = []
  const page = await browser.open('least', { account: ACCOUNT }, (line) => complaints.push(line))
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  await openChat(page, fakeHistory(2))
  return {
    page,
    ...keyboardOf(page),
    button: (name: string) => page.getByRole('button', { name, exact: true }),
    box: (name: string) => page.getByRole('checkbox', { name, exact: true }),
    status: (text: string) => page.getByRole('status').getByText(text, { exact: true }).waitFor(),
    commands: () => page.evaluate(() => program.chat.thread().commands.splice(0)),
  }
}

const show = (page: Page, forward: ForwardView) =>
  page.evaluate((forward) => program.chat.thread().change({ forward }), forward)

const find = (page: Page, recent: ForwardTarget[], contacts: ForwardTarget[] = []) =>
  page.evaluate((found) => Object.assign(program.chat.thread().targets, found), {
    recent,
    contacts,
  })

const choosing = { status: 'choosing', messageIds: ['m0'] } as const

it('lets one choose by keyboard, also what a search hides, but nothing that is refused', async () => {
  const { page, press, focused, box, status, commands, button } = await open()
  await find(
    page,
    [person('1', 'Ann'), person('2', 'Bob'), person('3', 'Eve', false)],
    [person('2', 'Bob'), person('contact-4', 'Carol')],
  )
  await show(page, choosing)
  await box('Carol').waitFor()
  expect(await page.getByRole('checkbox').allTextContents()).toHaveLength(4)
  expect(await box('Eve').isDisabled()).toBe(true)
  expect(await focused()).toBe('搜索')
  await press('Tab', 'ArrowDown', 'End', 'Space', 'Home', 'Space')
  await status('已选 2')

  await press('Shift+Tab', 'Shift+Tab')
  await page.keyboard.type('bob')
  await expect.poll(() => page.getByRole('checkbox').count()).toBe(1)
  await box('Bob').click()
  await status('已选 3')
  // The chat with Ann was deleted meanwhile, and Carol has written.
  const carol = person('4', 'Carol')
  const recent = [carol, person('2', 'Bob'), person('5', 'Dan')]
  await find(page, recent, [{ ...carol, formerId: 'contact-4' }])
  for (const query of ['', 'dan']) {
    await page.getByRole('dialog').getByRole('textbox').fill(query)
    await status('已选 2')
  }
  await page.getByRole('dialog').getByRole('textbox').fill('')
  expect(await box('Carol').isChecked()).toBe(true)
  await box('Carol').click()
  await status('已选 1')
  await box('Dan').click()
  await button('转发').click()
  const targetIds = ['2', '5']
  await expect.poll(commands).toEqual([{ action: 'submit-forward', targetIds }])
  await show(page, { status: 'sending', batchId: 'b', items: [] })
  await button('发送中').waitFor()
  expect(await box('Dan').isDisabled()).toBe(true)
  await press('Escape')
  await expect.poll(commands).toEqual([{ action: 'close-forward' }])
})

it('names those who got nothing, and sends to them again', async () => {
  const { page, commands, button, status } = await open()
  await find(page, [person('1', 'Ann'), person('2', 'Bob')])
  await show(page, choosing)
  await page.getByRole('checkbox').first().waitFor()
  const failed = { messageId: 'm0', status: 'failed', error: { code: 'ERR_SEND_FAILED' } } as const
  const done = { messageId: 'm1', status: 'succeeded' } as const
  const items = [
    { ...failed, targetId: '1' },
    { ...done, targetId: '1' },
    { ...done, targetId: '2' },
    { ...failed, targetId: 'gone' },
  ]
  await show(page, { status: 'partial-failure', batchId: 'b', items })
  await status('1 个聊天已转发，2 个聊天转发失败')
  expect(await page.getByRole('dialog').getByRole('listitem').allTextContents()).toEqual([
    'AAnn转发失败',
    '会话转发失败',
  ])
  await button('重试失败项').click()
  await expect.poll(commands).toEqual([{ action: 'retry-forward', batchId: 'b' }])
  const pending = { ...done, status: 'pending' } as const
  await show(page, { status: 'sending', batchId: 'b', items: [{ ...pending, targetId: '1' }] })
  await page.getByRole('dialog', { name: '转发结果' }).getByText('Ann').waitFor()
  await show(page, { status: 'closed' })
  await page.getByRole('dialog').waitFor({ state: 'detached' })
})
