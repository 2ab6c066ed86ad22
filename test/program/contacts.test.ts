/*
 * Two programs sign in on one network, and the first finds the second by username, saves it as a
 * contact with a remark and opens a chat from there. The message is then checked in the second
 * program, first as an unread count and then as text.
 */
import { startServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

it('finds somebody by username, adds them with a remark, and writes to them', {
  timeout: 300_000,
}, async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const [{ page, ...alice }, bob] = await Promise.all([
    seat(net, onTestFinished),
    seat(net, onTestFinished),
  ])
  // The username has to be known to the network before the search below. Nickname and remark
  // differ, so the page can be checked for each.
  net.phone.present(bob.account, { username: 'bobby42', nickname: 'Bob' })

  await page.getByRole('button', { name: '联系人' }).click()
  await page.getByText('还没有联系人').waitFor()
  await page.getByRole('button', { name: '新建联系人' }).click()
  await page.getByRole('textbox', { name: '搜索 DID / 用户名' }).fill('bobby42')
  await page.getByRole('button', { name: /bobby42/ }).waitFor()
  await page.getByRole('button', { name: /bobby42/ }).click()
  await page.getByRole('button', { name: '添加为联系人' }).click()
  await page.getByRole('textbox', { name: '备注名（可选）' }).fill('Bobby')
  // Without `exact`, the name would also match longer ones that contain it, such as 添加为联系人.
  await page.getByRole('button', { name: '添加', exact: true }).click()
  const contact = page.getByRole('group', { name: '联系人' }).getByRole('button', { name: 'Bobby' })
  await contact.waitFor()
  // The nickname must still be shown beside the remark; `exact` keeps `Bobby` from passing for
  // `Bob`.
  await page.getByRole('group', { name: '昵称' }).getByText('Bob', { exact: true }).waitFor()

  await page.getByRole('button', { name: '发消息' }).click()
  await alice.write('hello')
  await expect.poll(bob.unread, PATIENCE).toBe(1)
  await bob.openChat()
  expect(await bob.lines()).toEqual([['hello', 'theirs']])
})
