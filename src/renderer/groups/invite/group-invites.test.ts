/*
 * Checks joining and inviting in two ways. Some tests drive a real page by keyboard and pointer,
 * with a fake bridge whose commands they read back and whose states they publish. Others call the
 * invite controller directly, where timing or the log matters and no page is needed. The page
 * tests also follow the focus, which has to return to where a dialog was opened.
 */
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { GroupJoinState } from '../../../bridge/groups/index.ts'
import { browserForTests } from '../../testing/browser-for-tests.ts'
import { fakeMessage } from '../../testing/fake-chat.ts'
import { fakeGroupInvites } from '../../testing/fake-group-invites.ts'
import { keyboardOf } from '../../testing/keyboard.ts'
import { openChat } from '../../testing/open-chat.ts'
import { openGroupPanel } from '../../testing/open-group-panel.ts'
import { ACCOUNT } from '../../testing/open-page.ts'
import { createGroupInvite } from './group-invite.ts'

const browser = browserForTests()

async function open(locale = 'zh-CN'): Promise<Page> {
  const complaints: string[] = []
  const user = { locale, account: ACCOUNT }
  const page = await browser.open('least', user, (line) => complaints.push(line))
  // The page is closed before the complaints are compared, so that whatever it reports up to its
  // end counts too. Any line at all fails the test, even if its own expectations held.
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  return page
}

/**
 * Takes the commands out of the page's list while reading them, so each call returns just those
 * since the last one.
 */
const sent = (page: Page) => page.evaluate(() => program.groupInvites.commands.splice(0))

// The two rows describe the same gestures in mirrored layouts. In Arabic the left arrow goes
// forward, and 0.2 of the width from the left is 0.8 from where the line begins.
it.each([
  ['en-US', 'ArrowRight', 0.8],
  ['ar', 'ArrowLeft', 0.2],
])('lets the owner choose how long a link holds: %s', async (locale, forward, place) => {
  const page = await open(locale)
  const { press } = keyboardOf(page)
  await page.getByRole('button', { name: /徒步/ }).click()
  await page.locator('.chat-header button').last().click()
  const row = page.locator('[data-group-info-row=invite]')
  await row.click()
  await page.locator('.group-invite-management button').first().click()
  const slider = page.getByRole('slider')
  const value = () => slider.getAttribute('aria-valuenow')
  // Each press adds one day, so two of them reach 8 from a draft of 6.
  await press(forward, forward)
  expect(await value()).toBe('8')
  // End goes to the link without an end, ArrowDown from there to 30 days, and PageUp means nothing
  // to the slider, so 30 stays.
  await press('End', 'ArrowDown', 'PageUp')
  expect(await value()).toBe('30')

  const track = await page.locator('.expiry-track').boundingBox()
  if (!track) throw new Error('there is no track')
  const { x, y, width } = track
  // The middle is 0.5 from either side, which is the stop for 14 days in both directions.
  await page.mouse.move(x + width / 2, y)
  await page.mouse.down()
  expect(await value()).toBe('14')
  // The pointer leaves the track by 100 pixels, yet the drag goes on because the surface has
  // captured it. The place 0.8 lies past the last day at 0.75 but before 0.875, so it still means
  // 30 days.
  await page.mouse.move(x + width * place, y + 100)
  await page.mouse.up()
  expect(await value()).toBe('30')

  // Drops the commands of the keys and the drag, so that the comparison below sees only the tick
  // and the save.
  await sent(page)
  await page.locator('.expiry-ticks button').last().click()
  await page.locator('.invite-expiry footer button').last().click()
  expect(await sent(page)).toEqual([
    { action: 'set-expiry-draft', expiry: { kind: 'permanent' } },
    { action: 'save-expiry' },
  ])
  await press('Escape')
  await page.getByTestId('group-invite').waitFor()
  await press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await row.evaluate((element) => element === document.activeElement)).toBe(true)
})

it('leads back to where an invitation was opened, also from its dialog for other chats', async () => {
  const page = await open()
  const { press } = keyboardOf(page)
  const { row } = await openGroupPanel(page)
  await row('invite').press('Enter')
  await page.locator('.group-invite footer button').last().press('Enter')
  await page.locator('.forward-modal').waitFor()
  await press('Escape')
  await page.getByTestId('group-invite').waitFor()
  await press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await row('invite').evaluate((element) => element === document.activeElement)).toBe(true)
})

it('saves how long a link holds although the choice has only just been made', async () => {
  const session = { account: ACCOUNT, generation: 1 }
  // `change` publishes a state, and `commands` collects what reaches the fake in the end.
  const { open, commands, change } = fakeGroupInvites(session)
  const current = { kind: 'days', days: 6, expiresAt: Date.now() } as const
  change({ expiryEditor: { status: 'editing', current, draft: current } })
  const control = createGroupInvite({
    async open(scope) {
      const opened = await open.invite(scope)
      if (!opened.ok) return opened
      const { execute, ...handle } = opened.value
      // Holds each command back by one microtask before the fake sees it. Without this delay a
      // save that did not wait for the choice could still arrive in the right order, and the test
      // would prove nothing.
      const later: typeof execute = async (input) => {
        await Promise.resolve()
        return execute(input)
      }
      return { ok: true, value: { ...handle, execute: later } }
    },
    scope: { session, conversationId: '4' },
    labels: { qrSaved: '', saveFailed: '' },
    onClose() {},
    onError() {},
  })
  onTestFinished(control.close)
  // The flow opens asynchronously, so the state has to be there before anything is chosen.
  await vi.waitFor(() => expect(control.view.get().data).toBeDefined())

  const expiry = { kind: 'permanent' } as const
  // Deliberately not awaited: the save has to follow in the same turn, while the choice is still
  // on its way.
  void control.choose(expiry)
  control.saveExpiry()
  await vi.waitFor(() =>
    expect(commands).toEqual([{ action: 'set-expiry-draft', expiry }, { action: 'save-expiry' }]),
  )
})

it('tells the log in its own words why an invitation cannot be shown', async () => {
  // Replaces the output as well as recording it. The spy sits on the global console, so it is
  // restored when the test ends.
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const onClose = vi.fn()
  createGroupInvite({
    open: async () => ({ ok: false, error: { code: 'ERR_NOT_MEMBER' } }),
    scope: { session: { account: 'did:vq:alice', generation: 1 }, conversationId: '1' },
    labels: { qrSaved: '', saveFailed: '' },
    onClose,
    onError() {},
  })
  await vi.waitFor(() => expect(onClose).toHaveBeenCalled())
  // The main process records no other line.
  expect(warn.mock.calls).toEqual([['[desktop-group-invite] open_failed ERR_NOT_MEMBER']])
})

it('asks for a group with a message, and can be left only when the answer is there', async () => {
  const page = await open()
  const card = {
    kind: 'group-invite',
    name: '周末徒步',
    privacy: false,
    memberCount: 12,
    state: 'open',
    expired: false,
  } as const
  await openChat(page, [fakeMessage({ id: '1', body: card })])
  const { press, focused } = keyboardOf(page)
  // The function runs in the page and cannot see variables of the test, which is why the state is
  // handed over as an argument.
  const show = (state: GroupJoinState) =>
    page.evaluate((state) => program.groupInvites.joining.publish(state), state)
  const dialog = page.getByRole('dialog')
  await page.getByRole('button', { name: '加入群聊' }).click()

  const field = dialog.getByRole('textbox')
  // Two characters repeated 30 times make 60, of which the field keeps 40.
  await field.fill('你好'.repeat(30))
  expect(await field.inputValue()).toHaveLength(40)
  await field.press('Enter')
  // Typing has already sent commands of its own, so only the last one is compared.
  expect((await sent(page)).at(-1)).toEqual({ action: 'apply' })
  const preview = { kind: 'group', name: '周末徒步', mode: 'apply' } as const
  await show({ phase: 'submitting', preview, requestId: '1' })
  await press('Escape')
  // Forced, since Playwright would otherwise wait for a button that may be disabled while the
  // request runs.
  await dialog.getByRole('button', { name: '关闭' }).click({ force: true })
  expect(await dialog.count()).toBe(1)

  await show({ phase: 'failed', preview, error: { code: 'ERR_GROUP_JOIN_SUBMIT' } })
  await page.getByText('操作失败').waitFor()
  expect(await field.inputValue()).toHaveLength(40)
  await dialog.getByRole('button', { name: '重试' }).click()
  // Exactly one command: the message is not sent again with the retry.
  expect(await sent(page)).toEqual([{ action: 'retry' }])
  await show({ phase: 'full', preview })
  await dialog.getByText('群人数已满').waitFor()
  await press('Escape')
  await dialog.waitFor({ state: 'detached' })
  // The dialog for a full group is a separate one, and the focus still finds its way back to the
  // button on the card.
  expect(await focused()).toBe('加入群聊')

  await page.getByRole('button', { name: '加入群聊' }).click()
  // Nobody has written there yet, so that it is not in the list.
  await show({ phase: 'open-conversation', conversationId: 'new', reason: 'joined' })
  await page.locator('.chat-header').getByText('名成员').waitFor()
})
