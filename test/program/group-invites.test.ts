import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { giveFile } from '../../tools/desktop/file-dialog.ts'
import { readCode } from '../../tools/desktop/read-code.ts'
import { eventually, openNetwork, signedIn } from '../headless/chats.ts'
import { found, groupsOf, managementOf } from '../headless/groups.ts'
import { PATIENCE } from './screen.ts'
import { seat, writeFirst } from './two-people.ts'

it('sends an invitation to somebody, who asks for the group and is let in', async () => {
  const net = await openNetwork()
  const [alice, carol] = [await seat(net, onTestFinished), await seat(net, onTestFinished)]
  await writeFirst(net, alice.account, carol.account.did, 'hello')
  const { desk } = await signedIn(net)
  const group = await found(desk, 'group')
  const { groupId } = group
  await managementOf(group, 'group').add(alice.account.did)
  await groupsOf(desk).services.normal.updateGroupMeta(groupId, { confirmJoin: true })
  await groupsOf(desk).services.invites.loadGroupInvite({
    groupId,
    selfDid: desk.data().accountDid,
    privacy: false,
    name: '',
  })

  const { page } = alice
  group.write('welcome')
  await page.getByRole('button', { name: /Friends/ }).click()
  await page.locator('.message', { hasText: 'welcome' }).waitFor()
  await page.locator('.chat-header button[aria-expanded]').last().click()
  await page.locator('[data-group-info-row=invite]').click()
  const invite = page.getByTestId('group-invite')
  await invite.getByRole('img').waitFor()
  const link = `quorl://group/${groupId}?count=2#1`
  expect(readCode(await page.screenshot())).toBe(link)

  const file = join(alice.desk.desktop.home, 'code.png')
  await invite.locator('footer button').first().click()
  await giveFile(alice.desk.desktop, file)
  await expect.poll(() => readCode(readFileSync(file)), PATIENCE).toBe(link)

  await invite.locator('footer button').last().click()
  await page.getByRole('checkbox').filter({ hasNotText: 'Friends' }).first().click()
  await page.getByRole('dialog').locator('footer button').last().click()
  await invite.waitFor()
  await page.keyboard.press('Escape')

  await carol.openChat()
  await carol.page.getByRole('button', { name: '加入群聊' }).click()
  await carol.page.getByRole('textbox', { name: /留言/ }).fill('It is me')
  await carol.page.getByRole('button', { name: '申请加入' }).click()
  await carol.page.getByText('申请已提交').waitFor()
  const applications = await groupsOf(desk).services.normal.listGroupApplications(groupId)
  expect(applications).toMatchObject([{ memo: 'It is me' }])
  await groupsOf(desk).resolveApplication(groupId, carol.account.did, true)
  await carol.page.getByRole('dialog').waitFor({ state: 'detached' })
  await carol.page.locator('.chat-header', { hasText: 'Friends' }).waitFor()
  await carol.write('thank you')
  await eventually(() => expect(group.texts()).toContain('thank you'))
}, 240_000)
