/*
 * Drives a browser through a chat to check a person's card, the panel beside the chat and the
 * offer to add a stranger. The first three tests start from `openChat`, which returns the page
 * with its locators and keyboard helpers once a message is there. The last one opens its own page,
 * because it must replace a bridge call before the chat is opened.
 */
import { expect, it, onTestFinished } from 'vitest'
import { browserForTests } from '../../testing/browser-for-tests.ts'
import { keyboardOf } from '../../testing/keyboard.ts'
import { ACCOUNT } from '../../testing/open-page.ts'
import { followToasts } from '../../testing/toasts.ts'

const browser = browserForTests()

async function openChat(name: RegExp) {
  const complaints: string[] = []
  const page = await browser.open('least', { account: ACCOUNT }, (line) => complaints.push(line))
  // Runs after a failed test too. The page is closed first, so complaints made while closing still
  // count.
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  await page.getByRole('button', { name }).click()
  await page.locator('.message').last().waitFor()
  return {
    page,
    ...keyboardOf(page),
    button: (name: string) => page.getByRole('button', { name, exact: true }),
    card: page.getByRole('dialog', { name: '韩梅梅' }),
    panel: page.getByRole('complementary', { name: '聊天信息' }),
    told: await followToasts(page),
  }
}

it('opens and leaves the card and the panel by keyboard', async () => {
  const { page, press, focused, reach, card, panel, told } = await openChat(/韩梅梅/)
  await reach('韩梅梅')
  await press('Enter')
  await card.waitFor()
  await reach('更多')
  await press('Enter')
  expect(await focused()).toBe('屏蔽此用户')
  // Escape leaves only the innermost layer: what 更多 opened goes, the card stays, and the focus
  // returns to the button.
  await press('Escape')
  expect([await focused(), await card.count()]).toEqual(['更多', 1])
  await reach('编辑备注名')
  await press('Enter')
  await page.getByRole('textbox', { name: '编辑备注名' }).fill('阿梅')
  await press('Enter')
  await page.getByRole('heading', { name: '阿梅' }).first().waitFor()
  await told('备注已保存')
  expect(await focused()).toBe('编辑备注名')
  await press('Escape')
  // Counts any dialog, since `card` still looks for the old name.
  expect([await focused(), await page.getByRole('dialog').count()]).toEqual(['阿梅', 0])

  await reach('聊天信息')
  await press('Enter')
  await panel.waitFor()
  await reach('DID')
  await press('Shift+F10')
  expect(await focused()).toBe('复制 DID')
  await press('Enter')
  await told('DID 已复制')
  expect(await focused()).toBe('DID')
})

it('closes the card when the user turns to something else, but not to its dialogs', async () => {
  const { page, button, card } = await openChat(/韩梅梅/)
  const open = () => button('韩梅梅').click()
  await open()
  await card.getByRole('button', { name: '编辑备注名' }).click()
  await button('取消').click()
  expect(await card.count()).toBe(1)
  await page.locator('.message').last().click()
  await card.waitFor({ state: 'detached' })
  await open()
  // The wheel turns wherever the pointer is, so the pointer is put over the messages first.
  await page.locator('.message').last().hover()
  await page.mouse.wheel(0, -50)
  await card.waitFor({ state: 'detached' })
  await open()
  await card.getByRole('button', { name: '发消息' }).click()
  await card.waitFor({ state: 'detached' })
  // Typed at the page and not at a field, so the text arrives only if the focus is already in the
  // message box.
  await page.keyboard.type('hi')
  expect(await page.getByRole('textbox', { name: '输入消息' }).inputValue()).toBe('hi')
})

it('leads from the offer to the page and back, and away from a chat with messages marked', async () => {
  const { page, press, focused, button } = await openChat(/新朋友/)
  const offer = '添加「@xiaohong」为联系人'
  await button(offer).click()
  expect(await focused()).toBe('关闭')
  expect(await page.getByRole('textbox', { name: '输入消息' }).count()).toBe(0)
  await press('Enter')
  await expect.poll(focused).toBe(offer)

  const log = () => page.evaluate(() => program.contacts.log.filter((line) => /banner/.test(line)))
  const mark = (active: boolean) =>
    page.evaluate((active) => {
      // `active` alone takes the offer away; no message has to be marked for it.
      const selection = { active, ids: [], confirmingDelete: false }
      program.chat.thread('7').change({ selection })
    }, active)
  await mark(true)
  await button(offer).waitFor({ state: 'detached' })
  expect(await log()).toEqual(['open banner', 'close banner'])
  await mark(false)
  await button(offer).waitFor()
  await button('关闭').click()
  await button(offer).waitFor({ state: 'detached' })
})

it.each([
  ['sends what was entered before the peer was known', false],
  ['gives back what was entered for somebody to whom nobody may write', true],
])('%s', async (_, isRefused) => {
  const page = await browser.open('least', { account: ACCOUNT })
  onTestFinished(() => page.close())
  const peer = await page.evaluateHandle((isRefused) => {
    const { promise, resolve } = Promise.withResolvers<undefined>()
    const { desktopContacts } = program.bridge
    const { profile } = desktopContacts
    // Holds back every profile until `tell` is called, so the message is entered while the peer is
    // still unknown. The original was taken out beforehand, so calling it does not lead back here.
    desktopContacts.profile = async (target) => {
      await promise
      return isRefused ? { ok: false, error: { code: 'ERR_FORBIDDEN' } } : profile(target)
    }
    return { tell: () => resolve(undefined) }
  }, isRefused)
  await page.getByRole('button', { name: /韩梅梅/ }).click()
  await page.locator('.message').last().waitFor()
  await page.keyboard.type('early')
  await page.keyboard.press('Enter')

  // Runs inside the page, so it can use only its argument and the page's globals. Field and store
  // must agree: both hold `early` after a refusal, both are empty after sending.
  const isDone = (isBack: boolean) => {
    const text = document.querySelector('textarea')?.value
    const { composer } = program.chat.thread().query.get()
    return text === composer.text && text === (isBack ? 'early' : '')
  }
  // False in both cases as yet, so the wait below cannot be met by a state from before the answer.
  expect(await page.evaluate(isDone, isRefused)).toBe(false)
  await peer.evaluate(({ tell }) => tell())
  await page.waitForFunction(isDone, isRefused)
  const bubble = page.locator('.bubble', { hasText: 'early' })
  expect(await bubble.count()).toBe(isRefused ? 0 : 1)
})
