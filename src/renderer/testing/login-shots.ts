/*
 * Takes pictures of the signed-out screens in the order a user could meet them: welcome themes,
 * languages, the code and its failures, the other ways to sign in, and the notice of a removed
 * device. Clicks lead to the first screens; later ones come from states published inside the page.
 * otherLogins can also be used alone, wherever an external login is showing.
 */
import type { Page } from 'playwright-core'
import type { ExternalLoginState } from '../../bridge/login/index.ts'

type Shoot = (name: string) => Promise<unknown>

/**
 * The common part of the external states. They all carry the same attempt id, so they pass for
 * stages of one attempt.
 */
const attempt = { attemptId: 'external-1', expiresAt: 0 } as const
const google = { ...attempt, channel: 'google' } as const
const wallet = { ...attempt, channel: 'wallet' } as const
/**
 * Password states belong to the wallet channel here, so a page has to give just its prompt. The
 * parameter's type is drawn from the password phase, which lets the compiler check each prompt.
 */
const prompt = (prompt: Extract<ExternalLoginState, { phase: 'password' }>['prompt']) =>
  ({ ...wallet, phase: 'password', prompt }) as const

/** Every page of signing in without a phone. */
const PAGES: Readonly<Record<string, ExternalLoginState>> = {
  browser: { ...google, phase: 'awaiting-browser' },
  'browser-late': { ...google, phase: 'failed', reason: 'authorization-timeout' },
  'browser-denied': {
    ...attempt,
    channel: 'apple',
    phase: 'failed',
    reason: 'authorization-failed',
  },
  wallet: { ...wallet, phase: 'wallet-connecting' },
  'wallet-code': {
    ...wallet,
    phase: 'wallet-qr',
    uri: `wc:${'ab'.repeat(32)}@2?expiryTimestamp=1798336800&relay-protocol=irn&symKey=${'cd'.repeat(32)}`,
  },
  'wallet-signing': { ...wallet, phase: 'wallet-signing' },
  'wallet-late': { ...wallet, phase: 'failed', reason: 'connect-timeout' },
  'wallet-refused': { ...wallet, phase: 'failed', reason: 'signature-rejected' },
  'wallet-unsigned': { ...wallet, phase: 'failed', reason: 'signature-timeout' },
  restoring: { ...google, phase: 'restoring' },
  'no-identity-google': { ...google, phase: 'no-identity' },
  'no-identity-apple': { ...attempt, channel: 'apple', phase: 'no-identity' },
  'no-identity-wallet': { ...wallet, phase: 'no-identity' },
  'restore-failed': { ...google, phase: 'failed', reason: 'restore-failed' },
  password: prompt({ status: 'input' }),
  'password-wrong': prompt({ status: 'wrong-password' }),
  'password-failed': prompt({ status: 'failed', error: { code: 'ERR_LOGIN_VERIFY' } }),
  'password-unsigned': prompt({ status: 'input', notice: 'signature-timeout' }),
  'password-verifying': prompt({ status: 'verifying' }),
  'password-signing': prompt({ status: 'awaiting-wallet-signature', expiresAt: 0 }),
  'password-expired': prompt({ status: 'authorization-expired' }),
}

/** Wherever such a login is under way. */
export async function otherLogins(page: Page, shoot: Shoot): Promise<void> {
  // Each state is complete and replaces the one before, so the pages don't depend on their order.
  // The key names the picture: wallet-qr is the phase, but wallet-code is the key and gives
  // login-wallet-code.
  for (const [name, state] of Object.entries(PAGES)) {
    await page.evaluate((state) => program.externalLogin.publish(state), state)
    await shoot(`login-${name}`)
  }
}

/** Everything that shows while nobody is signed in. None of it is found by its texts. */
export async function login(page: Page, shoot: Shoot): Promise<void> {
  // Collected once before the loop, which then clicks the dots in turn; the theme clicked last
  // stays for the pictures that follow.
  const themes = await page.locator('.welcome-dots button').all()
  for (const [index, theme] of themes.entries()) {
    await theme.click()
    await shoot(`welcome-${index}`)
  }
  await page.locator('.welcome-language').click()
  await shoot('languages')
  // The list of languages must be closed before the button beneath is clicked.
  await page.keyboard.press('Escape')
  await page.locator('.primary-button').click()
  // The code is drawn on a canvas, so the picture waits until that is in the page.
  await page.locator('.branded-qr canvas').waitFor()
  await shoot('code')
  const attemptId = 'attempt-1'
  // The id goes in as an argument, because the function runs in the page and can't reach the
  // constant outside.
  await page.evaluate((attemptId) => {
    program.pairLogin.publish({ phase: 'expired', attemptId })
  }, attemptId)
  await shoot('code-expired')
  for (const code of ['ERR_PAIR_AUTHORIZATION', 'ERR_PAIR_TRANSPORT'] as const) {
    await page.evaluate(
      ([attemptId, code]) => {
        program.pairLogin.publish({ phase: 'failed', attemptId, error: { code } })
      },
      [attemptId, code] as const,
    )
    // Drops the nine characters of the prefix: ERR_PAIR_TRANSPORT gives code-transport.
    await shoot(`code-${code.slice('ERR_PAIR_'.length).toLowerCase()}`)
    // Leaves the failure by its own button, so the next failure starts from a fresh attempt and
    // the last one doesn't stay in the way of the other logins.
    await page.locator('.login-failure .primary-button').click()
  }
  await otherLogins(page, shoot)
  // Comes last, since it sets off the removal of the device, which no step here undoes.
  await page.evaluate(() => program.removal.happen())
  await page.getByTestId('account-device-removed').waitFor()
  await shoot('device-removed')
}
