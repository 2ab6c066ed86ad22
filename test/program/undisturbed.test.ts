import { execFileSync } from 'node:child_process'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { keyboardOf } from '../../src/renderer/testing/keyboard.ts'
import { PATIENCE } from './screen.ts'
import { aliceAndBob } from './two-people.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** Opens something beside a chat. */
const OPENERS: Record<string, (page: Page) => Promise<void>> = {
  emoji: (page) => button(page, '表情').click(),
  attachments: (page) => button(page, '附件').click(),
  create: (page) => button(page, '新建聊天').first().click(),
  accounts: (page) => page.getByTestId('nav-accounts').click(),
  'row menu': (page) => page.locator('.conversation-row').click({ button: 'right' }),
  'message menu': (page) =>
    page.locator('.bubble', { hasText: 'dinner' }).click({ button: 'right' }),
  card: (page) => page.locator('.chat-header-avatar').click(),
}

it('takes what is typed and pasted at once, and closes nothing because of a message', async () => {
  const { alice, bob } = await aliceAndBob(onTestFinished)
  const { focused } = keyboardOf(bob.page)
  await Promise.all([alice.openChat(), bob.conversation.click()])
  await expect.poll(focused, PATIENCE).toBe('输入消息')

  const { env } = bob.desk.desktop
  const text = `dinner?${'\n'.repeat(60)}At six.`
  execFileSync('xclip', ['-selection', 'clipboard', '-i'], {
    env,
    input: text,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  await bob.page.keyboard.press('Control+V')
  await bob.page.keyboard.press('Enter')
  await expect.poll(async () => (await alice.lines()).at(-1), PATIENCE).toEqual([text, 'theirs'])

  const chat = bob.page.getByRole('region', { name: '消息' })
  await chat.hover()
  await bob.page.mouse.wheel(0, -300)
  for (const [name, open] of Object.entries(OPENERS)) {
    await open(bob.page)
    const opened = bob.page.locator('.desktop-menu, .chat-profile-popover')
    await opened.waitFor()
    const place = await chat.evaluate((list) => list.scrollTop)
    await alice.write(`news while ${name} is open`)
    await bob.page.waitForFunction((place) => {
      const list = document.querySelector('.desktop-messages-viewport')
      return list && list.scrollTop < place
    }, place)
    await bob.page.evaluate(async () => {
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    })
    expect([name, await opened.isVisible()]).toEqual([name, true])
    await bob.page.keyboard.press('Escape')
    await opened.waitFor({ state: 'detached' })
  }
}, 300_000)
