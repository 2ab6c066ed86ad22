import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { ChatMessageView } from '../../../bridge/chat/index.ts'
import { browserForTests } from '../../testing/browser-for-tests.ts'
import { fakeMessage } from '../../testing/fake-chat.ts'

const browser = browserForTests({ entry: join(import.meta.dirname, 'testing/page.tsx') })

async function open(group: RegExp, messages?: readonly ChatMessageView[]) {
  const complaints: string[] = []
  const page = await browser.open('usual', {}, (line) => complaints.push(line))
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  const id = group.source.includes('徒步') ? '4' : '5'
  if (messages) {
    await page.evaluate(([id, messages]) => void program.chat.histories.set(id, { messages }), [
      id,
      messages,
    ] as const)
  }
  await page.getByRole('button', { name: group }).click()
  await page.locator('.message').first().waitFor()
  return {
    page,
    sent: () => page.evaluate((id) => program.chat.thread(id).commands, id),
    input: page.getByRole('textbox', { name: '输入消息' }),
  }
}

it('names the author from whose picture the menu was asked for, and lets the owner remove them', async () => {
  const { page, input, sent } = await open(/匿名树洞/)
  const author = page.getByRole('button', { name: 'k3f7a' }).first()
  await author.click({ button: 'right' })
  await expect.poll(() => input.inputValue()).toBe('@k3f7a ')
  await expect.poll(async () => (await sent()).at(-1)).toMatchObject({ action: 'set-group-text' })
  await author.click()
  await page.getByText(/^remove sender/).waitFor()

  await page.evaluate(() => {
    const { header } = program.groups.view('5')
    program.groups.change('5', { header: { ...header, role: 'member' } })
  })
  await expect.poll(() => author.count()).toBe(0)
})

it('looks for nobody to name where nothing can be written any more', async () => {
  const { page, input } = await open(/匿名树洞/)
  const author = page.getByRole('button', { name: 'k3f7a' }).first()
  await author.click({ button: 'right' })
  await expect.poll(() => input.inputValue()).toBe('@k3f7a ')
  await page.evaluate(() => {
    program.groups.change('5', { sendPermission: { allowed: false, reason: 'not-member' } })
  })
  await page.getByText('你已被移出').waitFor()
  await author.click({ button: 'right' })
  expect(await page.evaluate(() => program.groups.asked)).toHaveLength(1)
})

it('offers somebody by the name that came in while the list is open', async () => {
  const { page, input } = await open(/徒步/)
  const people = (name: string) =>
    page.evaluate((name) => {
      const { people } = program.groups
      program.groups.people = people.slice(0, 1).map((one) => ({ ...one, name }))
      program.groups.change('4', {})
    }, name)
  await people('did:vq:00…11')
  await input.pressSequentially('@')
  await page.getByRole('option', { name: 'did:vq:00…11' }).waitFor()
  await people('Ada')
  await page.getByRole('option', { name: 'Ada' }).click()
  expect(await input.inputValue()).toBe('@Ada ')
})

it('asks once for each key who could be named', async () => {
  const { page, input, sent } = await open(/徒步/)
  for (const text of ['@', '@L', '@Li']) {
    await input.press(text.slice(-1))
    await expect.poll(async () => (await sent()).at(-1)).toMatchObject({ text })
    await page.getByRole('option').first().waitFor()
  }
  expect(await page.evaluate(() => program.groups.asked)).toEqual(['', 'L', 'Li'])
})

it('marks a message also by a click on who wrote it', async () => {
  const messages = ['0', '2'].map((id) => fakeMessage({ id, actions: ['select'] }))
  const { page } = await open(/徒步/, messages)
  await page.locator('.bubble').first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: '选择' }).click()
  const { x, y } = (await page.locator('.author-avatar').last().boundingBox()) ?? { x: 0, y: 0 }
  await page.mouse.click(x + 9, y + 9)
  await page.getByText('已选 2').waitFor()
})

it('writes nothing where the group does not allow it, and keeps a text while the key is on its way', async () => {
  const { page, input, sent } = await open(/徒步/)
  const allow = (reason: 'key-recovering' | 'dissolved') =>
    page.evaluate(
      (reason) => program.groups.change('4', { sendPermission: { allowed: false, reason } }),
      reason,
    )
  await allow('key-recovering')
  await input.fill('later')
  await input.press('Enter')
  expect(await input.inputValue()).toBe('later')
  expect((await sent()).map(({ action }) => action)).toEqual(['set-text'])
  await allow('dissolved')
  await page.getByText('群已解散').waitFor()
  expect(await input.count()).toBe(0)
})

it('leads from what was shared to its message, or says that it is gone', async () => {
  const { page, sent } = await open(/徒步/)
  const opener = page.getByRole('button', { name: 'Shared' })
  const dialog = page.getByRole('dialog', { name: 'Media & Files' })
  async function locate(): Promise<void> {
    await page.getByRole('button', { name: 'trail-map.pdf' }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Go to message' }).click()
  }
  await opener.click()
  await dialog.getByRole('tab', { name: 'Files' }).click()
  await locate()
  await page.getByText('This message no longer exists').waitFor()

  await page.evaluate(() => {
    program.groups.located = 'm3'
  })
  await locate()
  await expect.poll(() => dialog.count()).toBe(0)
  expect((await sent()).at(-1)).toEqual({
    action: 'focus-message',
    messageId: 'm3',
    reason: 'media',
  })

  await opener.click()
  await dialog.getByRole('button', { name: 'Photo' }).first().click()
  const viewer = page.locator('dialog .media-viewer')
  await viewer.waitFor()
  await page.keyboard.press('ArrowRight')
  await expect
    .poll(async () => (await sent()).at(-1))
    .toEqual({ action: 'preview', assetId: 'm1/0' })
  await page.evaluate(() => {
    const viewer = { status: 'thumbnail', assetId: 'm1/0' } as const
    program.chat.thread('4').change({ viewer })
  })
  await viewer.getByText('2 / 10').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(async () => (await sent()).at(-1)).toEqual({ action: 'close-viewer' })
  expect(await viewer.count()).toBe(0)
  await page.evaluate(() => program.chat.thread('4').change({ viewer: { status: 'closed' } }))
  await page.keyboard.press('Escape')
  await expect.poll(() => dialog.count()).toBe(0)
  expect(await opener.evaluate((button) => button === document.activeElement)).toBe(true)
})
