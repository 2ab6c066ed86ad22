/*
 * Walks an open page through the list of accounts and then the settings, and calls a given
 * function with a name wherever there is something to picture. What a shot does is up to the
 * caller; the steps here fix only the order and the names. The profile comes first and the
 * accounts after it, and both get names that begin with `settings-`. Steps go on from the screen
 * the last one left, so an open menu or dialog has to be closed before the next click.
 */
import type { Page } from 'playwright-core'
import type { AccountsData } from '../../bridge/accounts/index.ts'
import { otherLogins } from './login-shots.ts'

type Shoot = (name: string) => Promise<unknown>

const identityId = 'account-1'
/**
 * The keys end up in the names of pictures: `removing` gives `settings-accounts-removing`. The
 * values are put straight into the program's state, so no clicks lead to them.
 */
const DIALOGS: Readonly<Record<string, AccountsData['dialog']>> = {
  remove: { kind: 'confirm-remove', identityId },
  removing: { kind: 'working', action: 'remove', identityId },
  reauth: { kind: 'reauth-required', identityId: 'account-2' },
  transfers: { kind: 'pending-transfers', action: 'switch', identityId },
  switching: { kind: 'working', action: 'switch', identityId },
  'signing-out': { kind: 'working', action: 'sign-out', identityId: 'account-2' },
}

/** The own profile and its card. None of it is found by its texts. */
async function profile(page: Page, shoot: Shoot): Promise<void> {
  const edit = (field: string) => page.getByTestId(`settings-edit-${field}`).click()
  await shoot('profile')
  await edit('nickname')
  await shoot('nickname')
  await page.keyboard.press('Escape')
  await edit('username')
  await page.locator('.profile-edit input').fill('abc')
  // The complaint about `abc` has to be on the page before the picture is taken.
  await page.locator('.profile-edit [role=alert]').waitFor()
  await shoot('username')
  await page.keyboard.press('Escape')
  await edit('avatar')
  await page.locator('[data-avatar-id="1-3"]').click()
  await shoot('avatar')
  await page.getByTestId('settings-edit-cancel').locator('button').click()
  await shoot('avatar-file')
  await page.keyboard.press('Escape')
  await page.locator('.settings-category').nth(1).click()
  await shoot('card')
  await page.getByTestId('settings-edit-save').locator('button').click()
  await shoot('card-share')
  await page.keyboard.press('Escape')
}

async function accounts(page: Page, shoot: Shoot): Promise<void> {
  // Counts from zero, so this is the sixth category. A category put before it shifts the number.
  await page.locator('.settings-category').nth(5).click()
  await shoot('accounts')
  await page.locator('.accounts-list [aria-haspopup]').first().click()
  await shoot('accounts-menu')
  await page.keyboard.press('Escape')
  for (const [name, dialog] of Object.entries(DIALOGS)) {
    await page.evaluate((dialog) => program.accounts.change({ dialog }), dialog)
    await shoot(`accounts-${name}`)
  }
  // Each dialog above replaced the one before, but the last must go before the page behind it can
  // be clicked.
  await page.evaluate(() => program.accounts.change({ dialog: { kind: 'none' } }))
  await page.getByTestId('accounts-add').click()
  // The code is drawn on a canvas, which may come later than its dialog.
  await page.locator('.branded-qr canvas').waitFor()
  await shoot('accounts-add')
  await page.locator('.login-methods button').first().click()
  // Names get both prefixes on their way out: first `accounts-` here, then `settings-` from the
  // caller.
  await otherLogins(page, (name) => shoot(`accounts-${name}`))
}

/** Everything in the settings, in the system's language. */
export async function settings(page: Page, shoot: Shoot): Promise<void> {
  await page.getByTestId('nav-accounts').click()
  await shoot('quick-accounts')
  await page.keyboard.press('Escape')
  await page.getByTestId('nav-settings').click()
  const shootSettings: Shoot = (name) => shoot(`settings-${name}`)
  await profile(page, shootSettings)
  await accounts(page, shootSettings)
}
