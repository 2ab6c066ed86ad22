import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { fakeHistory, fakeMessage } from '../testing/fake-chat.ts'
import { holdChats, openChat } from '../testing/open-chat.ts'
import { ACCOUNT } from '../testing/open-page.ts'

const browser = browserForTests()

async function open() {
  const page = await browser.open('least', { account: ACCOUNT })
  onTestFinished(() => page.close())
  const input = page.getByRole('textbox', { name: '输入消息' })
  const { keyboard } = page

  /** What the field holds after each key. */
  async function after(...keys: string[]): Promise<string[]> {
    const texts: string[] = []
    for (const key of keys) {
      await keyboard.press(key)
      texts.push(await input.inputValue())
    }
    return texts
  }
  return { page, input, keyboard, after }
}

const edit = (page: Page, text: string) =>
  page.evaluate((text) => {
    const editing = {
      mode: 'edit',
      status: 'editing',
      originalText: text,
      messageId: 'm0',
    } as const
    program.chat.thread().change({ composer: { ...editing, text, savedDraft: 'draft' } })
  }, text)

it.each<[string, string, (page: Page) => Promise<unknown>]>([
  ['a text that was sent', '', (page) => page.keyboard.press('Enter')],
  ['a draft that makes room for another wording', 'helo', (page) => edit(page, 'helo')],
])('undoes what is written since, and never brings back %s', async (_, begins, act) => {
  const { page, input, keyboard, after } = await open()
  await openChat(page, fakeHistory(3))
  await input.focus()
  await keyboard.type('draft')
  // A key that is still on its way would bring the draft back.
  await page.waitForFunction(() => program.chat.thread().query.get().composer.text === 'draft')
  await act(page)
  await expect.poll(() => input.inputValue()).toBe(begins)

  await keyboard.type('!')
  expect(await after('Control+z', 'Control+z', 'Control+Shift+z', 'Control+Shift+z')).toEqual([
    begins,
    begins,
    `${begins}!`,
    `${begins}!`,
  ])
})

it('leaves the caret where it is when a message comes, whatever ends the lines of a text', async () => {
  const { page, input, keyboard } = await open()
  await openChat(page, fakeHistory(3))
  await input.focus()
  await edit(page, 'one\r\ntwo')
  await expect.poll(() => input.inputValue()).toBe('one\ntwo')
  await keyboard.press('Control+Home')
  await page.evaluate((news) => program.chat.thread().add(news), fakeMessage({ text: 'news' }))
  await page.locator('.message', { hasText: 'news' }).waitFor()
  await keyboard.type('!')
  expect(await input.inputValue()).toBe('!one\ntwo')
})

it('gives back a long text that was refused as the user left it', async () => {
  const { page, input, keyboard } = await open()
  await openChat(page, fakeHistory(3))
  await input.fill('line\n'.repeat(20))
  await keyboard.press('ArrowUp')
  const held = () =>
    input.evaluate((area: HTMLTextAreaElement) => [
      area.value.length,
      area.selectionStart,
      area.scrollTop,
    ])
  const before = await held()
  await page.evaluate(() => {
    program.chat.thread().refuse = ({ action }) =>
      action === 'submit-composer' ? 'ERR_BUSY' : undefined
  })
  await keyboard.press('Enter')
  expect(before[2]).toBeGreaterThan(0)
  await expect.poll(held).toEqual(before)
})

it.each([10, 500])(
  'takes %i pasted lines at once, shows where they end, and gives back what they replaced',
  async (count) => {
    const { page, input, after } = await open()
    await openChat(page, fakeHistory(3))
    const rest = '\nrest'.repeat(10)
    await input.fill(`my draft${rest}`)
    const text = ' <b>one</b>  &amp; more\n'.repeat(count)
    const inputs = await input.evaluate((area: HTMLTextAreaElement, text) => {
      let inputs = 0
      area.addEventListener('input', () => inputs++)
      area.setSelectionRange(3, 8)
      area.scrollTop = 0
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/plain', text)
      area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
      return inputs
    }, text)
    expect(inputs).toBe(1)
    const top = () => input.evaluate((area) => area.scrollTop)
    const shown = await top()
    expect(await after('!')).toEqual([`my ${text}!${rest}`])
    expect(await top()).toBe(shown) // the engine scrolls to what is typed out of sight
    expect(await after('Control+z', 'Control+z')).toEqual([`my ${text}${rest}`, `my draft${rest}`])
  },
)

it('lets a word be finished that was begun before the draft was there', async () => {
  const { page, input, keyboard } = await open()
  const chats = await holdChats(page, '我说')
  await page.getByRole('button', { name: /韩梅梅/ }).click()
  const method = await page.context().newCDPSession(page)
  const compose = (text: string) =>
    method.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
  await compose('ni')
  await chats.evaluate(({ open }) => open())
  await page.locator('.message').last().waitFor()
  await compose('nihao')
  expect(await input.inputValue()).toBe('nihao')
  await method.send('Input.insertText', { text: '你好' })
  await expect.poll(() => input.inputValue()).toBe('我说你好')
  await keyboard.type('!')
  await expect
    .poll(() => page.evaluate(() => program.chat.thread().query.get().composer.text))
    .toBe('我说你好!')
})
