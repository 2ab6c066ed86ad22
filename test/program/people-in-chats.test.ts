import sharp from 'sharp'
import { describe, expect, it, onTestFinished } from 'vitest'
import { PATIENCE } from './screen.ts'
import { aliceAndBob } from './two-people.ts'

describe('a chat with a stranger', { timeout: 300_000 }, () => {
  it('offers them as a contact, and knows them after a restart without network', async () => {
    const picture = { width: 96, height: 96, channels: 3, background: 'teal' } as const
    const avatar = await sharp({ create: picture }).png().toBuffer()
    const { net, alice, bob } = await aliceAndBob(onTestFinished, {
      username: 'alice77',
      nickname: 'Alice',
      avatar,
      seen: 'online',
    })
    net.phone.addContact(alice.account, bob.account.did)
    const { page } = bob
    const header = page.locator('.chat-header-lines > *')
    await bob.openChat()
    await page.getByRole('button', { name: '添加「@alice77」为联系人' }).click()
    await page.getByRole('button', { name: '添加为联系人' }).click()
    await page.getByRole('textbox', { name: '备注名（可选）' }).fill('Lissy')
    await page.getByRole('button', { name: '添加', exact: true }).click()
    await page.getByText('已添加到联系人').waitFor()
    await page.keyboard.type('hi')
    expect(await bob.composer.inputValue()).toBe('hi')
    await expect.poll(() => header.allInnerTexts(), PATIENCE).toEqual(['Lissy', '在线'])
    await page.getByRole('button', { name: /^添加「/ }).waitFor({ state: 'detached' })

    await page.getByRole('button', { name: 'Lissy', exact: true }).click()
    await page.getByRole('dialog').getByRole('button', { name: '复制 DID' }).click()
    await page.getByText('DID 已复制').waitFor()
    await bob.composer.fill('')
    await bob.composer.press('Control+V')
    await expect.poll(() => bob.composer.inputValue(), PATIENCE).toBe(alice.account.did.slice(7))

    await bob.kill()
    await net.close()
    const { page: later, ...again } = await bob.desk.start()
    await again.openChat()
    await again.write('anybody?')
    expect((await again.lines()).at(-1)).toEqual(['anybody?', 'sending'])
    const shown = later.getByRole('button', { name: 'Lissy', exact: true }).locator('img')
    await expect
      .poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth), PATIENCE)
      .toBe(96)
  })

  it('drops the offer for good, and gives way to the profile while they are blocked', async () => {
    const { net, alice, bob } = await aliceAndBob(onTestFinished)
    const offer = (page = bob.page) => page.getByRole('button', { name: /^添加「/ })
    await bob.openChat()
    await offer().waitFor()
    await bob.page.getByRole('button', { name: '关闭', exact: true }).click()
    await offer().waitFor({ state: 'detached' })
    await bob.kill()
    const again = await bob.desk.start()
    await again.openChat()

    net.phone.block(bob.account, alice.account.did)
    const profile = again.page.getByRole('region', { name: '个人资料' })
    await profile.getByText('已屏蔽').waitFor()
    expect(await profile.getByRole('button').allTextContents()).toEqual(['解除屏蔽'])
    expect(await again.composer.count()).toBe(0)
    net.phone.unblock(bob.account, alice.account.did)
    await profile.waitFor({ state: 'detached' })
    await again.write('back')
    await expect.poll(alice.unread, PATIENCE).toBe(1)
    expect(await offer(again.page).count()).toBe(0)
  })
})
