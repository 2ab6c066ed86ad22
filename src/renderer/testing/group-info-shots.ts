/*
 * Walks through a group's panel, its editor, its description and its announcement, and takes a
 * picture of each state. It clicks its way to a screen, then sets states such as failures from
 * inside the page through the global program. The steps build on each other: leave returns to the
 * panel, where the next row is found.
 */
import type { Page } from 'playwright-core'
import { openGroupPanel } from './open-group-panel.ts'

/** A group's panel with what it leads to, in the system's language. None of it is found by its texts. */
export async function groupInfo(
  page: Page,
  shoot: (name: string) => Promise<unknown>,
): Promise<void> {
  const { row, leave } = await openGroupPanel(page)
  await row('exit').scrollIntoViewIfNeeded()
  await shoot('group-panel-end')
  await page.locator('.panel-identity').scrollIntoViewIfNeeded()
  await shoot('group-panel')

  await page.locator('.details-panel-action').click()
  await page.evaluate(() => {
    const { editor } = program.groupInfo.view()
    // A closed editor has no fields to spread, so the state is left alone; the check also narrows
    // the type.
    if (editor.status === 'closed') return
    const error = { code: 'ERR_GROUP_SAVE_FAILED' } as const
    // Fails three fields at once, so that one picture shows their errors together.
    const failures = (['name', 'avatar', 'confirmJoin'] as const).map((field) => ({ field, error }))
    program.groupInfo.change({ editor: { ...editor, status: 'failed', requestId: '1', failures } })
  })
  await shoot('group-editor')
  await leave()
  await row('description').click()
  await page.evaluate(() => {
    const { editor } = program.groupInfo.texts()
    if (editor.status === 'closed') return
    const error = { code: 'ERR_GROUP_NOTES_SAVE' } as const
    program.groupInfo.write({ editor: { ...editor, status: 'failed', error } })
  })
  await shoot('group-description')
  await leave()

  await row('announcement').click()
  await shoot('group-announcement')
  await page.locator('.announcement-action').click()
  await shoot('group-announcement-editor')
  // Closes the announcement's editor, so that the states below are taken without it.
  await page.keyboard.press('Escape')
  for (const announcement of [
    { status: 'ready', value: null },
    { status: 'loading' },
    { status: 'failed', error: { code: 'ERR_GROUP_NOTES_REFRESH' } },
  ] as const) {
    // The state is passed as an argument, since a function run in the page can't see variables of
    // this process.
    await page.evaluate((changes) => program.groupInfo.write(changes), { announcement })
    await shoot(`group-announcement-${announcement.status}`)
  }
}
