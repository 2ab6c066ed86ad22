/*
 * Goes through join requests, the roster, adding members, muting and leaving, with a picture at
 * each stop. Everything happens in one page, so each part has to close what it opened before the
 * next row can be clicked. Buttons are found by role, class or position, which makes the order of
 * entries in the lists matter.
 */
import type { Page } from 'playwright-core'
import { openGroupPanel } from './open-group-panel.ts'

/** A group's members and who may write, in the system's language. None of it is found by its texts. */
export async function groupMembers(
  page: Page,
  shoot: (name: string) => Promise<unknown>,
): Promise<void> {
  const { row, leave } = await openGroupPanel(page)

  await row('join-requests').click()
  await shoot('group-requests')
  // Empties the list after its first picture, to show the same screen without requests.
  await page.evaluate(() =>
    program.groupMembers.change({ requests: { status: 'ready', value: [] } }),
  )
  await shoot('group-requests-none')
  await leave()

  await row('members').click()
  // The right button opens the entry's context menu, here for the second one in the roster.
  await page.locator('.group-roster .search-list button').nth(1).click({ button: 'right' })
  await shoot('group-roster')
  await page.getByRole('menuitem').click()
  await shoot('group-remove-member')
  await page.keyboard.press('Escape')
  // The dialog has to be out of the page before leave is called.
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  await leave()
  await row('add-members').click()
  await page.getByRole('checkbox').nth(1).click()
  await shoot('group-add-members')
  await leave()

  await page.locator('.details-panel-action').click()
  await page.locator('button.group-edit-row').click()
  await shoot('group-moderation')
  await page.getByRole('switch').click()
  await shoot('group-mute-all')
  await page.keyboard.press('Escape')
  await page.locator('.mute-action').last().click()
  await page.getByRole('radio').nth(1).click()
  await shoot('group-mute-picker')
  await page.getByTestId('group-contact-picker').locator('footer .primary-button').last().click()
  await shoot('group-mute-duration')
  // Three Escapes for the screens stacked by now, one each; the wait then makes sure that no
  // dialog covers the exit row.
  for (let screen = 0; screen < 3; screen++) await page.keyboard.press('Escape')
  await page.locator('dialog').waitFor({ state: 'detached' })

  await row('exit').click()
  await shoot('group-exit')
}
