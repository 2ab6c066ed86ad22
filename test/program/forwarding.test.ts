import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import { keyboardOf } from '../../src/renderer/testing/keyboard.ts'
import { PATIENCE } from './screen.ts'
import { aliceAndBob, otherDevice } from './two-people.ts'

/** Somebody who has said "hi", and reads what comes. */
async function reader(net: ServiceNetwork, nickname: string, to: string) {
  const account = net.phone.createAccount()
  net.phone.present(account, { nickname })
  const device = await otherDevice(net, account, onTestFinished)
  const { messages } = device.core()
  const id = messages.addConversation(to)
  messages.sendMessage(id, 'hi')
  const rows = () => messages.getConversation(id)?.messages ?? []
  await device.until(() => rows()[0].status !== 'sending')
  return {
    state: net.state.accounts.get(account.did),
    has: (...texts: string[]) =>
      expect.poll(() => rows().map(({ text }) => text), PATIENCE).toEqual(['hi', ...texts]),
  }
}

it('brings two texts to three chats, and again only to the one that refused them', async () => {
  const { net, alice, bob } = await aliceAndBob(onTestFinished)
  net.phone.present(bob.account, { nickname: 'Bob' })
  const { page } = alice
  await alice.openChat()
  await alice.write('one')
  await alice.write('two')
  const carol = await reader(net, 'Carol', alice.account.did)
  const dave = await reader(net, 'Dave', alice.account.did)

  // By mouse. Carol takes messages from her contacts alone.
  const privacy = carol.state?.privacy
  Object.assign(carol.state ?? {}, { privacy: undefined })
  await page.locator('.bubble', { hasText: 'one' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: '选择', exact: true }).click()
  await page.locator('.message', { hasText: 'two' }).click()
  await page.getByRole('button', { name: '转发', exact: true }).click()
  const dialog = page.getByRole('dialog')
  for (const name of ['Bob', 'Carol', 'Dave']) {
    await dialog.getByRole('checkbox', { name, exact: true }).click()
  }
  await dialog.getByText('已选 3').waitFor()
  await dialog.getByRole('button', { name: '转发', exact: true }).click()
  await dialog.getByText('2 个聊天已转发，1 个聊天转发失败').waitFor()
  expect(await dialog.getByRole('listitem').locator('bdi').allTextContents()).toEqual(['Carol'])
  await carol.has()

  Object.assign(carol.state ?? {}, { privacy })
  await dialog.getByRole('button', { name: '重试失败项' }).click()
  await page.getByText('已转发', { exact: true }).waitFor()
  await dialog.waitFor({ state: 'detached' })
  await carol.has('one', 'two')
  await dave.has('one', 'two')
  await bob.openChat()
  const texts = async () => (await bob.lines()).map(([text]) => text)
  await expect.poll(texts, PATIENCE).toEqual(['hello', 'one', 'two', 'one', 'two'])

  // By keyboard.
  const { press, focused, reach } = keyboardOf(page)
  await alice.composer.focus()
  await expect
    .poll(async () => {
      await press('Shift+Tab')
      return focused()
    }, PATIENCE)
    .toContain('two')
  await press('Shift+F10', 'ArrowDown', 'ArrowDown', 'Enter')
  await dialog.getByRole('checkbox').first().waitFor()
  await page.keyboard.type('dav')
  await expect.poll(() => dialog.getByRole('checkbox').count(), PATIENCE).toBe(1)
  await press('Tab', 'ArrowDown', 'Space')
  await reach('转发')
  await press('Enter')
  await dialog.waitFor({ state: 'detached' })
  await dave.has('one', 'two', 'two')
}, 300_000)
