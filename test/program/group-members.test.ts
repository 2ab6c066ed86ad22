import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { eventually, openNetwork, signedIn } from '../headless/chats.ts'
import { groupsOf, memberOf } from '../headless/groups.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

/** Makes a group with somebody whom the account knows, and opens its panel. */
async function makeGroup(page: Page, contact: string): Promise<void> {
  await page.getByRole('button', { name: '新建聊天' }).click()
  await page.getByRole('menuitem', { name: '新建群组' }).click()
  await page.getByRole('checkbox', { name: contact }).click()
  await page.getByRole('button', { name: '下一步' }).click()
  await page.getByRole('textbox', { name: '群名称' }).fill('周末')
  await page.getByRole('button', { name: '创建', exact: true }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.locator('.chat-header button[aria-expanded=false]').last().click()
}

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

  await makeGroup(page, 'Bob')
  await alice.write('hello') // a group is listed once somebody writes there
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

it('lets an owner decide who joins', async () => {
  const net = await openNetwork()
  const { page, account } = await seat(net, onTestFinished)
  const [bob, carol] = [await signedIn(net), await signedIn(net)]
  net.phone.addContact(account, bob.did, 'Bob')
  await makeGroup(page, 'Bob')
  const dialog = page.getByRole('dialog')
  await page.getByRole('button', { name: 'Edit' }).click()
  await dialog.getByRole('switch').click()
  await dialog.locator('footer button').last().click()
  await dialog.waitFor({ state: 'detached' })
  await page.locator('[data-group-info-row=invite]').click()
  await page.getByTestId('group-invite').getByRole('img').waitFor()
  await page.keyboard.press('Escape')

  const { groupId = '' } = await eventually(() => {
    const found = bob.desk
      .core()
      .messages.snapshot()
      .find((chat) => chat.groupId)
    if (found) return found
    throw new Error('he is in no group')
  })
  const { normal, gateway } = groupsOf(carol.desk).services
  const group = await gateway.getGroup(groupId)
  await normal.applyToJoin(groupId, group?.inviteVer ?? 0, 'It is me')

  await page.locator('[data-group-info-row=join-requests]').click()
  await dialog.getByText('It is me').waitFor()
  await dialog.getByRole('button', { name: /^Approve .* request/ }).click()
  await dialog.getByText('No join requests').waitFor()
  const member = memberOf(carol.desk, groupId)
  await eventually(() => expect(member.membership()?.role).toBe('member'))
}, 180_000)
