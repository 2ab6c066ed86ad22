/*
 * Drives the group panel in a real browser against a fake main process, by keyboard wherever focus
 * matters. The page exposes that fake as `program.groupInfo`: tests push states through `change`,
 * end it with `invalidate` and read what was sent from `commands`. The last test needs no page; it
 * runs `createGroupNotes` directly with a mocked `open`.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import type { GroupNotesState } from '../../../bridge/groups/index.ts'
import { browserForTests } from '../../testing/browser-for-tests.ts'
import { fakeGroupInfo } from '../../testing/fake-group-info.ts'
import { keyboardOf } from '../../testing/keyboard.ts'
import { ACCOUNT } from '../../testing/open-page.ts'
import { createGroupNotes } from './group-notes.ts'

const browser = browserForTests()

/**
 * Opens the chat and then its panel with Enter, so that focus starts where a keyboard user has it.
 * The group and the info button have the same Chinese names in each locale used here, while the
 * panel's own labels follow the locale.
 */
async function openPanel(locale: string) {
  const page = await browser.open('least', { account: ACCOUNT, locale })
  onTestFinished(() => page.close())
  await page.getByRole('button', { name: /徒步/ }).click()
  await page.getByRole('button', { name: '群信息', exact: true }).press('Enter')
  return { page, ...keyboardOf(page), dialog: page.getByRole('dialog') }
}

it('lets the owner change and describe a group by keyboard, and gives the focus back', async () => {
  const { page, press, reach, focused, dialog } = await openPanel('en')
  await reach('Edit')
  await press('Enter')
  await dialog.getByRole('textbox', { name: 'Group name' }).fill('Hikers')
  await reach('Approve new members')
  await press('Space')
  // The row's name runs its label and its count together, without a space.
  await reach('Restrict Members2 muted')
  await press('Enter')
  await dialog.getByRole('button', { name: 'Back' }).press('Enter')
  // The name typed before the visit to the restrictions must still be there after going back.
  expect(await dialog.getByRole('textbox').inputValue()).toBe('Hikers')
  await reach('Save')
  await press('Enter')
  // The fake is made to fail the save. The status check narrows the type, since only an open
  // editor can be spread into a failed one; without it the sentence awaited below would not come.
  await page.evaluate(() => {
    const { editor } = program.groupInfo.view()
    if (editor.status !== 'editing') return
    const error = { code: 'ERR_GROUP_SAVE_FAILED' } as const
    const failures = [{ field: 'name', error } as const]
    program.groupInfo.change({ editor: { ...editor, status: 'failed', requestId: '1', failures } })
  })
  await dialog.getByText('Could not save: Group name. Try again.').waitFor()
  // Leaving after the failure has to send `leave-edit`, which the list of commands checks further
  // down.
  await press('Escape')
  await dialog.waitFor({ state: 'detached' })
  expect(await focused()).toBe('Edit')

  await page.getByRole('button', { name: 'Description' }).press('Enter')
  // The spaces around the text are there to be trimmed: the draft expected below is "our walks".
  await page.keyboard.insertText(' our walks ')
  await reach('Done')
  await press('Enter')
  await dialog.waitFor({ state: 'detached' })
  expect(await focused()).toContain('our walks')
  const asked = await page.evaluate(() => program.groupInfo.commands)
  // Renaming is left out of the comparison, so only the order of the other commands counts.
  // `set-confirm-join` carries false because the switch was on before Space was pressed.
  expect(asked.filter(({ action }) => action !== 'set-name')).toEqual([
    { action: 'begin-edit' },
    { action: 'set-confirm-join', value: false },
    { action: 'save-edit' },
    { action: 'leave-edit' },
    { action: 'begin-edit', target: 'description' },
    { action: 'set-draft', text: 'our walks' },
    { action: 'save-edit' },
  ])
}, 60_000)

// Goes the whole way of a receipt: opening from the banner refreshes, the text appears, and the
// banner leaves without being dismissed by hand.
it('takes the banner away once its announcement was read, and closes with the group', async () => {
  const { page, press, focused, dialog } = await openPanel('de')
  const banner = page.locator('.chat-banner')
  await banner.getByRole('button').first().press('Enter')
  await dialog.getByText('西山地铁站').waitFor()
  await banner.waitFor({ state: 'detached' })
  await press('Escape')
  // The banner's button is gone by then, so focus cannot return to it and goes to the message
  // field instead.
  expect(await focused()).toBe('输入消息')
  await page.locator('[data-group-info-row=exit]').press('Enter')
  await page.getByRole('button', { name: 'Abbrechen' }).waitFor()
  await press('Escape')
  await page.locator('[data-group-info-row=exit]:focus').waitFor()

  // Ending the group's session must close the panel silently; a toast would blame the user's group
  // for an ordinary end.
  await page.evaluate(() => program.groupInfo.invalidate())
  await page.locator('.details-panel').waitFor({ state: 'detached' })
  expect(await page.getByTestId('desktop-toast').count()).toBe(0)
}, 60_000)

it('counts no members for whoever is not among them any more', async () => {
  const { page } = await openPanel('en')
  const members = page.locator('[data-group-info-row=members]')
  expect(await members.textContent()).toBe('12 members')
  await page.evaluate(() => {
    const { profile } = program.groupInfo.view()
    if (profile.status !== 'ready') return
    // Zero is a ready count here, so the panel has to look at the role to know that it should not
    // be shown.
    const out = { role: 'former-member', memberCount: { status: 'ready', value: 0 } } as const
    program.groupInfo.change({ profile: { ...profile, value: { ...profile.value, ...out } } })
  })
  // Waits for the new profile to be rendered; reading the row sooner could still find the old
  // count.
  await page.locator('.group-info-tiles').waitFor({ state: 'detached' })
  expect(await members.textContent()).toBe('Members')
  expect(await page.getByText('0 members').count()).toBe(0)
}, 60_000)

it('opens the texts about a group anew when they are lost, but not again and again', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const session = { account: ACCOUNT, generation: 1 }
  const fake = fakeGroupInfo(session)
  const stale = { ok: false, error: { code: 'ERR_STALE_SESSION' } } as const
  // Only the first opening is stale; later ones reach the fake, until the mock is changed below.
  const open = vi.fn(fake.notes).mockResolvedValueOnce(stale)
  const notes = createGroupNotes({ open, scope: { session, conversationId: '4' } })
  const role = () => notes.view.get().data?.role satisfies GroupNotesState['role'] | undefined
  await vi.waitFor(() => expect(role()).toBe('owner'))

  // From here each opening fails. The calls are: one stale, two successful, and three after the
  // loss, stale again. A fourth would mean that the single chance was not used up.
  open.mockResolvedValue(stale)
  fake.loseNotes()
  await vi.waitFor(() => expect(open).toHaveBeenCalledTimes(3))
  // Gives a wrongful further attempt a turn to happen before the calls are counted.
  await Promise.resolve()
  expect([role(), open.mock.calls.length]).toEqual([undefined, 3])
})
