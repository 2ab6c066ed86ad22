import type { Page } from 'playwright-core'
import { describe, expect, it, onTestFinished } from 'vitest'
import type { ChatMessageView, MessageAction, ThreadSnapshot } from '../../bridge/chat/index.ts'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { fakeHistory, fakeMessage } from '../testing/fake-chat.ts'
import { keyboardOf } from '../testing/keyboard.ts'
import { openChat } from '../testing/open-chat.ts'
import { ACCOUNT } from '../testing/open-page.ts'

const browser = browserForTests()

const ALL: MessageAction[] = ['delete-local', 'reply', 'copy', 'forward', 'select', 'react', 'edit']
const mine = { emoji: '👍', count: 1, mine: true }

/** Whatever the test does there, the console must stay silent. */
async function open(messages: readonly ChatMessageView[]) {
  const complaints: string[] = []
  const page = await browser.open('least', { account: ACCOUNT }, (line) => complaints.push(line))
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  await openChat(page, messages, messages.length)
  const { press, focused } = keyboardOf(page)
  return {
    page,
    press,
    focused,
    input: page.getByRole('textbox', { name: '输入消息' }),
    bubble: (id: string) => page.locator(`[data-message-id="${id}"] .bubble`),
    click: (name: string) => page.getByRole('button', { name, exact: true }).click(),
    choose: (name: string) => page.getByRole('menuitem', { name, exact: true }).click(),
    boxes: page.getByRole('checkbox'),
    /** What has reached the program but for drafts, and nothing of that before. */
    commands: async () => {
      await frames(page)
      return page.evaluate(() =>
        program.chat
          .thread()
          .commands.splice(0)
          .filter(({ action }) => action !== 'set-text'),
      )
    },
  }
}

const frames = (page: Page) =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 8; frame++) await new Promise(requestAnimationFrame)
  })

const message = (id: string, more: Partial<ChatMessageView> = {}) =>
  fakeMessage({ id, text: `text ${id}`, actions: ALL, ...more })

describe('the menu of a message', () => {
  it('offers what the message allows, and the time of its last edit', async () => {
    const { page, bubble } = await open([
      message('1', { editedAt: Date.now() }),
      message('2', { actions: ['delete-local'], editedAt: Date.now() }),
    ])
    const entries = async (id: string) => {
      await bubble(id).click({ button: 'right' })
      return page.getByRole('menuitem').allTextContents()
    }
    expect(await entries('1')).toEqual(['回复', '复制', '转发', '翻译', '编辑', '选择', '删除'])
    expect(await page.getByRole('toolbar').getByRole('button').count()).toBe(8)
    expect(await page.getByRole('menu').textContent()).toMatch(/^已编辑于今天 \d/)
    await page.keyboard.press('Escape')
    expect(await entries('2')).toEqual(['删除'])
    expect(await page.getByRole('toolbar').count()).toBe(0)
  })

  it('adds a reaction and takes it back, by keyboard alone', async () => {
    const { page, bubble, press, focused, commands } = await open([
      message('1', { reactions: [mine] }),
    ])
    const react = (emoji: string, selected: boolean) => [
      { action: 'set-reaction', messageId: '1', emoji, selected },
    ]
    await bubble('1').focus()
    await press('Shift+F10', 'ArrowUp', 'ArrowLeft', 'ArrowLeft')
    expect(await focused()).toBe('👏')
    await press('Enter')
    expect(await commands()).toEqual(react('👏', true))

    await press('Shift+F10', 'ArrowUp', 'Enter')
    expect(await focused()).toBe('😂')
    await press('ArrowUp')
    expect(await focused()).toBe('❤️')
    await press('ArrowRight', 'Enter')
    expect(await commands()).toEqual(react('👍', false))

    await press('Shift+F10', 'ArrowUp', 'Enter', 'End', 'ArrowRight')
    expect(await focused()).toBe('🔑')
    await press('Home', 'ArrowLeft', 'ArrowDown', 'ArrowRight', 'Enter')
    expect(await commands()).toEqual(react('😃', true))

    await page.getByRole('button', { name: '移除 👍 1' }).press('Enter')
    expect(await commands()).toEqual(react('👍', false))
  })

  it('sends a failed text again or deletes it, and nothing else', async () => {
    const failed = { fromMe: true, status: 'failed' } as const
    const { bubble, press, choose, commands, focused } = await open([
      message('1', failed),
      message('2', failed),
    ])
    await bubble('1').getByRole('button').focus()
    await press('Enter')
    expect(await focused()).toBe('重新发送')
    await press('Enter')
    expect(await commands()).toEqual([{ action: 'retry-message', messageId: '1' }])
    await bubble('2').click({ button: 'right' })
    await choose('删除')
    expect(await commands()).toEqual([{ action: 'delete-local', messageId: '2' }])
    expect(await focused()).toBe('输入消息')
  })

  it('stays open, with the focus, while its message leaves', async () => {
    const { page, bubble, press, focused, commands } = await open([
      message('own', { fromMe: true, status: 'sending' }),
    ])
    await bubble('own').focus()
    await press('Shift+F10', 'ArrowDown')
    const sent = message('own', { fromMe: true, status: 'sent' })
    await page.evaluate((sent) => {
      program.chat.thread().change({ messages: { status: 'ready', value: [sent] } })
    }, sent)
    await bubble('own').getByRole('img', { name: '已发送' }).waitFor()
    expect(await focused()).toBe('复制')
    await press('Enter')
    expect(await commands()).toEqual([{ action: 'copy', messageId: 'own' }])
    expect(await focused()).toMatch(/^text own/)
  })

  it('leaves the focus where it is when the text leaves that is being answered', async () => {
    const { page, focused } = await open([message('own', { fromMe: true, status: 'sending' })])
    const answer = (row: ChatMessageView) =>
      page.evaluate((row) => {
        const target = { messageId: row.id, author: '你', summary: 'text', available: true }
        const messages = { status: 'ready', value: [row] } as const
        program.chat.thread().change({ messages, composer: { mode: 'reply', text: '', target } })
      }, row)
    await answer(message('own', { fromMe: true, status: 'sending' }))
    await expect.poll(focused).toBe('输入消息')
    await page.getByRole('textbox', { name: '搜索' }).focus()
    await answer(message('own', { fromMe: true, status: 'sent' }))
    await page.getByRole('img', { name: '已发送' }).waitFor()
    await frames(page)
    expect(await focused()).toBe('搜索')
  })

  const target = { messageId: '1', author: '你', summary: 'text 1', available: true }
  const editing = { messageId: '1', status: 'editing', originalText: 'text 1' } as const
  it.each<[string, ThreadSnapshot['composer']]>([
    ['回复', { mode: 'reply', text: 'draft', target }],
    ['编辑', { mode: 'edit', text: 'draft', savedDraft: '', ...editing }],
  ])(
    'leads to the composer by %s, also where that has the message already',
    async (entry, composer) => {
      const { page, bubble, choose, focused, input } = await open([message('1')])
      await page.evaluate((composer) => program.chat.thread().change({ composer }), composer)
      await expect.poll(focused).toBe('输入消息')
      await bubble('1').click({ button: 'right' })
      await choose(entry)
      await expect.poll(focused).toBe('输入消息')
      await page.keyboard.type('!')
      expect(await input.inputValue()).toBe('draft!')
    },
  )

  it('says of what is not there yet that it will come', async () => {
    const { page, bubble, choose } = await open([message('1')])
    await bubble('1').click({ button: 'right' })
    await choose('翻译')
    await page.getByText('暂未开放').waitFor()
  })
})

describe('marking messages', () => {
  const history = fakeHistory(300).map((message) => ({ ...message, actions: ALL }))

  it('goes by clicks on the rows, however fast, until they are deleted', async () => {
    const { page, bubble, choose, click, commands, boxes } = await open(history)
    await bubble('m299').click({ button: 'right' })
    await choose('选择')
    await page.getByText('已选 1').waitFor()
    await page.evaluate(() => {
      for (const id of ['m298', 'm297', 'm298']) {
        document.querySelector<HTMLElement>(`[data-message-id=${id}] input`)?.click()
      }
    })
    await page.getByText('已选 2').waitFor()
    for (const state of ['已选 3', '已选 2']) {
      await page.locator('[data-message-id=m296]').click()
      await page.getByText(state).waitFor()
    }
    await commands()
    await click('删除')
    await page.getByRole('alertdialog', { name: '删除 2 条消息' }).waitFor()
    await page.getByRole('alertdialog').getByRole('button', { name: '删除' }).dblclick()
    await bubble('m299').waitFor({ state: 'detached' })
    expect(await boxes.count()).toBe(0)
    expect(await commands()).toEqual([{ action: 'request-delete' }, { action: 'confirm-delete' }])
    expect(await page.getByText('2 条已删除').count()).toBe(1)
  })

  it('leaves out what cannot be marked', async () => {
    const notice = message('2', { actions: ['delete-local'] })
    const { page, bubble, choose, commands, boxes } = await open([message('1'), notice])
    await bubble('1').click({ button: 'right' })
    await choose('选择')
    await boxes.first().waitFor()
    await page.locator('[data-message-id="2"]').click()
    expect(await boxes.nth(1).isDisabled()).toBe(true)
    expect(await commands()).toEqual([{ action: 'select', messageIds: ['1'] }])
  })

  it('goes by keyboard, up to messages far away, and ends with Escape', async () => {
    const { page, bubble, press, focused, boxes } = await open(history)
    await bubble('m299').focus()
    await press('Shift+F10', 'End', 'ArrowUp', 'Enter')
    await page.getByText('已选 1').waitFor()
    expect(await focused()).toMatch(/^选择消息 · .* 299$/)
    // Only what is near has boxes, so there are always more above.
    expect(await boxes.count()).toBeLessThan(history.length)
    for (let step = 0; step < 250; step++) await press('Shift+Tab')
    await press('Space')
    await page.getByText('已选 2').waitFor()
    expect(await focused()).toMatch(/ 49$/)
    await press('Escape')
    await boxes.first().waitFor({ state: 'detached' })
    expect(await page.evaluate(() => document.activeElement?.className)).toMatch(/viewport/)
  })
})

describe('reactions', () => {
  it('show whose they are, the own face first', async () => {
    const { page } = await open([])
    const value = [
      message('1', {
        reactions: [
          mine,
          { emoji: '❤️', count: 2, mine: true },
          { emoji: '🔥', count: 1, mine: false },
        ],
      }),
    ]
    await page.evaluate(async (value) => {
      const { query } = program.conversations
      query.publish({ ...query.get(), accountAvatarUrl: './emoji-assets/001.png' })
      await new Promise(requestAnimationFrame)
      const thread = program.chat.thread()
      const header = { ...thread.query.get().header, avatarUrl: './emoji-assets/002.png' }
      thread.change({ header, messages: { status: 'ready', value } })
    }, value)
    const faces = page.locator('.reaction-faces')
    await faces.first().waitFor()
    const shown = await faces.evaluateAll((all) =>
      all.map((each) => each.innerHTML.match(/00\d/g)?.join()),
    )
    expect(shown).toEqual(['001', '001,002', '002'])
  })

  it('are taken back once by a double click', async () => {
    const { page, commands } = await open([message('1', { reactions: [mine] })])
    await page.getByRole('button', { name: '移除 👍 1' }).dblclick()
    expect(await commands()).toHaveLength(1)
  })

  it('beyond the third row are out of sight and out of reach', async () => {
    const emojis = Array.from('😀😃😄😁😆😅🤣😂🙂😉😊😇🥰😍🤩😘😋😜🤪🤑🤗🤭🤔😐😏😒🙄😬😌😔😴😷')
    const reactions = emojis.map((emoji) => ({ emoji, count: 20, mine: true }))
    const words = Array.from('abcd', (letter) => letter.repeat(64))
    const wide = words.map((emoji) => ({ emoji, count: 1, mine: true }))
    const { page } = await open([message('1', { reactions }), message('2', { reactions: wide })])
    await frames(page)
    const rails = page.locator('.message-reactions')
    const liveIn = (rail: number) =>
      rails
        .nth(rail)
        .locator('> *')
        .evaluateAll((all) => all.filter((pill) => !(pill as HTMLElement).inert).length)
    expect(await liveIn(0)).toBeGreaterThan(9)
    expect(await liveIn(0)).toBeLessThan(24)
    expect(await liveIn(1)).toBe(3)
    expect((await rails.first().boundingBox())?.height).toBe(80)
  })
})

describe('emoji in the composer', () => {
  it('go where the caret was, take the place of a selection, and can be undone', async () => {
    const { page, input, press, click } = await open([])
    await input.fill('one two')
    await input.evaluate((area: HTMLTextAreaElement) => area.setSelectionRange(3, 4))
    await click('表情')
    await press('ArrowRight', 'Enter')
    expect(await input.inputValue()).toBe('one😩two')
    await page.keyboard.type('!')
    expect(await input.inputValue()).toBe('one😩!two')
    await press('Control+z', 'Control+z')
    expect(await input.inputValue()).toBe('one two')
    await click('表情')
    await click('表情')
    expect(await page.getByRole('dialog').count()).toBe(0)
  })
})

it('leads to the message that the program shows first, once', async () => {
  const { page, bubble, commands } = await open(fakeHistory(300))
  await page.evaluate(() => {
    const focus = { focusId: 'f1', messageId: 'm40', reason: 'mention' }
    program.chat.thread().change({ focus } as Partial<ThreadSnapshot>)
  })
  const band = page.locator('.focus-band')
  await band.waitFor()
  await frames(page)
  const [row, light] = [await bubble('m40').boundingBox(), await band.boundingBox()]
  expect(light && row && [row.y - light.y, light.height - row.height]).toEqual([3, 10])
  expect(row?.y).toBeGreaterThan(200)
  expect(row?.y).toBeLessThan(400)
  await expect.poll(commands, { timeout: 5000 }).toEqual([{ action: 'clear-focus', focusId: 'f1' }])
})
