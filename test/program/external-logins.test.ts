/*
 * Each test sets how the browser or the wallet will answer, starts a login on the page and reads
 * where it leads. `openCode` brings the program to the page with the sign-in code and supplies the
 * steps that the tests share. Failed attempts come first and the successful one last, in the same
 * running program, so a failure must leave the page fit for another try.
 */
import { newLogin, type PhoneAccount } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { codeIn } from '../../dev-network/src/phone/screen.ts'
import { scanCode } from './desk.ts'
import { isWith, openLoginDesk } from './login-desk.ts'
import { onScreen } from './screen.ts'
import { writeFirst } from './two-people.ts'

/** The page with the code, and what a person reads and presses there. */
async function openCode() {
  const { net, program } = await openLoginDesk(onTestFinished)
  const { page, ...screen } = onScreen(await program.page())
  // Names must match in full, and where several buttons share one the first is pressed.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click()
  await press('Get started')
  return {
    net,
    program,
    page,
    ...screen,
    press,
    read: (title: string) => page.getByRole('heading', { name: title }).waitFor(),

    async giveProof(password: string): Promise<void> {
      await page.getByRole('textbox', { name: 'Enter password' }).fill(password)
      await press('Log In')
    },

    /** The workspace is there, and nothing was said that others must not read. */
    async expectSignedIn(account: PhoneAccount): Promise<void> {
      await isWith(page, account)
      // This covers all that the program has printed so far, on both outputs. `horse` is the
      // password these tests use, so changing it there means changing it here.
      expect(program.lines.join('\n')).not.toMatch(/eyJ|wc:|symKey|"level"|session_|horse/)
    },
  }
}

/**
 * Works from a screenshot, as `scanCode` does, so the picture has to be visible first. The result
 * is what `net.wallet.pair` takes.
 */
async function scanWallet(page: Page): Promise<string> {
  await page.getByRole('img', { name: 'Scan with your wallet' }).waitFor()
  const code = codeIn(await page.screenshot(), 'wc:')
  if (code === undefined) throw new Error('the code on the screen cannot be read')
  return code
}

it('signs in with Google once the person agrees, has an account and knows its password', async () => {
  const { net, page, press, read, giveProof, expectSignedIn, openChat, write, lines } =
    await openCode()
  // The answer is set before the press, since the press starts the login that meets it.
  net.state.browser = 'deny'
  await press('Google')
  await read('Authorisation failed')

  net.state.browser = 'agree'
  await press('Retry')
  await read('This Google account has no identity yet')
  await press('Back')
  await page.getByRole('img', { name: 'Sign in with QR code' }).waitFor()

  // The account is created only now, because the attempt above has to find that there is none.
  const alice = net.phone.createAccount(newLogin('google', 'alice'), { password: 'horse' })
  // Recovery requests on this path now fail with status 500, and the sign-in has to succeed all
  // the same.
  const down = net.faults.on({ path: '/t/1/v2/recover' }, { code: 'ERR_SERVER', status: 500 })
  await press('Google')
  // A wrong password must leave the form usable: the right one goes into it next, without another
  // press on Google.
  await giveProof('donkey')
  await page.getByRole('alert').getByText('Wrong password').waitFor()
  await giveProof('horse')
  await expectSignedIn(alice)
  // Without a hit, the sign-in would say nothing about the failing path.
  expect(down.hits).toBeGreaterThan(0)

  await writeFirst(net, net.phone.createAccount(), alice.did, 'welcome back')
  await openChat()
  await write('good to be here')
  expect((await lines()).map(([text]) => text)).toEqual(['welcome back', 'good to be here'])
})

it('signs in with the wallet that reads the code, once its owner signs', async () => {
  const { net, page, press, read, expectSignedIn } = await openCode()
  const alice = net.phone.createAccount(net.wallet)
  // The refusal is set before the code is scanned, as pairing is what brings the request to the
  // wallet.
  await net.wallet.setAnswer('refuse')
  await press('WalletConnect')
  await net.wallet.pair(await scanWallet(page))
  await read('Signature canceled. Please try again.')

  await net.wallet.setAnswer('sign')
  await press('Scan again')
  // The code is read from the screen again after the retry, not reused from the refused attempt.
  await net.wallet.pair(await scanWallet(page))
  await expectSignedIn(alice)
})

it('signs in with Apple after a login that had run out, and after one that was given up', async () => {
  const { net, page, press, read, giveProof, expectSignedIn } = await openCode()
  const alice = net.phone.createAccount(newLogin('apple', 'alice'), { password: 'horse' })
  net.state.browser = 'late'
  await press('Apple')
  await read('Couldn’t sync your identity')

  // With no answer from the browser the page goes on waiting, which leaves time to press Cancel.
  net.state.browser = 'silent'
  await press('Retry')
  await read('Sign in to Apple in your browser')
  await press('Cancel')
  await page.getByRole('img', { name: 'Sign in with QR code' }).waitFor()

  net.state.browser = 'agree'
  await press('Apple')
  await giveProof('horse')
  await expectSignedIn(alice)
})

it('signs in beside the first account, from the settings, by each of the ways', async () => {
  const { net, page, press, giveProof, expectSignedIn } = await openCode()
  // The first account comes in by the scanned code. Nothing waits for the workspace here, as the
  // first click in `add` waits for its button.
  await net.phone.pair(net.phone.createAccount(), await scanCode(page))
  const add = async (method: string) => {
    await page.getByTestId('nav-accounts').click()
    await page.getByRole('menuitem', { name: 'Add Identity' }).click()
    await press(method)
  }

  const byGoogle = net.phone.createAccount(newLogin('google', 'alice'), { password: 'horse' })
  // Chosen before `add` starts the login, and again for Apple below, or the Google account would
  // still be the chosen one.
  net.state.chosen = byGoogle.did
  await add('Google')
  await giveProof('horse')
  await expectSignedIn(byGoogle)

  // This account has no password, so no proof is given before the workspace is expected.
  const byApple = net.phone.createAccount(newLogin('apple', 'alice'))
  net.state.chosen = byApple.did
  await add('Apple')
  await expectSignedIn(byApple)

  const byWallet = net.phone.createAccount(net.wallet, { password: 'horse' })
  await add('WalletConnect')
  await net.wallet.pair(await scanWallet(page))
  // With a wallet the code is scanned first, and the password is asked for after that.
  await giveProof('horse')
  await expectSignedIn(byWallet)
})
