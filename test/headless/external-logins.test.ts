/*
 * Signs in by Google, Apple and wallet against a local service network, on the welcome page and in
 * the settings. `newcomer` creates the account and makes it the chosen one, `signIn` plays the
 * user until the page asks for nothing more, and `listedSigners` shows whether a device was really
 * added. The network and the local logins are shared by all tests, so whatever a test changes in
 * how browser, wallet or nodes answer has to be put back when it finishes.
 */
import { randomUUID } from 'node:crypto'
import {
  newLogin,
  type PhoneAccount,
  type ServiceNetwork,
  startServiceNetwork,
} from '@quorl/dev-network'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { listedSigners } from '../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
import { openLocalLogins } from '../../packages/platform-desktop/src/login/testing/local-logins.ts'
import type { SnapshotChange } from '../../src/bridge/index.ts'
import type { ExternalLoginState, LoginChannel } from '../../src/bridge/login/index.ts'
import { installDesktopLog } from '../../src/main/desktop/log/index.ts'
import { createDesktopLoginRecovery } from '../../src/main/features/login/external/login-recovery.ts'
import { desktopRecoveryProfile } from '../../src/main/features/login/external/recovery-profile.ts'
import type { SettingsVisit } from '../../src/main/features/login/index.ts'
import { chatWith, connected, eventually, openOnly } from './chats.ts'
import { type Desk, startDesk } from './desk.ts'
import { overhear } from './secrets.ts'

vi.setConfig({ testTimeout: 60_000 })

type LocalLogins = Awaited<ReturnType<typeof openLocalLogins>>

let net: ServiceNetwork
let logins: LocalLogins
beforeAll(async () => {
  net = await startServiceNetwork()
  logins = await openLocalLogins(net)
  // Vitest runs a function returned from `beforeAll` as the teardown. The logins were opened on
  // the network, so they close first.
  return async () => {
    await logins.close()
    await net.close()
  }
})

const open = (): Promise<Desk> => startDesk(net, undefined, { externalAuth: logins })

/** Somebody whose browser or wallet is the one at hand. */
function newcomer(channel: LoginChannel, password?: string): PhoneAccount {
  // The network has one wallet, which all wallet newcomers share; the other channels get a random
  // login each, so accounts of different tests do not meet.
  const login = channel === 'wallet' ? net.wallet : newLogin(channel, randomUUID())
  const account = net.phone.createAccount(login, { password })
  // There is one chosen account at a time: create the next newcomer only after the one before has
  // signed in.
  net.state.chosen = account.did
  return account
}

/**
 * Answers a function, so that the table of `it.each` can name a browser's answer without setting
 * it while the tests are still being collected. `onTestFinished` also needs a running test.
 */
const inBrowser = (answer: typeof net.state.browser) => () => {
  net.state.browser = answer
  onTestFinished(() => {
    net.state.browser = 'agree'
  })
}

/** A login as the page drives it, on the welcome page or in the settings. */
interface Login {
  subscribe(listener: (change: SnapshotChange<ExternalLoginState>) => void): unknown
  start(input: { channel: LoginChannel }): unknown
  submitPassword(input: { attemptId: string; password: string }): unknown
}

/** The user does what the page asks for. Answers what it shows when it asks for nothing more. */
async function signIn(login: Login, channel: LoginChannel, passwords: string[] = []) {
  const { promise, resolve } = Promise.withResolvers<ExternalLoginState>()
  // A subscription may report the state that an earlier attempt left behind. Without this flag, a
  // second `signIn` on the same login could spend a password on it, or end at once.
  let hasBegun = false

  function follow(state: ExternalLoginState): void {
    if (state.phase === 'wallet-qr') void net.wallet.pair(state.uri)
    // States in which a password is being checked are passed over, or they would use up the next
    // one. With ['donkey'], the first prompt takes it, and the prompt that follows with
    // 'wrong-password' finds the list empty and becomes the answer.
    if (state.phase === 'password' && !/^(verifying|awaiting)/.test(state.prompt.status)) {
      const { attemptId } = state
      const password = passwords.shift()
      if (password === undefined) resolve(state)
      else login.submitPassword({ attemptId, password })
    }
    if (['completed', 'failed', 'no-identity'].includes(state.phase)) resolve(state)
  }

  await login.subscribe((change) => {
    if (hasBegun && change.kind === 'snapshot') follow(change.snapshot.data)
  })
  hasBegun = true
  await login.start({ channel })
  return promise
}

const CHANNELS = ['google', 'apple', 'wallet'] as const

it.each(CHANNELS)(
  'brings an account back by %s and its password, with a node down',
  async (how) => {
    const account = newcomer(how, 'horse')
    // Requests to this one path fail with a 500 until the fault is lifted. The hits are counted at
    // the end, since a recovery that never asked this node would prove nothing.
    const down = net.faults.on({ path: '/t/1/v2/recover' }, { code: 'ERR_SERVER', status: 500 })
    onTestFinished(down.lift)
    const desk = await open()

    const asked = await signIn(desk.externalLogin, how, ['donkey'])
    expect(asked).toMatchObject({ phase: 'password', prompt: { status: 'wrong-password' } })
    // A wrong password must leave no trace: nobody is signed in, and no signer is listed for the
    // account.
    expect([desk.account(), listedSigners(net, account)]).toEqual([null, []])
    const done = await signIn(desk.externalLogin, how, ['donkey', 'horse'])
    expect(done).toMatchObject({ phase: 'completed', outcome: 'signed-in' })
    expect([desk.account(), listedSigners(net, account).length]).toEqual([account.did, 1])
    expect(down.hits).toBeGreaterThan(0)
  },
)

/** No files are on their way. */
const flow: SettingsVisit['flow'] = {
  settingsSwitch: () => ({ async checkTransfers() {}, isCommitting: () => false, finish() {} }),
}

/**
 * With `expectedDid` the visit is for signing in again to that account; without it, any account
 * may be added.
 */
function visitSettings({ externalLogins, session }: Desk, expectedDid?: string) {
  const login = externalLogins?.settingsLogin({ origin: session(), expectedDid, flow })
  if (!login) throw new Error('nobody can sign in there')
  onTestFinished(login.dispose)
  return login
}

it.each(CHANNELS)('adds an account by %s beside another one, and knows it again', async (how) => {
  const desk = await open()
  const first = net.phone.createAccount()
  await desk.enroll(first)
  const second = newcomer(how, 'horse')
  const added = await signIn(visitSettings(desk).externalLogin, how, ['horse'])
  expect(added).toMatchObject({ phase: 'completed', outcome: 'switched' })
  expect([desk.account(), desk.savedAccounts()]).toEqual([
    second.did,
    expect.arrayContaining([first.did, second.did]),
  ])

  // Signing in again to the current account must neither begin a new session nor list another
  // device, so both are noted before and compared after.
  const { generation } = desk.session()
  const devices = listedSigners(net, second)
  const again = await signIn(visitSettings(desk, second.did).externalLogin, how, ['horse'])
  expect(again).toMatchObject({ phase: 'completed', outcome: 'refreshed-current' })
  expect([desk.session().generation, listedSigners(net, second)]).toEqual([generation, devices])
})

it('takes nobody else for the account that has to sign in again', async () => {
  const desk = await open()
  const account = net.phone.createAccount()
  await desk.enroll(account)
  // The stranger is now the chosen account, so the browser answers for somebody other than the one
  // expected.
  const stranger = newcomer('google')
  const { externalLogin } = visitSettings(desk, account.did)
  const failed = { phase: 'failed', reason: 'restore-failed', error: { code: 'ERR_LOGIN_RESTORE' } }
  expect(await signIn(externalLogin, 'google')).toMatchObject(failed)
  expect([desk.account(), desk.savedAccounts()]).toEqual([account.did, [account.did]])
  expect(listedSigners(net, stranger)).toEqual([])
})

it('leaves the code of the settings for a login, and a login for the code', async () => {
  const desk = await open()
  await desk.enroll(net.phone.createAccount())
  const { pairLogin, externalLogin } = visitSettings(desk)
  const phases = () => {
    const external = externalLogin.getSnapshot()
    return [pairLogin.getSnapshot().data.phase, external.ok && external.value.data.phase]
  }
  // A silent browser keeps the external login at 'awaiting-browser', which leaves time to start
  // the code beside it. Starting either one sends the other back to 'idle'.
  inBrowser('silent')()
  await pairLogin.start()
  await externalLogin.start({ channel: 'google' })
  expect(phases()).toEqual(['idle', 'awaiting-browser'])
  await pairLogin.start()
  expect(phases()).toEqual(['waiting-scan', 'idle'])
})

const refuseToSign = async () => {
  await net.wallet.setAnswer('refuse')
  onTestFinished(() => net.wallet.setAnswer('sign'))
}

it.each<[string, LoginChannel, () => unknown, object]>([
  ['a refusal', 'google', inBrowser('deny'), { reason: 'authorization-failed' }],
  ['a refusal', 'apple', inBrowser('deny'), { reason: 'authorization-failed' }],
  ['an expired login', 'google', inBrowser('late'), { reason: 'restore-failed' }],
  ['a refused signature', 'wallet', refuseToSign, { reason: 'signature-rejected' }],
  [
    'a login without an account',
    'google',
    () => net.state.backups.clear(),
    { phase: 'no-identity' },
  ],
])('signs nobody in after %s with %s', async (_, how, prepare, expected) => {
  // The account exists before `prepare` runs. In the last case that clears its backup again, which
  // leaves a login that leads to no identity.
  const account = newcomer(how)
  await prepare()
  const desk = await open()
  expect(await signIn(desk.externalLogin, how)).toMatchObject(expected)
  expect([desk.account(), listedSigners(net, account)]).toEqual([null, []])
})

it('takes no older login than the nodes do', async () => {
  const { login, storage } = await open()
  // The limit is set to 360 seconds, so a token of 300 seconds is usable and one of 400 is not.
  const profile = { ...desktopRecoveryProfile(login.config), oidcFreshnessSeconds: 360 }
  const { prepareBrowser } = createDesktopLoginRecovery({ storage, login, profile })
  const { nonce, credential } = prepareBrowser('google')
  const isUsable = (seconds: number) =>
    credential(net.phone.idToken(newLogin('google', 'alice'), nonce, seconds * 1000)).usable
  expect([isUsable(300), isUsable(400)]).toEqual([true, false])
})

it('is left as it was by links that nobody waits for', async () => {
  newcomer('google')
  const first = await open()
  await signIn(first.externalLogin, 'google')
  // This link has already completed a login in the first program, so its state belongs to no
  // attempt of the second.
  const used = logins.links.at(-1) ?? ''

  inBrowser('silent')()
  const desk = await open()
  await desk.externalLogin.start({ channel: 'google' })
  const before = await desk.externalLogin.getSnapshot()
  const forged = used.replace(/state=[^&]*/, 'state=guessed-by-somebody')
  const links = [used, forged, 'com.tarnholm.kestro:/oauthredirect']
  // The used link and the one with a made-up state are well formed but match no waiting login; the
  // bare address carries no parameters and is rejected. The login that waits must not change
  // through any of them.
  expect(links.map(logins.appLinks.deliver)).toEqual(['unexpected', 'unexpected', 'rejected'])
  expect(await desk.externalLogin.getSnapshot()).toEqual(before)
})

it('goes on as the device that it was, on a welcome page that has forgotten the last login', async () => {
  const desk = await open()
  const alice = newcomer('google')
  await signIn(desk.externalLogin, 'google')
  const devices = listedSigners(net, alice)
  const bob = net.phone.createAccount()
  await desk.add(bob)

  // Bob's account is current at this point, so it is his revocation that leads back to the welcome
  // page, while Alice's device stays listed.
  await desk.login.handleRevocation(desk.identity, desk.session(), 'accountRevoked')
  expect(await desk.externalLogin.getSnapshot()).toMatchObject({
    value: { data: { phase: 'idle' } },
  })
  net.state.chosen = alice.did
  await signIn(desk.externalLogin, 'google')
  // An unchanged list means that Alice came back with the signer she had, not as an additional
  // device.
  expect([desk.account(), listedSigners(net, alice)]).toEqual([alice.did, devices])
})

it('lets texts pass between two who came back', async () => {
  // Both programs are open before either signs in, for the reason given at `allSignedIn`.
  const [alice, bob] = [await open(), await open()]
  newcomer('apple')
  await signIn(alice.externalLogin, 'apple')
  const { did } = newcomer('wallet')
  await signIn(bob.externalLogin, 'wallet')
  await Promise.all([connected(alice), connected(bob)])
  const chat = await chatWith(alice, did)
  await chat.write('back again')
  await eventually(async () => expect(await (await openOnly(bob)).texts()).toEqual(['back again']))
})

it('says nothing of tokens, codes, passwords, pairings and signatures', async () => {
  const { said, text, expectNoSecrets } = overhear()
  installDesktopLog({ trace: (...line) => void said.push(line), clear: async () => {} })
  // Installing without an argument takes the listening log out again, so later tests do not write
  // to `said`.
  onTestFinished(() => installDesktopLog())
  const desk = await open()
  const secrets = ['horse', 'eyJ', 'wc:', 'symKey', 'personal_sign', 'verify whether a DID']
  await refuseToSign()
  await signIn(desk.externalLogin, 'wallet')
  await net.wallet.setAnswer('sign')
  newcomer('wallet', 'horse')
  // The wrong password contains the right one, so a log that repeats either of them is caught by
  // the search for 'horse'.
  await signIn(desk.externalLogin, 'wallet', ['donkey-horse', 'horse'])
  await desk.login.signOut(desk.identity)
  newcomer('google', 'horse')
  await signIn(desk.externalLogin, 'google', ['horse'])

  // The code differs from run to run, so it is taken from the last link, that of the Google login
  // just made.
  const code = new URL(logins.links.at(-1) ?? '').searchParams.get('code') ?? ''
  expectNoSecrets(desk.disk, [...secrets, code])
  // Finding no secrets would mean little if nothing had been logged, so one expected event has to
  // be there.
  expect(text()).toContain('login.wallet.phase')
  const stored = [...desk.disk.preferences].join()
  expect(secrets.filter((secret) => stored.includes(secret))).toEqual([])
})
