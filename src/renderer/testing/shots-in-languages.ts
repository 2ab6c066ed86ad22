/*
 * Runs a fixed row of visits for each wanted language and prints the troubled texts of every
 * picture to the console. Each visit gets a page of its own, so nothing opened or changed in one
 * is there in the next.
 */
import { UI_LOCALES, type UiLocale } from '@quorl/ui-shared/i18n'
import type { Page } from 'playwright-core'
import { groupInfo } from './group-info-shots.ts'
import { groupInvite } from './group-invite-shots.ts'
import { groupMembers } from './group-members-shots.ts'
import { groupMedia } from './group-shots.ts'
import { login } from './login-shots.ts'
import { ACCOUNT, type Browser } from './open-page.ts'
import { settings } from './settings-shots.ts'
import { findTroubledTexts } from './troubled-texts.ts'

/** Takes the pictures of each language at the least size, and names each text that has no room. */
export async function shootLanguages(
  browser: Browser,
  wanted: readonly string[],
  save: (page: Page, name: string) => Promise<unknown>,
): Promise<void> {
  // An empty list wants every language. With `de` and `th` only those two pass, and a code that
  // `UI_LOCALES` lacks is passed over.
  const isWanted = (code: UiLocale) => wanted.length === 0 || wanted.includes(code)
  for (const { code } of UI_LOCALES.filter(({ code }) => isWanted(code))) {
    for (const [visit, options] of [
      [login, {}],
      [settings, { account: ACCOUNT }],
      [groupMedia, { account: ACCOUNT }],
      [groupInfo, { account: ACCOUNT }],
      [groupInvite, { account: ACCOUNT }],
      [groupMembers, { account: ACCOUNT }],
    ] as const) {
      const page = await browser.open('least', { locale: code, ...options })
      await visit(page, async (name) => {
        // Saving comes first: the given function may wait for the page to come to rest, and the
        // texts are then measured in that state.
        await save(page, `${code}-${name}`)
        for (const trouble of await page.evaluate(findTroubledTexts)) {
          console.log(`${code} ${name}: ${trouble}`)
        }
      })
      await page.close()
    }
  }
}
