import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { giveFile } from '../../tools/desktop/file-dialog.ts'
import { eventually, openNetwork, signedIn } from '../headless/chats.ts'
import { groupsOf, memberOf } from '../headless/groups.ts'
import { seat } from './two-people.ts'

it('makes a group with a picture from the disk, in which others answer', async () => {
  const net = await openNetwork()
  const { page, account, desk, ...alice } = await seat(net, onTestFinished)
  const [bob, carol] = [await signedIn(net), await signedIn(net)]
  net.phone.addContact(account, bob.did, 'Bob')
  net.phone.addContact(account, carol.did, 'Carol')
  const file = join(desk.desktop.home, 'photo.png')
  const photo = sharp({ create: { width: 90, height: 60, channels: 3, background: 'red' } })
  writeFileSync(file, await photo.png().toBuffer())

  await page.getByRole('button', { name: '新建聊天' }).click()
  await page.getByRole('menuitem', { name: '新建群组' }).click()
  for (const name of ['Bob', 'Carol']) await page.getByRole('checkbox', { name }).click()
  await page.getByRole('button', { name: '下一步' }).click()
  await page.getByRole('textbox', { name: '群名称' }).fill('周末')
  await page.getByRole('button', { name: '点击设置群头像' }).click()
  await page.getByRole('menuitem', { name: '本地上传' }).click()
  await giveFile(desk.desktop, file)
  const preview = page.locator('.group-avatar-frame img[src*="/draft/"]')
  expect(await preview.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0)
  await page.getByRole('button', { name: '创建', exact: true }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  const [made] = [...net.state.groups.keys()]
  const member = memberOf(bob.desk, made)
  for (const person of [bob, carol]) {
    await eventually(() => expect(memberOf(person.desk, made).name()).toBe('周末'))
    await eventually(() => expect(groupsOf(person.desk).facts.getAvatarRef(made)).toBeDefined())
  }
  await member.canWrite()
  member.write('hello')
  await page.locator('.message', { hasText: 'hello' }).waitFor()
  await alice.write('welcome')
  await member.shows('hello', 'welcome')
}, 180_000)
