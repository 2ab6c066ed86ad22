/*
 * Tests the accounts settings end to end, with real desks on a local service network that all
 * tests share. `atHome` gives most of them the same start, with one account signed in and a second
 * one saved, and `settingsOf` talks to the page's API as a window would. Faults on the network
 * keep messages or uploads pending, so that the questions asked before leaving an account can be
 * observed. Since changes arrive in their own time, the tests poll with `eventually` or `isWith`
 * before they go on.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { didKey } from '@quorl/app-core/lib'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { startServiceNetwork } from '@quorl/dev-network'
import { createAppLinkRouter } from '@quorl/platform-desktop/login'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { dropDevices } from '../../../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
import { chatWith, connected, eventually, openOnly } from '../../../../test/headless/chats.ts'
import { type Desk, startDesk } from '../../../../test/headless/desk.ts'
import { given, openForm } from '../../../../test/headless/forms.ts'
import { createMachine } from '../../../../test/headless/machine.ts'
import { REPEAT_MS } from '../../../../test/headless/program.ts'
import type { AccountsCommand } from '../../../bridge/accounts/index.ts'
import { rowIdOf } from './account-rows.ts'

let net: ServiceNetwork
beforeAll(async () => {
  net = await startServiceNetwork()
  // Vitest runs a function returned from `beforeAll` as the teardown, so the network closes after
  // the last test.
  return net.close
})

const NO_BROWSER = {
  appLinks: createAppLinkRouter(),
  openUrl: async () => {},
  proxyFor: async () => 'DIRECT',
}

/**
 * Counts across all desks and tests, so that no command repeats the request id of an earlier one.
 */
let requests = 0

/** The accounts in the settings, as the page that is open now has them. */
function settingsOf(desk: Desk) {
  // Bound to the session of this moment. After a switch the old object gets refusals, and the test
  // has to call `settingsOf` again.
  const accounts = desk.accountsIn(desk.session())

  async function view() {
    const answer = await accounts.getSnapshot()
    if (!answer.ok) throw new Error(answer.error.code)
    return answer.value.data
  }
  return {
    ...accounts,
    view,
    run: (command: AccountsCommand) =>
      accounts.execute({ requestId: `request ${requests++}`, command }),
    rows: () =>
      eventually(async () => {
        const { identities } = await view()
        if (identities.status === 'ready') return identities.value
        // Thrown so that `eventually` tries again: a list that is `loading` or `failed` is not an
        // answer yet.
        throw new Error(identities.status)
      }),
  }
}

/** Alice is signed in, and Bob is saved. */
async function atHome(options?: Parameters<typeof startDesk>[2]) {
  const desk = await startDesk(net, undefined, { externalAuth: NO_BROWSER, ...options })
  const [alice, bob] = [net.phone.createAccount(), net.phone.createAccount()]
  // The last one enrolled stays signed in, so Bob goes first and Alice ends up current. Waiting
  // for the connection lets each enrolment settle before the next.
  for (const account of [bob, alice]) {
    await desk.enroll(account)
    await connected(desk)
  }
  return { desk, alice, bob }
}

const idOf = ({ did }: PhoneAccount) => rowIdOf(did)
/**
 * Checks `ready` together with the account, because the account alone could already match while
 * the owner is still changing. Null stands for nobody being signed in.
 */
const isWith = (desk: Desk, account: PhoneAccount | null) =>
  eventually(() => expect([desk.owner.ready, desk.account()]).toEqual([true, account?.did ?? null]))
const ACCEPTED = { ok: true, value: { outcome: 'accepted' } }
const refusal = (code: string) => ({ ok: false, error: { code } })

it('leads from one account to the other and back, and shows each under its own name', async () => {
  const { desk, alice, bob } = await atHome()
  await desk.data().myProfile.setNickname('Alice')
  const before = settingsOf(desk)
  expect(await before.rows()).toMatchObject([
    { id: idOf(bob), current: false, did: bob.did.slice(7) },
    { id: idOf(alice), current: true, title: 'Alice' },
  ])
  // The receipt still arrives although the switch ends the session that asked for it.
  expect(await before.run({ action: 'switch', identityId: idOf(bob) })).toMatchObject(ACCEPTED)
  await isWith(desk, bob)
  // The page of the session that was left gets a refusal and not the data of the new account.
  expect(await before.getSnapshot()).toEqual(refusal('ERR_STALE_SESSION'))

  const after = settingsOf(desk)
  // The rows keep their order, Bob before Alice, and only `current` moves. Alice's nickname
  // remains readable while Bob is signed in.
  expect(await after.rows()).toMatchObject([
    { id: idOf(bob), current: true },
    { id: idOf(alice), current: false, title: 'Alice' },
  ])
  await after.run({ action: 'switch', identityId: idOf(alice) })
  await isWith(desk, alice)
})

it('lets two accounts write to each other, and see nothing else of one another', async () => {
  const { desk, alice, bob } = await atHome()
  // Takes fresh settings on each call, because every switch makes the earlier ones stale.
  const goTo = async (account: PhoneAccount) => {
    await settingsOf(desk).run({ action: 'switch', identityId: idOf(account) })
    await isWith(desk, account)
    await connected(desk)
  }
  const toBob = await chatWith(desk, bob.did)
  await toBob.write('hello Bob')
  await eventually(async () => expect(await toBob.statuses()).toEqual(['sent']))
  // A second chat and an unsent draft give Alice's account something that must not turn up in
  // Bob's.
  await chatWith(desk, net.phone.createAccount().did)
  await toBob.run({ action: 'set-text', text: 'a draft' })

  await goTo(bob)
  const toAlice = await openOnly(desk)
  await eventually(async () => expect(await toAlice.texts()).toEqual(['hello Bob']))
  // Bob's side of the same chat starts with an empty composer, so the draft stayed with Alice.
  expect((await toAlice.view()).composer).toMatchObject({ text: '' })
  await eventually(() => expect(desk.badge).toHaveBeenLastCalledWith(1))
  await toAlice.write('hello Alice')
  await eventually(async () => expect((await toAlice.statuses()).at(-1)).toBe('sent'))

  await goTo(alice)
  const again = await chatWith(desk, bob.did)
  await eventually(async () => expect(await again.texts()).toEqual(['hello Bob', 'hello Alice']))
  // The draft has survived both switches, while the chat has gained the answer that Bob sent in
  // between.
  expect((await again.view()).composer).toMatchObject({ text: 'a draft' })
})

it('asks before it leaves an account that is still sending', async () => {
  const { desk, alice, bob } = await atHome()
  // Cuts the pushes of Alice's account only, so her message stays in `sending` and counts as a
  // pending transfer.
  const held = net.faults.on({ push: true, account: alice.did }, 'cut')
  const chat = await chatWith(desk, bob.did)
  await chat.write('hello')
  // Waits until the message has really met the fault; a switch before that might find nothing to
  // ask about.
  await eventually(() => expect(held.hits).toBeGreaterThan(0))
  const settings = settingsOf(desk)
  const identityId = idOf(bob)

  await settings.run({ action: 'switch', identityId })
  const question = { kind: 'pending-transfers', action: 'switch', identityId }
  expect(await settings.view()).toMatchObject({ dialog: question })
  // While the question is open, any other command is refused, and the dialog stays as it was.
  expect(await settings.run({ action: 'request-sign-out' })).toEqual(refusal('ERR_BUSY'))
  await settings.run({ action: 'cancel' })
  // Cancelling gives up the switch and not the message, which is still `sending`.
  expect([(await settings.view()).dialog, await chat.statuses()]).toEqual([
    { kind: 'none' },
    ['sending'],
  ])

  // The same switch asks again, as the first answer was not kept. This time `confirm` cancels the
  // transfer and goes to Bob.
  await settings.run({ action: 'switch', identityId })
  expect(await settings.run({ action: 'confirm' })).toMatchObject(ACCEPTED)
  await isWith(desk, bob)
  // The network is shared, so a fault left in place would reach into the tests that follow.
  held.lift()
})

it('gives up a new picture of the account that it leaves', async () => {
  // One byte each is enough, because the upload never completes and nobody looks at the image.
  const picture = { bytes: Uint8Array.of(1), preview: Uint8Array.of(2) }
  const { desk, bob } = await atHome({
    avatarPickers: { pickSquare: async () => null, pickOriginal: async () => picture },
  })
  // The upload gets no answer at all, so it stays pending for as long as the test needs it.
  const upload = net.faults.on({ path: 'PUT /objects/' }, 'silent')
  const profile = await openForm(desk.profiles.mine({ session: desk.session() }))
  await profile.run({ action: 'begin-edit', field: 'avatar' })
  const picked = given(await profile.avatars.pick())
  const grant = picked.kind === 'selected' ? picked.avatar.grant : ''
  await profile.run({ action: 'set-avatar', avatar: { kind: 'local', grant } })
  await profile.run({ action: 'submit-editor' })
  // The upload has to be under way before the form closes; the question below then shows that it
  // goes on without the form.
  await eventually(() => expect(upload.hits).toBe(1))
  profile.close()

  const settings = settingsOf(desk)
  await settings.run({ action: 'switch', identityId: idOf(bob) })
  expect(await settings.view()).toMatchObject({ dialog: { kind: 'pending-transfers' } })
  await settings.run({ action: 'confirm' })
  await isWith(desk, bob)
  upload.lift()
})

it('leaves an account whose database is damaged', async () => {
  const { desk, alice, bob } = await atHome()
  await desk.stop()
  // The desk is stopped first, so nothing has the database open when the file is overwritten.
  const file = join(desk.disk.databases, `kestro-${didKey(alice.did)}.db`)
  // Eight characters repeated 1024 times put 8192 bytes of plain text where the database was.
  writeFileSync(file, 'damaged '.repeat(1024))

  // Starts from the stopped desk's machine, so that both saved accounts and the damaged file are
  // there again.
  const again = await startDesk(net, createMachine(desk), { externalAuth: NO_BROWSER })
  await again.data().ready
  // Proves that the damage was noticed. The switch afterwards must work even though this account's
  // data could not be loaded.
  expect(again.data().loadError).toBeDefined()
  await settingsOf(again).run({ action: 'switch', identityId: idOf(bob) })
  await isWith(again, bob)
})

it('goes to no other account once this device was removed, even while it ends what it sends', async () => {
  const { desk, alice, bob } = await atHome()
  const held = net.faults.on({ push: true, account: alice.did }, 'cut')
  await (await chatWith(desk, bob.did)).write('hello')
  const settings = settingsOf(desk)
  // Opens the question about the message that is being held; the `confirm` further down answers
  // it.
  await settings.run({ action: 'switch', identityId: idOf(bob) })

  const { transfers } = desk.data()
  // The original is kept, so that the replacement still ends the transfers before it reports the
  // removal.
  const { interrupt } = transfers
  // Places the removal inside the cancelling of transfers, after the user has confirmed but before
  // the prepared switch runs.
  vi.spyOn(transfers, 'interrupt').mockImplementation(async () => {
    await interrupt()
    await desk.login.handleRevocation(desk.identity, desk.session(), 'deviceRemoved')
  })
  // The session is asserted once more after the cancelling, so the switch stops there. The account
  // has changed, so the failure is passed on and does not become a notice.
  expect(await settings.run({ action: 'confirm' })).toEqual(refusal('ERR_STALE_SESSION'))
  // Nobody is signed in, and above all not Bob, although the switch to him had been confirmed.
  await isWith(desk, null)
  held.lift()
})

it('signs out to the next account, and at last to the welcome page', async () => {
  const { desk, alice, bob } = await atHome()
  await settingsOf(desk).run({ action: 'request-sign-out' })
  // Nothing was being sent, so the sign-out needs no confirmation and goes straight on to the
  // saved account.
  await isWith(desk, bob)
  // Alice's row is gone: signing out takes the account off the list, whereas a switch would have
  // left two rows.
  expect(await settingsOf(desk).rows()).toHaveLength(1)
  await settingsOf(desk).run({ action: 'request-sign-out' })
  await isWith(desk, null)
  // After the last sign-out the desk can be used again, and the list holds only the account that
  // was newly enrolled.
  await desk.enroll(alice)
  expect(await settingsOf(desk).rows()).toMatchObject([{ id: idOf(alice), current: true }])
})

it('removes another account once that is confirmed, and never the own one', async () => {
  const { desk, alice, bob } = await atHome()
  const settings = settingsOf(desk)
  const remove = (account: PhoneAccount) =>
    settings.run({ action: 'request-remove', identityId: idOf(account) })
  expect(await remove(alice)).toEqual(refusal('ERR_ACCOUNT_CURRENT'))
  // This account exists on the network but was never saved here, so its row id resolves to
  // nothing.
  expect(await remove(net.phone.createAccount())).toEqual(refusal('ERR_ACCOUNT_UNKNOWN'))
  await remove(bob)
  expect((await settings.view()).dialog).toEqual({ kind: 'confirm-remove', identityId: idOf(bob) })

  const { storage } = desk
  const { removeByPrefixes } = storage.secureStorage
  // Makes the removal fail part of the way, after the user has confirmed it.
  storage.secureStorage.removeByPrefixes = async () => {
    throw new Error('ENOSPC')
  }
  // Accepted all the same: the failure is caught inside the command and shows up as a notice on
  // the page.
  expect(await settings.run({ action: 'confirm' })).toMatchObject(ACCEPTED)
  expect(await settings.view()).toMatchObject({
    dialog: { kind: 'none' },
    notice: { kind: 'remove-failed' },
  })
  // What is half removed is entered by a new sign-in only.
  await settings.run({ action: 'switch', identityId: idOf(bob) })
  expect((await settings.view()).dialog).toMatchObject({ kind: 'reauth-required' })
  // The dialog has to be closed first, as another command would be refused while it is open.
  await settings.run({ action: 'cancel' })

  storage.secureStorage.removeByPrefixes = removeByPrefixes
  // Removing again has to work from the half-removed state, and it asks for confirmation like the
  // first time.
  await remove(bob)
  await settings.run({ action: 'confirm' })
  expect(await settings.rows()).toMatchObject([{ id: idOf(alice) }])
  // The notice of the failed attempt does not outlast the commands that came after it.
  expect(await settings.view()).not.toHaveProperty('notice')
})

it('stays with the account when the store cannot confirm the other one', async () => {
  const { desk, alice, bob } = await atHome()
  // The device request is answered with 503, so the switch fails while it is being prepared and
  // the current account is not left.
  const fault = net.faults.on({ path: '/v1/devices' }, { status: 503, code: 'ERR_SERVER' })
  const settings = settingsOf(desk)
  await settings.run({ action: 'switch', identityId: idOf(bob) })
  expect(await settings.view()).toMatchObject({ notice: { kind: 'switch-failed' } })
  await isWith(desk, alice)
  fault.lift()
  // The same command on the same settings now succeeds, so the failed attempt left neither a
  // dialog nor a busy state behind.
  await settings.run({ action: 'switch', identityId: idOf(bob) })
  await isWith(desk, bob)
})

it('shows that this device was removed until the user has seen it', async () => {
  const { desk, alice, bob } = await atHome()
  dropDevices(net, alice)
  await eventually(() => {
    // Flipped on every try, so that the desk gets a new occasion to notice the removal until it
    // has done so.
    desk.window.turn(false)
    desk.window.turn(true)
    expect(desk.login.accounts.removedDevice()).toBe(alice.did)
  })
  await isWith(desk, null)
  const settings = settingsOf(desk)
  // Compared in full: the list is empty although Bob is still saved, so the page offers no way
  // around the dialog.
  expect(await settings.view()).toEqual({
    identities: { status: 'ready', value: [] },
    dialog: { kind: 'device-removed', identityId: idOf(alice) },
  })
  expect(await settings.run({ action: 'cancel' })).toEqual(refusal('ERR_IPC_ARGUMENT'))
  expect(await settings.run({ action: 'confirm' })).toMatchObject(ACCEPTED)
  // Confirming is what leads on to the saved account; until then the desk stays with nobody signed
  // in.
  await isWith(desk, bob)
  expect(desk.login.accounts.removedDevice()).toBeNull()
})

/** The phone scans the code that the settings show, and says again that it did. */
async function scan(desk: Desk, phone: PhoneAccount, target?: string) {
  // With a `target` the sign-in is meant for that saved account. Without one, any new account may
  // be added.
  const { pairLogin } = desk.accountsIn(desk.session(), target).addIdentity
  const phases: string[] = []
  let scanning: NodeJS.Timeout | undefined
  // Registered before there is a timer. The closure reads `scanning` at the end of the test, so it
  // stops whichever timer is running then.
  onTestFinished(() => clearInterval(scanning))
  // Subscribed before `start`, so that `phases` also has the first phases of the attempt.
  const stop = await pairLogin.subscribe((change) => {
    if (change.kind !== 'snapshot') return
    const { data } = change.snapshot
    phases.push(data.phase)
    // Every snapshot stops the previous timer, so the phone answers only the latest code and stops
    // once the phase has moved on.
    clearInterval(scanning)
    if (data.phase !== 'waiting-scan') return
    scanning = setInterval(() => net.phone.endorse(phone, data.qr), REPEAT_MS)
  })
  expect(await pairLogin.start()).toMatchObject({ ok: true })
  return { phases, stop }
}

it('adds an account by its phone, once the user gives up what is still being sent', async () => {
  const { desk, alice } = await atHome()
  const carol = net.phone.createAccount()
  const held = net.faults.on({ push: true, account: alice.did }, 'cut')
  const chat = await chatWith(desk, carol.did)
  await chat.write('hello')
  await eventually(() => expect(held.hits).toBeGreaterThan(0))
  const settings = settingsOf(desk)
  // Polled, because the question is raised by the pairing in the background and not by a command
  // that could be awaited.
  const asked = () =>
    eventually(async () =>
      expect((await settings.view()).dialog).toMatchObject({ kind: 'pending-transfers' }),
    )

  const { phases, stop } = await scan(desk, carol)
  await asked()
  await settings.run({ action: 'cancel' })
  // A cancelled question ends the sign-in too: the pairing returns to `idle` and Alice stays
  // signed in.
  await eventually(() => expect(phases.at(-1)).toBe('idle'))
  expect([(await settings.view()).dialog, desk.account()]).toEqual([{ kind: 'none' }, alice.did])
  // An answer that comes too late is refused, and nothing after it.
  expect(await settings.run({ action: 'confirm' })).toEqual(refusal('ERR_INVALID_STATE'))
  // Ends the first subscription before the second `scan` opens its own.
  stop()

  // A fresh attempt asks again, and confirming it cancels the held message and completes the
  // sign-in to Carol.
  await scan(desk, carol)
  await asked()
  await settings.run({ action: 'confirm' })
  await isWith(desk, carol)
  held.lift()
})

it('signs in again to the account that is meant, and to no other', async () => {
  const { desk, alice, bob } = await atHome()
  // The code was shown for Bob's row but is scanned by another account's phone, so the attempt has
  // to fail.
  const stranger = await scan(desk, net.phone.createAccount(), idOf(bob))
  await eventually(() => expect(stranger.phases.at(-1)).toBe('failed'))
  stranger.stop()
  expect(desk.account()).toBe(alice.did)

  const { pairLogin } = desk.accountsIn(desk.session(), idOf(alice)).addIdentity
  // No visit for Alice's row is open, and `cancel` may not begin one, so any attempt id is stale
  // here.
  expect(await pairLogin.cancel('a1')).toEqual(refusal('ERR_STALE_ATTEMPT'))
  // Sixty-four times `f` belongs to no saved row, so even reading the snapshot is refused.
  const unknown = desk.accountsIn(desk.session(), 'f'.repeat(64)).addIdentity
  expect(await unknown.pairLogin.getSnapshot()).toEqual(refusal('ERR_ACCOUNT_UNKNOWN'))

  // The same row with the right phone succeeds, so the earlier failure did not block a new
  // attempt.
  await scan(desk, bob, idOf(bob))
  await isWith(desk, bob)
})
