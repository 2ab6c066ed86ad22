import { expect, it, onTestFinished } from 'vitest'
import { followToasts } from '../../src/renderer/testing/toasts.ts'
import { openNetwork } from '../headless/chats.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

it('lets an owner rename a group and write to it, a member leave, and the owner dissolve it', async () => {
  const net = await openNetwork()
  const [alice, bob] = [await seat(net, onTestFinished), await seat(net, onTestFinished)]
  net.phone.addContact(alice.account, bob.account.did, 'Bob')
  const { page } = alice
  await page.getByRole('button', { name: '新建聊天' }).click()
  await page.getByRole('menuitem', { name: '新建群组' }).click()
  await page.getByRole('checkbox', { name: 'Bob' }).click()
  await page.getByRole('button', { name: '下一步' }).click()
  await page.getByRole('textbox', { name: '群名称' }).fill('周末')
  await page.getByRole('button', { name: '创建', exact: true }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await alice.write('hello')

  const openPanel = (of: typeof page) =>
    of.locator('.chat-header button[aria-expanded=false]').last().click()
  const row = (of: typeof page, id: string) => of.locator(`[data-group-info-row=${id}]`)
  const confirm = (of: typeof page) => of.locator('dialog .primary-button').last().click()
  const rename = async () => {
    await page.locator('.details-panel-action').click()
    await page.getByTestId('group-edit').locator('input').fill('登山')
    await confirm(page)
  }
  await openPanel(page)
  const told = await followToasts(page)
  const fault = net.faults.on({ path: '/v1/groups/update' }, { status: 503, code: 'busy' })
  await rename()
  await page.getByTestId('group-edit-close').click()
  await told('Could not save: Group name. Try again.')
  await page.getByTestId('desktop-toast').waitFor({ state: 'detached' })
  fault.lift()
  await rename()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await row(page, 'announcement').click()
  await page.locator('.announcement-action').click()
  await page.getByTestId('group-text-editor').locator('textarea').fill('We meet on Monday')
  await confirm(page)
  await page.locator('.announcement-text', { hasText: 'Monday' }).waitFor()
  await page.keyboard.press('Escape')

  await bob.page.getByRole('button', { name: /^登山/ }).click()
  await bob.page.getByRole('heading', { name: '登山' }).waitFor()
  const banner = bob.page.locator('.chat-banner')
  await banner.getByRole('button').first().click()
  await bob.page.locator('.announcement-text', { hasText: 'Monday' }).waitFor()
  await banner.waitFor({ state: 'detached' })
  await bob.page.keyboard.press('Escape')

  // Whoever is out of the group sees no more of it, and hears of no failure.
  for (const each of [bob.page, page]) {
    if (each === bob.page) await openPanel(each)
    await row(each, 'exit').click()
    await each.getByTestId('group-exit').waitFor()
    await confirm(each)
    await each.locator('.details-panel').waitFor({ state: 'detached' })
    await expect.poll(() => each.locator('.chat-header').count(), PATIENCE).toBe(0)
    expect(await each.getByTestId('desktop-toast').count()).toBe(0)
  }
}, 180_000)
