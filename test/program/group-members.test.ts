import { expect, it, onTestFinished } from 'vitest'
import { openNetwork, signedIn } from '../headless/chats.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

it('lets an owner bring people into a group, silence it, and remove somebody', async () => {
  const net = await openNetwork()
  const [alice, bob] = [await seat(net, onTestFinished), await seat(net, onTestFinished)]
  const carol = await signedIn(net)
  net.phone.addContact(alice.account, bob.account.did, 'Bob')
  net.phone.addContact(alice.account, carol.did, 'Carol')
  const { page } = alice
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const row = (id: string) => page.locator(`[data-group-info-row=${id}]`)
  const noDialog = () => page.getByRole('dialog').waitFor({ state: 'detached' })

  await button('新建聊天').click()
  await page.getByRole('menuitem', { name: '新建群组' }).click()
  await page.getByRole('checkbox', { name: 'Bob' }).click()
  await button('下一步').click()
  await page.getByRole('textbox', { name: '群名称' }).fill('周末')
  await button('创建').click()
  await noDialog()
  await alice.write('hello') // a group is listed once somebody writes there
  await page.locator('.chat-header button[aria-expanded=false]').last().click()

  await row('add-members').click()
  expect(await page.getByRole('checkbox', { name: 'Bob' }).isDisabled()).toBe(true)
  await page.getByRole('checkbox', { name: 'Carol' }).click()
  await button('Add').click()
  await noDialog()
  const groupOf = () =>
    carol.desk
      .core()
      .messages.snapshot()
      .find(({ groupId }) => groupId)
  await expect.poll(() => groupOf()?.name, PATIENCE).toBe('周末')

  await row('members').click()
  const roster = page.getByRole('dialog', { name: 'Members' })
  await roster.getByText('3/500').waitFor()
  await roster.getByRole('button', { name: 'Bob' }).click()
  await page.locator('.chat-profile-popover', { hasText: 'Bob' }).waitFor()
  await page.keyboard.press('Escape')
  await roster.getByRole('button', { name: 'Carol' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove', exact: true }).click()
  await roster.getByText('2/500').waitFor()
  await roster.getByRole('button', { name: 'Close' }).last().click()
  await noDialog()

  await bob.page.getByRole('button', { name: /周末/ }).click()
  const input = bob.page.getByRole('textbox', { name: '输入消息' })
  await input.waitFor()
  await button('Edit').click()
  await page.getByRole('button', { name: /^Restrict Members/ }).click()
  await page.getByRole('switch', { name: 'Mute All' }).click()
  await button('OK').click()
  await input.waitFor({ state: 'detached', ...PATIENCE })
  await page.getByRole('switch', { name: 'Mute All', checked: true }).click()
  await input.waitFor(PATIENCE)
}, 180_000)
