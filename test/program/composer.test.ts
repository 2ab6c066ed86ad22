/*
 * Two peers write to a signed-in program so that its list has two rows, and ten rounds then switch
 * between those chats, typing right after each click. Each chat must find its own draft again,
 * longer by exactly one phrase per visit. The last draft is then sent, and undo and redo must move
 * only what was typed after that.
 */
import { startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import { PATIENCE } from './screen.ts'
import { seat, writeFirst } from './two-people.ts'

const ROUNDS = 10

it('takes each letter from the click on a chat on, and undoes nothing that was sent', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const { account, page, composer } = await seat(net, onTestFinished)
  // In turn: while one signs in or ends, this process has no core environment for moments.
  for (let peer = 0; peer < 2; peer++) {
    await writeFirst(net, net.phone.createAccount(), account.did, 'hello')
  }
  const rows = page.locator('[data-conversation-id]')
  await rows.nth(1).waitFor()
  const ids = await rows.evaluateAll((all) => all.map(({ dataset }) => dataset.conversationId))

  for (let round = 0; round < ROUNDS; round++) {
    // Each chat is visited every second round: round 5 is the third visit to the second chat,
    // whose draft already holds floor(5 / 2) = 2 phrases.
    const before = 'to be, '.repeat(Math.floor(round / 2))
    await page.locator(`[data-conversation-id="${ids[round % 2]}"]`).click()
    // The pause runs through 0, 10, 20, 30 and 40 ms, so the typing meets the switch at different
    // moments.
    await page.waitForTimeout((round % 5) * 10)
    await page.keyboard.type('to be, ')
    await expect.poll(() => composer.inputValue(), PATIENCE).toBe(`${before}to be, `)
  }

  await page.keyboard.press('Enter')
  await page.locator('.message[data-mine="true"]').waitFor()
  await page.keyboard.type('or not')
  const texts: string[] = []
  // The first undo takes back `or not`; the second must not bring back the sent text. The second
  // redo likewise has nothing left to add.
  for (const key of ['Control+z', 'Control+z', 'Control+Shift+z', 'Control+Shift+z']) {
    await page.keyboard.press(key)
    texts.push(await composer.inputValue())
  }
  expect(texts).toEqual(['', '', 'or not', 'or not'])
}, 300_000)
