import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { fakeHistory, fakeMessage } from '../testing/fake-chat.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { holdChats, openChat } from '../testing/open-chat.ts'
import { ACCOUNT } from '../testing/open-page.ts'

const browser = browserForTests()

async function open() {
  const page = await browser.open('least', { account: ACCOUNT })
  onTestFinished(() => page.close())
  return page
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const row = (page: Page, name: string) => page.locator('.conversation-row', { hasText: name })
const bubble = (page: Page, id: string) => page.locator(`[data-message-id="${id}"] .bubble`)

it.each<[string, (page: Page) => Promise<void>]>([
  ['the emoji', (page) => button(page, '表情').click()],
  ['what can be sent', (page) => button(page, '附件').click()],
  ['what can be created', (page) => button(page, '新建聊天').first().click()],
  ['the accounts', (page) => page.getByTestId('nav-accounts').click()],
  ["a row's menu", (page) => row(page, '李雷').click({ button: 'right' })],
  ["a message's menu", (page) => bubble(page, 'm40').click({ button: 'right' })],
  ["a person's card", (page) => button(page, '韩梅梅').click()],
])('leaves %s open for a reader while news come in, until they scroll on', async (_, act) => {
  const page = await open()
  await openChat(
    page,
    fakeHistory(60).map((row) => ({ ...row, actions: ['copy'] })),
    60,
  )
  const chat = page.getByRole('region', { name: '消息' })
  await chat.evaluate((list) => list.scrollBy(0, -600))
  await bubble(page, 'm40').click()
  await act(page)
  const opened = page.locator('.desktop-menu, .chat-profile-popover')
  await opened.waitFor()

  const place = await chat.evaluate((list) => list.scrollTop)
  await page.evaluate((news) => program.chat.thread().add(news), fakeMessage({ id: 'news' }))
  await page.waitForFunction((place) => {
    const list = document.querySelector('.desktop-messages-viewport')
    return list && list.scrollTop < place
  }, place)
  await page.evaluate(async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  })
  expect(await opened.isVisible()).toBe(true)

  await page.mouse.move(900, 300)
  await page.mouse.wheel(0, -40)
  await opened.waitFor({ state: 'detached' })
})

it.each<[string, (page: Page) => Promise<void>]>([
  ['a click', (page) => row(page, '李雷').click()],
  ['Enter', (page) => row(page, '李雷').press('Enter')],
  [
    "a contact's page",
    async (page) => {
      await page.getByTestId('nav-contacts').click()
      await page.getByRole('group', { name: '联系人' }).getByText('李雷').click()
      await button(page, '发消息').click()
    },
  ],
])('lets the user write before a chat is there: by %s', async (_, act) => {
  const page = await open()
  const chats = await holdChats(page, 'It is ')
  await act(page)
  const { focused } = keyboardOf(page)
  const composer = page.getByRole('textbox', { name: '输入消息' })
  await expect.poll(focused).toBe('输入消息')
  await page.keyboard.type('ten')
  await page.keyboard.press('Enter')
  await page.keyboard.press('ArrowLeft')
  expect(await composer.inputValue()).toBe('ten')
  await chats.evaluate(({ open }) => open())
  await expect.poll(() => composer.inputValue()).toBe('It is ten')
  await page.keyboard.type('e')
  expect(await composer.inputValue()).toBe('It is teen')

  // Also whoever comes back to it.
  await row(page, '李雷').click()
  await expect.poll(focused).toBe('输入消息')
})

it.each(['李雷', '徒步'])('sends %s what was entered before the chat was there', async (name) => {
  const page = await open()
  const chats = await holdChats(page)
  await row(page, name).click()
  await page.keyboard.type('ten')
  await page.keyboard.press('Enter')
  await chats.evaluate(({ open }) => open())
  await page.locator('.message[data-mine="true"]', { hasText: 'ten' }).waitFor()
  expect(await page.getByRole('textbox', { name: '输入消息' }).inputValue()).toBe('')
})

it('leaves the focus where the user has gone while a chat was loading', async () => {
  const page = await open()
  const chats = await holdChats(page)
  await row(page, '李雷').click()
  await page.getByRole('textbox', { name: '搜索' }).focus()
  await chats.evaluate(({ open }) => open())
  await page.locator('.message').last().waitFor()
  expect(await keyboardOf(page).focused()).toBe('搜索')
})

it.each([
  ['the offer of a contact', '新朋友'],
  ['an announcement', '徒步'],
])('lets the user write on once %s is closed', async (_, name) => {
  const page = await open()
  await row(page, name).click()
  await page.keyboard.type('on my ')
  const strip = page.locator('.chat-banner')
  await strip.getByRole('button').last().click()
  await strip.waitFor({ state: 'detached' })
  await page.keyboard.type('way')
  await expect.poll(() => page.locator('.composer textarea').inputValue()).toBe('on my way')
})
