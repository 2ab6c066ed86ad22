/*
 * Has a windowless device write to a person at a real window, and checks that incoming messages
 * disturb nothing there. First a long text is pasted and sent without a pause; then each opener
 * shows something beside the chat while another message arrives.
 */
import { execFileSync } from 'node:child_process'
import { startServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { keyboardOf } from '../../src/renderer/testing/keyboard.ts'
import { PATIENCE } from './screen.ts'
import { otherDevice, seat } from './two-people.ts'

/** Opens something beside a chat. */
const OPENERS: Record<string, (page: Page) => Promise<void>> = {
  emoji: (page) => page.getByRole('button', { name: '表情', exact: true }).click(),
  'row menu': (page) => page.locator('.conversation-row').click({ button: 'right' }),
  card: (page) => page.locator('.chat-header-avatar').click(),
}

it('takes what is typed and pasted at once, and closes nothing because of a message', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const bob = await seat(net, onTestFinished)
  const alice = await otherDevice(net, net.phone.createAccount(), onTestFinished)
  const { messages } = alice.core()
  const id = messages.addConversation(bob.account.did)
  messages.sendMessage(id, 'hello')
  await bob.conversation.click()
  // Opening the chat must put the keyboard into the composer, as the paste below clicks nothing
  // first.
  await expect.poll(keyboardOf(bob.page).focused, PATIENCE).toBe('输入消息')

  // The 60 line breaks must arrive unchanged in one message, and they make the chat long enough to
  // scroll.
  const text = `dinner?${'\n'.repeat(60)}At six.`
  // `xclip` stays in the background to serve the clipboard. Its outputs are ignored because
  // inherited pipes would keep this call waiting.
  execFileSync('xclip', ['-selection', 'clipboard', '-i'], {
    env: bob.desk.desktop.env,
    input: text,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  await bob.page.keyboard.press('Control+V')
  // Follows the paste at once, so a text that went in late would be missing from the message.
  await bob.page.keyboard.press('Enter')
  const newest = () => messages.getConversation(id)?.messages.at(-1)?.text
  await expect.poll(newest, PATIENCE).toBe(text)

  const chat = bob.page.getByRole('region', { name: '消息' })
  await chat.hover()
  await bob.page.mouse.wheel(0, -300)
  for (const [name, open] of Object.entries(OPENERS)) {
    await open(bob.page)
    const opened = bob.page.locator('.desktop-menu, .chat-profile-popover')
    await opened.waitFor()
    // Read before the message is sent, because a lower `scrollTop` is what shows that it has
    // arrived.
    const place = await chat.evaluate((list) => list.scrollTop)
    messages.sendMessage(id, `news while ${name} is open`)
    await bob.page.waitForFunction((place) => {
      const list = document.querySelector('.desktop-messages-viewport')
      return list && list.scrollTop < place
    }, place)
    // Three frames leave the page time to close what is open, if the message made it do so.
    await bob.page.evaluate(async () => {
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    })
    // The name is compared along with the result, so a failure tells which opener it was.
    expect([name, await opened.isVisible()]).toEqual([name, true])
    await bob.page.keyboard.press('Escape')
    await opened.waitFor({ state: 'detached' })
  }
}, 300_000)
