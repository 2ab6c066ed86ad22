import { execFileSync } from 'node:child_process'
import { expect, it, onTestFinished } from 'vitest'
import { keyboardOf } from '../../src/renderer/testing/keyboard.ts'
import { openDesk, type Running, signIn } from './desk.ts'
import { PATIENCE } from './screen.ts'
import { aliceAndBob } from './two-people.ts'

/** What stands in the open chat, row by row: the quote, the text, and the reactions below it. */
const talkOf = ({ page }: Pick<Running, 'page'>) =>
  page.locator('.message').evaluateAll((rows) =>
    rows.map((row) => {
      const bubble = row.querySelector('.bubble')?.cloneNode(true) as Element
      const quote = bubble.querySelector('.reply-quote')
      const meta = bubble.querySelector('.bubble-meta')
      const edited = meta?.textContent?.startsWith('已编辑') ? ' (edited)' : ''
      quote?.remove()
      meta?.remove()
      const reactions = [...row.querySelectorAll('.message-reactions > *')]
      return [
        ...(quote ? [`> ${quote.lastElementChild?.textContent}`] : []),
        `${bubble.textContent}${edited}`,
        ...reactions.map((pill) => pill.getAttribute('aria-label')?.replace('移除', 'my')),
      ].join(' | ')
    }),
  )

/** The device that has signed in last knows nothing of the "hello" with which the chat began. */
const shows = (person: Running, ...rows: string[]) =>
  expect
    .poll(async () => (await talkOf(person)).filter((row) => row !== 'hello'), PATIENCE)
    .toEqual(rows)

/** Somebody who has a mouse. */
function mouseOf({ page }: Running) {
  const bubble = (text: string) => page.locator('.bubble', { hasText: text }).first()
  return {
    bubble,
    async choose(text: string, entry: string): Promise<void> {
      await bubble(text).click({ button: 'right' })
      await page.getByRole('menuitem', { name: entry, exact: true }).click()
    },
    press: (name: string) => page.getByRole('button', { name, exact: true }).click(),
  }
}

it('messages are answered, edited and reacted to, on all sides and for good', async () => {
  const { net, alice, bob } = await aliceAndBob(onTestFinished)
  const other = await openDesk(net, onTestFinished)
  const second = await other.start()
  await signIn(net, alice.account, second.page)
  await Promise.all([alice.openChat(), bob.openChat()])
  await bob.write('dinner?')
  await second.openChat()

  // Alice has a mouse.
  const mouse = mouseOf(alice)
  await mouse.choose('dinner?', '回复')
  await alice.composer.fill('anybody?')
  await alice.composer.press('Enter')
  await shows(bob, 'dinner?', '> dinner? | anybody?')
  await mouse.choose('anybody?', '编辑')
  await alice.composer.fill('anybody there?')
  await alice.composer.press('Enter')
  await mouse.bubble('dinner?').click({ button: 'right' })
  await mouse.press('👍')
  await shows(alice, 'dinner? | my 👍 1', '> dinner? | anybody there? (edited)')
  await mouse.bubble('dinner?').click({ button: 'right' })
  await mouse.press('更多')
  await mouse.press('🎉')
  await shows(alice, 'dinner? | my 👍 1 | my 🎉 1', '> dinner? | anybody there? (edited)')
  await mouse.press('移除 👍 1')

  // Bob has none.
  const { press, focused } = keyboardOf(bob.page)
  await shows(bob, 'dinner? | 🎉 1', '> dinner? | anybody there? (edited)')
  /** Goes up from the composer. */
  async function reach(text: string): Promise<void> {
    await expect
      .poll(async () => {
        await press('Shift+Tab')
        return focused()
      }, PATIENCE)
      .toContain(text)
  }
  await bob.composer.focus()
  await reach('anybody there?')
  await press('Shift+F10', 'Enter')
  await expect.poll(focused, PATIENCE).toBe('输入消息')
  await bob.page.keyboard.type('me')
  await press('Enter')
  await shows(bob, 'dinner? | 🎉 1', '> dinner? | anybody there? (edited)', '> anybody there? | me')
  await reach('anybody there?me')
  await expect
    .poll(async () => {
      await press('Shift+F10')
      const entries = await bob.page.getByRole('menuitem').allTextContents()
      if (!entries.includes('编辑')) await press('Escape')
      return entries
    }, PATIENCE)
    .toContain('编辑')
  await press('ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter')
  await expect.poll(focused, PATIENCE).toBe('输入消息')
  await bob.page.keyboard.type(', always')
  await press('Enter')

  const all = [
    'dinner? | 🎉 1',
    '> dinner? | anybody there? (edited)',
    '> anybody there? | me, always (edited)',
  ]
  const own = [all[0].replace('🎉', 'my 🎉'), all[1], all[2]]
  await shows(bob, ...all)
  await shows(alice, ...own)
  await shows(second, ...own)

  await Promise.all([alice.kill(), bob.kill(), second.kill()])
  const again = await Promise.all([alice.desk.start(), bob.desk.start(), other.start()])
  for (const [index, person] of again.entries()) {
    await person.openChat()
    await shows(person, ...(index === 1 ? all : own))
  }
}, 300_000)

it('messages are copied, deleted here alone, and offered again when they fail', async () => {
  const { net, alice, bob } = await aliceAndBob(onTestFinished)
  await Promise.all([alice.openChat(), bob.openChat()])
  const mouse = mouseOf(alice)
  for (const text of ['one', 'two', '三 👋']) await alice.write(text)
  await shows(bob, 'one', 'two', '三 👋')

  await mouse.choose('三 👋', '复制')
  await alice.page.getByText('已复制').waitFor()
  const { env } = alice.desk.desktop
  const clipboard = execFileSync('xclip', ['-selection', 'clipboard', '-o'], { env })
  expect(clipboard.toString()).toBe('三 👋')

  await mouse.choose('one', '删除')
  await shows(alice, 'two', '三 👋')
  await mouse.choose('two', '选择')
  await alice.page.locator('.message', { hasText: 'hello' }).click()
  await alice.page.getByText('已选 2').waitFor()
  await mouse.press('删除')
  await alice.page.getByRole('alertdialog').getByRole('button', { name: '删除' }).click()
  await shows(alice, '三 👋')

  const refusal = net.faults.on(
    { push: true, account: alice.account.did },
    { code: 'ERR_CALL_NOT_ALLOWED' },
  )
  await alice.write('four')
  await alice.write('five')
  await expect.poll(alice.lines, PATIENCE).toEqual([
    ['三 👋', 'read'],
    ['four', 'failed'],
    ['five', 'failed'],
  ])
  refusal.lift()
  await mouse.choose('five', '删除')
  await shows(alice, '三 👋', 'four')
  await mouse.bubble('four').getByRole('button').click()
  await alice.page.getByRole('menuitem', { name: '重新发送' }).click()
  // By then what was deleted before it is off the disk.
  await shows(bob, 'one', 'two', '三 👋', 'four')

  await alice.kill()
  const again = await alice.desk.start()
  await again.openChat()
  await shows(again, '三 👋', 'four')
}, 300_000)
