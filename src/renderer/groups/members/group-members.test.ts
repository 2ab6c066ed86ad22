/*
 * Drives the screens for a group's members in a browser page, against a fake bridge. `open` brings
 * up the group's chat and a screen, and returns the helpers. A test presses what the user would,
 * reads the commands that were sent, and then plays the backend by changing the snapshot or
 * settling an operation. `panel` and `program` in the evaluated functions are globals of the page,
 * not of this module.
 */
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { GroupMembersCommand, GroupMembersSnapshot } from '../../../bridge/groups/index.ts'
import { browserForTests } from '../../testing/browser-for-tests.ts'

const browser = browserForTests({ entry: join(import.meta.dirname, 'testing/page.tsx') })

/** The group's chat is open, and one of the screens that its panel leads to. */
async function open(screen?: Parameters<typeof panel.open>[0], group = /徒步/) {
  const complaints: string[] = []
  const page = await browser.open('usual', { locale: 'en' }, (line) => {
    // Refusals log lines such as `command_failed`, which are expected here; any other line makes
    // the test fail at its end.
    if (!line.includes('_failed')) complaints.push(line) // the page says what was refused
  })
  // Checked after the page has closed, so that nothing it said until then is missed.
  onTestFinished(async () => {
    await page.close()
    expect(complaints).toEqual([])
  })
  await page.getByRole('button', { name: group }).click()
  await page.locator('.message').first().waitFor()
  // The function runs in the page and can't see this scope, so the screen goes in as an argument.
  // Without one, only the chat is open.
  await page.evaluate((screen) => screen && panel.open(screen), screen)

  const sent = (action: GroupMembersCommand['action']) =>
    page.evaluate(
      (action) => program.groupMembers.commands.filter((command) => command.action === action),
      action,
    )
  return {
    page,
    sent,
    heard: () => page.evaluate(() => panel.heard),
    change: (changes: Partial<GroupMembersSnapshot>) =>
      page.evaluate((changes) => program.groupMembers.change(changes), changes),
    // Holds for the commands that follow, until it is called again; without a code they are let
    // through.
    refuse: (code?: `ERR_${string}`) =>
      page.evaluate((code) => {
        program.groupMembers.refuse = () => code
      }, code),
    button: (name: string | RegExp) => page.getByRole('button', { name, exact: true }),
    /** What becomes of the last command that was sent of this kind. */
    settle: (outcome: GroupMembersSnapshot['operations'][string]) =>
      page.evaluate((outcome) => {
        // Read in the page at that moment, so the outcome goes to the newest request. It replaces
        // the whole map and is the only one in it.
        const { lastRequestId, change } = program.groupMembers
        change({ operations: { [lastRequestId]: outcome } })
      }, outcome),
  }
}

it('finds members at Enter, and removes one whom the owner has confirmed', async () => {
  const { page, sent, change, refuse, button } = await open('roster')
  const search = page.getByRole('textbox', { name: 'Search group members' })
  await search.fill('person 1')
  expect(await sent('set-query')).toEqual([])
  await search.press('Enter')
  const rows = page.locator('.group-roster .search-list button')
  await expect.poll(() => rows.count()).toBe(11)
  // Clearing the field brings everybody back without Enter.
  await search.fill('')
  await expect.poll(() => rows.count()).toBe(37)
  await page.getByText('37/500').waitFor()

  // The first row offers no menu, the second one does.
  await rows.first().click({ button: 'right' })
  expect(await page.getByRole('menuitem').count()).toBe(0)
  await rows.nth(1).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Remove' }).press('Enter')
  const question = page.getByRole('alertdialog', { name: 'Remove member?' })
  await question.getByText('Remove 李雷 from the group?').waitFor()

  // A refused confirmation keeps the question open, and the second press goes through. The refused
  // command is recorded as well, which makes two.
  await refuse('ERR_BUSY')
  await question.getByRole('button', { name: 'Remove' }).click()
  await question.getByText('操作失败').waitFor()
  await refuse()
  await question.getByRole('button', { name: 'Remove' }).click()
  await expect.poll(async () => (await sent('confirm-remove')).length).toBe(2)
  await change({ removal: { status: 'closed' } })
  await expect.poll(() => question.count()).toBe(0)
  await page.keyboard.press('Escape')
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  expect(await button('Close').count()).toBe(0)
})

it('keeps the others chosen when only some of the contacts could be added', async () => {
  const { page, sent, settle, button, change } = await open('add')
  for (const name of ['Tom', 'Jerry']) await page.getByRole('checkbox', { name }).click()
  await button('Add').click()
  await expect.poll(async () => (await sent('add-members')).length).toBe(1)
  // Tom came in although the whole failed, so he is locked afterwards and only Jerry is sent next.
  await settle({
    status: 'failed',
    error: { code: 'ERR_GROUP_MEMBERS_UPDATE' },
    addedContactIds: ['contact Tom'],
  })
  // Waits until the failure is shown, since `isDisabled` below looks just once.
  await page.getByText("That didn't work").waitFor()
  expect(await page.getByRole('checkbox', { name: 'Tom' }).isDisabled()).toBe(true)
  await button('Add').click()
  await expect
    .poll(async () => (await sent('add-members')).at(-1))
    .toEqual({ action: 'add-members', contactIds: ['contact Jerry'] })
  // The total doesn't change here: the error code alone makes the dialog treat the group as full.
  await settle({ status: 'failed', error: { code: 'ERR_GROUP_FULL' } })
  await page.getByText('Group is full').waitFor()
  // Additions are for the owner, so the dialog goes with the role.
  await change({ role: 'member' })
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
})

it('decides once on each request, and moves on to the next', async () => {
  const { page, sent, change, refuse, button } = await open('requests')
  const approveTom = button("Approve Tom's request to join")
  // The second press meets a row that is already pending, and sends nothing.
  await approveTom.dblclick()
  await expect.poll(async () => (await sent('approve')).length).toBe(1)
  // One open decision locks the batch too, which could otherwise decide on Tom again.
  expect(
    await page
      .getByTestId('group-requests')
      .getByRole('button', { name: 'Approve all' })
      .isDisabled(),
  ).toBe(true)
  // Plays the backend: Tom's request, the first one, leaves the list.
  const { requests } = await page.evaluate(() => program.groupMembers.view())
  const value = requests?.status === 'ready' ? requests.value.slice(1) : []
  await change({ requests: { status: 'ready', value } })
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  // The focus lands on the same button of the next row, so that the keyboard can go on from there.
  await expect.poll(focused).toMatch(/^Approve 一个/)

  await refuse('ERR_GROUP_FULL')
  await button("Approve Jerry's request to join").click()
  await page.getByText('The group is full. Unable to approve the request.').waitFor()
  expect(await button("Approve Jerry's request to join").isEnabled()).toBe(true)
})

it('dissolves a group once that is confirmed, and lets the user try again', async () => {
  const { page, sent, change, heard, button } = await open('dissolve')
  await button('Disband').dblclick()
  await expect.poll(async () => (await sent('confirm-exit')).length).toBe(1)
  // The confirmation has no outcome yet, and until then the button stays locked.
  expect(await button('Disband').isDisabled()).toBe(true)
  const error = { code: 'ERR_GROUP_MEMBERS_UPDATE' } as const
  await change({ exit: { kind: 'dissolve', status: 'failed', error } })
  await page.getByText("That didn't work").waitFor()
  await button('Disband').click()
  await change({ exit: { kind: 'dissolve', status: 'done' } })
  await expect.poll(heard).toEqual(['exited'])
  // The snapshot still holds a finished dissolution, which doesn't fit a screen for leaving, so
  // that one cancels at once.
  await page.evaluate(() => panel.open('leave'))
  await expect.poll(heard).toEqual(['exited', 'cancel'])
})

it('mutes everybody after a question, and somebody for the time that was pressed', async () => {
  const { page, sent, settle, button } = await open('moderation')
  await page.getByRole('switch', { name: 'Mute All' }).click()
  await button('OK').click()
  await expect.poll(async () => (await sent('confirm-mute-all')).length).toBe(1)
  // Going back is locked while the command has no outcome.
  expect(await button('Back').isDisabled()).toBe(true)
  await settle({ status: 'succeeded' })

  await button('Add to muted').click()
  await page.getByRole('radio', { name: 'Person 1', exact: true }).click()
  await button('Continue').click()
  await button('1 day').click()
  await settle({ status: 'failed', error: { code: 'ERR_GROUP_MEMBERS_UPDATE' } })
  await page.getByText("That didn't work").waitFor()
  // Person 1 is still chosen after the failure, so another time can be pressed right away.
  await button('7 days').click()
  await expect
    .poll(async () => (await sent('mute-members')).at(-1))
    .toEqual({ action: 'mute-members', memberKeys: ['key of Person 1'], duration: '7d' })
  await settle({ status: 'succeeded' })
  await page.getByRole('switch', { name: 'Mute All' }).waitFor()
})

it('asks before the author of a message is removed from a privacy group', async () => {
  const { page, sent, change, refuse, button } = await open(undefined, /匿名树洞/)
  const author = button('k3f7a').first()
  const entry = page.getByRole('menuitem', { name: 'Remove' })
  await author.scrollIntoViewIfNeeded() // which would close the menu
  await author.click()
  await page.getByRole('menuitem', { name: 'Cancel' }).click()
  await expect.poll(() => entry.count()).toBe(0)
  expect(await sent('request-remove-author')).toEqual([])

  await author.click()
  await refuse('ERR_FORBIDDEN')
  await entry.click()
  // Waits until the refused command has arrived; lifting the refusal sooner could let it through.
  await expect.poll(async () => (await sent('request-remove-author')).length).toBe(1)
  await refuse()
  // The menu outlives a refusal, so the same entry can be pressed again.
  await entry.click()
  await page.getByText('Remove k3f7a from the group?').waitFor()
  await button('Remove').click()
  await expect.poll(async () => (await sent('confirm-remove')).length).toBe(1)
  await change({ removal: { status: 'closed' } })
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
})

it.each(['members', 'add-members', 'invite'])(
  'gives the focus back to the row "%s" of the panel',
  async (id) => {
    const { page } = await open()
    await page.locator('.chat-header button').last().click()
    const row = page.locator(`[data-group-info-row=${id}]`)
    await row.press('Enter')
    await page.getByRole('dialog').waitFor()
    // The row is out of sight while the dialog is there, so it can't simply keep the focus.
    expect(await row.isVisible()).toBe(false)
    await page.keyboard.press('Escape')
    // Matches only once the row is back and has the focus.
    await page.locator(`[data-group-info-row=${id}]:focus`).waitFor()
  },
)
