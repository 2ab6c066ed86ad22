/*
 * Alice uses the real program through its page, while Bob runs without a window and is driven
 * through his core and his groups. What she does on the page is checked on his side, and what he
 * sends is awaited on hers. In both tests a name known in one place must not travel to another:
 * the sender's into a privacy group, or a private remark into a message.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { frameInviteCard, parseMedia } from '@quorl/app-core/domains/message'
import { parseMention } from '@quorl/app-core/domains/message/chat/wire'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import { eventually, openNetwork, signedIn } from '../headless/chats.ts'
import { found, groupsOf, managementOf } from '../headless/groups.ts'
import { dropOnChat } from './dropping.ts'
import { PATIENCE } from './screen.ts'
import { seat } from './two-people.ts'

it('takes a picture and its caption from a chat into a privacy group, but no name', async () => {
  const net = await openNetwork()
  const { page, desk, account, ...alice } = await seat(net, onTestFinished)
  const bob = await signedIn(net)
  const { messages } = bob.desk.core()
  const group = await found(bob.desk, 'privacy')
  const { groupId: gid } = group
  const { invites } = groupsOf(bob.desk).services
  const about = { groupId: gid, selfDid: bob.did, privacy: true, name: 'Friends' }
  const { ver, link } = await invites.loadGroupInvite(about)
  const card = frameInviteCard({ gid, ver, link, name: 'Friends', count: 1 })
  // The card goes out as an ordinary message, which also gives Alice the chat that the picture is
  // dropped on.
  messages.sendMessage(messages.addConversation(account.did), card)

  await alice.openChat()
  const path = join(desk.desktop.home, 'photo.jpg')
  // The width of 900 is what the viewer is measured against at the end.
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: 'red' } })
  writeFileSync(path, await photo.jpeg().toBuffer())
  await dropOnChat(page, path)
  await page.getByRole('textbox', { name: '添加说明' }).fill('The beach')
  await page.getByRole('dialog').getByRole('button', { name: '发送' }).click()
  await page.locator('.message img[alt="已送达"]').waitFor()
  await page.getByRole('button', { name: '加入群聊' }).click()
  await page.getByRole('dialog').getByRole('button', { name: '加入群聊' }).click()
  await page.locator('.chat-header', { hasText: 'Friends' }).waitFor()

  // Until the picture is forwarded, the caption singles out the chat with Bob; afterwards the
  // group's messages hold it too, so the group is then found by name.
  await page.locator('.conversation-row', { hasText: 'The beach' }).click()
  await page.locator('.message .media-tile').click({ button: 'right' })
  await page.getByRole('menuitem', { name: '转发' }).click()
  await page.getByRole('checkbox', { name: 'Friends' }).click()
  await page.getByRole('dialog').getByRole('button', { name: '转发', exact: true }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // Read from Bob's copy of the group, where the forwarded picture is the first text anybody has
  // sent.
  await eventually(() => expect(parseMedia(group.texts()[0])?.caption).toBe('The beach'))

  await page.locator('.conversation-row', { hasText: 'Friends' }).click()
  await page.locator('.message', { hasText: 'The beach' }).locator('.media-tile').click()
  const viewer = page.locator('.media-viewer')
  // The viewer must name the sender by the pseudonym that Bob sees. If his row has none, the
  // fallback is a text that the viewer does not show, so the wait fails.
  await viewer.getByText(group.rows().at(-1)?.pseudonym ?? 'nobody').waitFor()
  const picture = viewer.locator('.viewer-canvas img')
  // `naturalWidth` is 0 until the image has loaded and then gives the file's own width, whatever
  // its size on the page. A smaller preview would therefore not pass for the full picture.
  const width = () => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)
  await expect.poll(width, PATIENCE).toBe(900)
}, 180_000)

it("shows a member's new remark wherever the open group names them, and to nobody else", async () => {
  const net = await openNetwork()
  const { page, account, composer } = await seat(net, onTestFinished)
  const { desk, did, phone } = await signedIn(net)
  net.phone.present(phone, { nickname: 'Bob' })
  net.phone.addContact(account, did)
  const group = await found(desk, 'group')
  await managementOf(group, 'group').add(account.did)
  await eventually(() => expect(group.notices()).toHaveLength(2)) // or it would stand below the text
  group.write('hello')
  await page.locator('.conversation-row', { hasText: 'Bob：hello' }).click()

  await page.getByRole('button', { name: 'Bob', exact: true }).click()
  await page.getByRole('button', { name: '编辑备注名' }).click()
  await page.getByRole('dialog').getByRole('textbox').fill('Grumpy')
  await page.keyboard.press('Enter')
  // Bob's message is unchanged; only the name before it has to follow the remark, in the list and
  // in the open chat.
  await page.locator('.conversation-row', { hasText: 'Grumpy：hello' }).waitFor()
  await page.locator('.author-name', { hasText: 'Grumpy' }).waitFor()
  await page.keyboard.press('Escape')

  // Typed key by key, in lower case, so that the suggestions open and find the remark `Grumpy`.
  await composer.pressSequentially('@gru')
  await page.getByRole('option', { name: 'Grumpy' }).click()
  await composer.press('Enter')
  // Alice picked `Grumpy`, but the text that reaches Bob must carry his nickname. Until it
  // arrives, his last text is still `hello`, so the check is repeated.
  await eventually(() => expect(parseMention(group.texts().at(-1) ?? '')?.text).toBe('@Bob '))
}, 180_000)
