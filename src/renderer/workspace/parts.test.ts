import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { fakeHistory, fakeMessage } from '../testing/fake-chat.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { openChat } from '../testing/open-chat.ts'
import { followToasts } from '../testing/toasts.ts'

const browser = browserForTests({ entry: join(import.meta.dirname, 'testing/parts.tsx') })

const card = fakeMessage({
  id: 'card',
  body: { kind: 'contact', did: 'did:vq:bob', name: 'Bob' },
  actions: ['copy'],
})

/** Whatever the test does there, the console must stay silent. */
async function open(count = 3) {
  const complaints: string[] = []
  const page = await browser.open('usual', {}, (line) => complaints.push(line))
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  await openChat(page, [...fakeHistory(count), card])
  return {
    page,
    told: await followToasts(page),
    press: (name: string) => page.getByRole('button', { name, exact: true }).click(),
    chat: () =>
      page.evaluate(() => ({
        commands: program.chat.thread().commands.map(({ action }) => action),
        visible: program.chat.visible,
      })),
  }
}

it('draws what a part adds to a chat, each at its place, until the chat is left', async () => {
  const { page, press, told } = await open()
  const pane = page.getByRole('region', { name: 'Around' })
  for (const text of ['A banner', 'Card of Bob', 'Facts', 'An overlay']) {
    expect(await page.getByText(text).count()).toBe(1)
  }
  await pane.getByRole('checkbox', { name: 'Choose card' }).check()
  await pane.getByRole('button', { name: 'My files' }).click()
  await press('View')
  await page.getByText('did:vq:bob').waitFor()
  await page.getByRole('region', { name: 'Mentions' }).getByRole('textbox').fill('hello')

  await press('Mute me')
  expect(await page.getByText('You are muted').count()).toBe(1)
  expect(await pane.getByRole('textbox').count()).toBe(0)

  await pane.getByRole('heading', { name: 'Somebody' }).waitFor()
  const selection = { active: true, ids: [], confirmingDelete: false }
  await page.evaluate((selection) => program.chat.thread().change({ selection }), selection)
  await pane.getByText('选择消息').waitFor()
  expect(await page.getByText('A banner').count()).toBe(0)
  expect(await pane.getByRole('heading', { name: 'Somebody' }).count()).toBe(0)

  await page.getByRole('button', { name: /李雷/ }).click()
  await told('left')
})

it('opens the menu of a body by mouse and by keyboard, and tells what came of it', async () => {
  const { page, told } = await open()
  const { press, focused } = keyboardOf(page)
  const bubble = page.locator('[data-kind=contact]')
  const menu = page.getByRole('menu', { name: 'Card' })

  await bubble.click({ button: 'right' })
  expect(await focused()).toBe('Copy Bob')
  await press('Escape')
  await menu.waitFor({ state: 'detached' })

  await press('Shift+F10')
  const box = await menu.boundingBox()
  const edge = await bubble.boundingBox()
  expect([box && box.x + box.width, box && box.y + box.height]).toEqual([
    edge && edge.x + edge.width,
    edge && edge.y + edge.height,
  ])
  await press('Enter')
  await told('已复制')
  expect(await focused()).toMatch(/^Card of Bob/)
})

it('opens no menu while messages are selected, nor when that is over', async () => {
  const { page } = await open()
  const select = (active: boolean) =>
    page.evaluate((active) => {
      program.chat.thread().change({ selection: { active, ids: [], confirmingDelete: false } })
    }, active)
  await select(true)
  await page.locator('[data-message-id=card]').click({ button: 'right' })
  await select(false)
  await page.getByText('A banner').waitFor()
  expect(await page.getByRole('menu').count()).toBe(0)
})

it('goes to another tab and back, with the chat as it was and nothing read meanwhile', async () => {
  const { page, press, chat } = await open(200)
  const viewport = page.getByRole('region', { name: '消息' })
  await viewport.evaluate((element) => element.scrollTo(0, -200))

  await press('联系人')
  await page.getByText('About Alice').waitFor()
  expect(await page.getByRole('region', { name: 'Everybody' }).textContent()).toContain(
    'Alice, Bob',
  )
  expect(await viewport.isVisible()).toBe(false)
  // Long enough for a hidden chat to take itself for a short one, and to load more of it.
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done))))
  await press('对话')

  expect(await viewport.evaluate((element) => element.scrollTop)).toBe(-200)
  await page.getByRole('textbox', { name: '输入消息' }).fill('a')
  await expect.poll(chat).toEqual({ commands: ['set-text'], visible: ['1', null, '1'] })
})

it('offers to create what a part can create', async () => {
  const { page, press, told } = await open()
  await press('新建聊天')
  expect(await page.getByRole('menuitem', { disabled: true }).count()).toBe(2)
  await page.getByRole('menuitem', { name: '新建联系人' }).click()
  await told('created')
})

it('covers everything but the title bar', async () => {
  const { page, press } = await open()
  await press('账号')
  await page.getByRole('button', { name: 'Leave' }).focus()
  expect(await page.locator('[inert]').count()).toBe(2)
})
