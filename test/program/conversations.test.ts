/*
 * Bob's program is killed and started again on the same desk after he has changed a conversation,
 * so what he did must come back from disk. Alice's next message then shows what a new message
 * alters. The first half hides the chat, which keeps its messages and marks; the second deletes
 * it, which keeps neither.
 */
import { expect, it, onTestFinished } from 'vitest'
import { keyboardOf } from '../../src/renderer/testing/keyboard.ts'
import type { Running } from './desk.ts'
import { PATIENCE } from './screen.ts'
import { aliceAndBob } from './two-people.ts'

/** The only row of the list: its marks, and how many messages are unread. */
const rowOf = async ({ conversation, unread }: Running) => [
  ...(await conversation
    .locator('img[alt]:not([alt=""])')
    .evaluateAll((marks) => marks.map((mark) => mark.getAttribute('alt')))),
  await unread(),
]

const isEmpty = ({ page }: Running) => page.getByText('还没有聊天').waitFor()

it('keeps what the user has done with a conversation, until there is something new in it', async () => {
  const { alice, bob } = await aliceAndBob(onTestFinished)
  await alice.openChat()
  await expect.poll(bob.unread, PATIENCE).toBe(1)

  // By mouse.
  for (const entry of ['置顶', '免打扰', '标记已读', '隐藏会话']) {
    // The menu closes with each choice, so it is opened anew for each entry. Hiding comes last, as
    // it removes the row that the others need.
    await bob.conversation.click({ button: 'right' })
    await bob.page.getByRole('menuitem', { name: entry, exact: true }).click()
  }
  await isEmpty(bob)
  await bob.kill()
  const second = await bob.desk.start()
  await isEmpty(second)
  await alice.write('again')
  // Pinning and muting outlast both the hiding and the restart. The count is 1, not 2, because
  // `hello` had been marked as read.
  await expect.poll(() => rowOf(second), PATIENCE).toEqual(['免打扰', '置顶', 1])
  await second.openChat()
  expect(await second.lines()).toEqual([
    ['hello', 'theirs'],
    ['again', 'theirs'],
  ])

  // By keyboard, while the chat is open.
  const { press } = keyboardOf(second.page)
  // The number of stops between the composer and the row is not fixed here, so focus walks
  // backwards until the row has it.
  await expect
    .poll(async () => {
      await press('Shift+Tab')
      return second.conversation.evaluate((row) => row === document.activeElement)
    }, PATIENCE)
    .toBe(true)
  // These keys act on the focused row: they open its menu, go to the last entry and choose it.
  await press('Shift+F10', 'End', 'Enter')
  await second.page.getByRole('alertdialog', { name: '删除会话' }).waitFor()
  await press('Tab', 'Enter')
  await isEmpty(second)
  expect(await second.page.getByTestId('desktop-toast').count()).toBe(0)
  await second.kill()
  const third = await bob.desk.start()
  await isEmpty(third)
  await alice.write('and again')
  await expect.poll(third.unread, PATIENCE).toBe(1)
  await third.openChat()
  // After hiding, `hello` was still there; after deleting, only what came later may be.
  expect(await third.lines()).toEqual([['and again', 'theirs']])
}, 300_000)
