/*
 * Checks the contact, invitation and link cards in a real page, by what a user can read and press.
 * Each test opens a chat with its own messages through open, and finds a bubble by the message's
 * place in that list. Addresses that would be opened are read from the page's fake program, so no
 * outside page has to load.
 */
import { expect, it, onTestFinished } from 'vitest'
import type { GroupInviteBody } from '../../bridge/chat/index.ts'
import { browserForTests } from '../testing/browser-for-tests.ts'
import { fakeMessage } from '../testing/fake-chat.ts'
import { openChat } from '../testing/open-chat.ts'
import { ACCOUNT } from '../testing/open-page.ts'

const browser = browserForTests()

/**
 * The index becomes the message id, overriding one that is passed in, because bubble(index) looks
 * for exactly that id.
 */
async function open(...messages: Parameters<typeof fakeMessage>[0][]) {
  const page = await browser.open('least', { account: ACCOUNT })
  onTestFinished(() => page.close())
  await openChat(
    page,
    messages.map((message, index) => fakeMessage({ ...message, id: String(index) })),
  )
  const bubble = (index: number) => page.locator(`[data-message-id="${index}"] .bubble`)
  // Runs inside the page, so it has to be called again after each press to see new links.
  return { page, bubble, opened: () => page.evaluate(() => program.chat.openedLinks) }
}

/**
 * A memberCount of 0 also empties the name, which gives the card of a group about which nothing is
 * known.
 */
const invite = (state: GroupInviteBody['state'], memberCount = 3): GroupInviteBody => ({
  kind: 'group-invite',
  name: memberCount > 0 ? '徒步' : '',
  groupId: 'ab'.repeat(16),
  privacy: false,
  memberCount,
  state,
  expired: state === 'expired',
})

it('shows who is on a contact card', async () => {
  const { page, bubble } = await open({
    body: { kind: 'contact', did: 'did:vq:1', name: '韩梅梅', avatarUrl: 'file:///missing.png' },
  })
  // The picture's file does not exist, so the letter H, from the sound of the name's first
  // character, stands in its place.
  await expect.poll(() => bubble(0).innerText()).toMatch(/^H\s+韩梅梅\s+名片\s+查看$/)
  await bubble(0).getByRole('button', { name: '查看' }).click()
  const details = page.getByRole('alertdialog', { name: '韩梅梅' })
  expect(await details.textContent()).toContain('did:vq:1')
  await page.keyboard.press('Escape')
  expect(await details.count()).toBe(0)
})

it('lets an invitation of somebody else be taken, and again while its owner has not answered', async () => {
  const { page, bubble } = await open(
    { body: invite('open') },
    { body: invite('pending', 0) },
    { body: invite('open'), fromMe: true },
  )
  const notes = page.locator('.identity-note')
  // Only the user's own invitation has the note. The other two have one button each, which is why
  // each name below is counted once.
  expect(await notes.allTextContents()).toEqual(['已发送邀请 · 等待加入'])
  expect(await bubble(1).innerText()).toMatch(/^群聊\s+群聊邀请\s/)
  for (const name of ['加入群聊', '待群主确认']) {
    expect(await page.getByRole('button', { name }).count()).toBe(1)
  }
})

it('opens the address that a text is about', async () => {
  const url = 'https://www.example.org/a'
  const linkPreview = { url, title: 'Example', description: 'All about it' }
  // In order: an address alone with spaces around it, a text with two addresses and a preview for
  // one of them, the same kind of text without a preview, and an own message that failed to be
  // sent.
  const { bubble, opened } = await open(
    { text: ` ${url} ` },
    { text: `see ${url} or https://other.example`, linkPreview },
    { text: `see ${url}` },
    { text: url, fromMe: true, status: 'failed' },
  )
  await bubble(0).getByRole('button').dblclick() // opens one page
  await bubble(1).getByRole('button', { name: /^see/ }).click()
  expect(await bubble(1).locator('.link-preview').innerText()).toMatch(
    /^Example\s+All about it\s+example.org$/,
  )
  await bubble(1).locator('.link-preview').click()
  // One from the double click, one from the text and one from its preview. The second address in
  // that text is never opened, as the preview names the first.
  expect(await opened()).toEqual([url, url, url])
  expect(await bubble(2).getByRole('button').count()).toBe(0)
  // A failed message offers only the button about its failure, so pressing the address cannot be
  // mistaken for it.
  expect(await bubble(3).getByRole('button').allTextContents()).toEqual(['发送失败'])
})

it('folds a very long text in place of its card', async () => {
  const url = 'https://example.org/'
  const { bubble } = await open({
    text: `${url} ${'خx '.repeat(27_000)}`,
    linkPreview: { url, title: 'Example' },
  })
  await bubble(0).getByRole('button', { name: '展开' }).waitFor()
  expect(await bubble(0).locator('.link-preview').count()).toBe(0)
})
