/*
 * Checks the accounts control against a fake bridge, without drawing anything. Each test opens the
 * control through openAccounts, sends wishes through its methods, and plays the main process by
 * changing the published data or by refusing commands. Results are read from the commands that
 * were sent, the toast that is shown, the view store and the mocked callbacks. The last three
 * tests follow the sign-in flow, mostly where answers come late or not at all.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import type { AccountsData } from '../../bridge/accounts/index.ts'
import type { ErrorCode } from '../../bridge/index.ts'
import { createToasts } from '../product-ui/index.ts'
import { createFakeBridge } from '../testing/fake-bridge.ts'
import { createAccounts, type LastAccountRequest } from './accounts.ts'
import { accountsText } from './accounts-text.ts'

const labels = accountsText('en')
const [OTHER, THIRD] = ['account-1', 'account-2']

/**
 * Two calls given the same lastRequest act as one workspace and its successor, since that object
 * is all they share. With no argument each control gets a new one.
 */
async function openAccounts(lastRequest: LastAccountRequest = {}) {
  const program = createFakeBridge({ account: 'did:vq:a1' })
  // The control logs a warning for each refused command, which several tests provoke on purpose.
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const toasts = createToasts()
  const led = { showList: vi.fn(), closeSettings: vi.fn(), onUnavailable: vi.fn() }
  const session = { account: 'did:vq:a1', generation: 1 }
  const open = program.bridge.desktopAccounts
  const accounts = createAccounts({ open, session, labels, toasts, lastRequest, ...led })
  onTestFinished(accounts.close)
  // While the list is loading the control drops wishes without a word, so a test that began
  // earlier would send nothing.
  await vi.waitFor(() => expect(accounts.view.get().identities.status).toBe('ready'))
  const { commands, change, refused, targets } = program.accounts
  return {
    ...accounts,
    ...led,
    program,
    change,
    refused,
    targets,
    // Gives the actions in the order in which they were sent, so a wish that was dropped shows as
    // missing here.
    sent: () => commands.map(({ command }) => command.action),
    lastId: () => commands.at(-1)?.requestId ?? '',
    said: () => toasts.view.get().request?.message,
    forget: toasts.clear,
    /** The main process gives up what it was asked for. */
    fail(
      kind: 'switch-failed' | 'remove-failed',
      requestId: string,
      code: ErrorCode = 'ERR_ACCOUNT_ACTION_FAILED',
    ): AccountsData['notice'] {
      // The dialog is closed along with the notice, because the control takes no new wish from the
      // lists while one is open. The notice is returned so that a test can publish the same one
      // again.
      const notice = { kind, requestId, error: { code } } as const
      change({ dialog: { kind: 'none' }, notice })
      return notice
    },
  }
}

it('tells once what has failed, even if another workspace has to', async () => {
  const lastRequest = {}
  const before = await openAccounts(lastRequest)
  // This id belongs to no request of this control, so the notice must pass in silence.
  before.fail('switch-failed', 'of another window')
  expect(before.said()).toBeUndefined()
  await before.switchTo(OTHER, 'settings')
  before.close()

  // The new control has sent nothing itself. It knows the request by the id left in lastRequest,
  // and shows the list because that request came from the settings.
  const after = await openAccounts(lastRequest)
  const notice = after.fail('switch-failed', before.lastId())
  expect(after.said()).toBe("Couldn't switch. Please try again")
  expect(after.showList).toHaveBeenCalledOnce()

  // Telling of the failure has used up the remembered request, so the same notice with the next
  // data finds no match and shows nothing.
  after.forget()
  after.change({ notice })
  expect(after.said()).toBeUndefined()
})

it('says that the disk is full where that was the reason', async () => {
  const { switchTo, fail, lastId, said } = await openAccounts()
  await switchTo(OTHER, 'settings')
  // The code wins over the kind here: a full disk has its own text, whichever action has failed.
  fail('switch-failed', lastId(), 'ERR_DISK_FULL')
  expect(said()).toBe('Storage is full. Free up some space and try again')
})

it('says that an account is removed once it has gone, and not if it stays', async () => {
  const { remove, confirm, change, fail, lastId, said, view } = await openAccounts()
  const { identities } = view.get()
  const rows = identities.status === 'ready' ? identities.value : []

  await remove(OTHER)
  await confirm()
  // The failure also forgets the confirmed removal, so a later list without the account would not
  // be announced as a success.
  fail('remove-failed', lastId())
  expect(said()).toBe(labels.removeFailed)

  await remove(OTHER)
  await confirm()
  // The dialog is gone but the account is still listed, so nothing may be said yet; only the
  // shorter list below completes the removal.
  change({ dialog: { kind: 'none' } })
  expect(said()).toBeUndefined()
  const value = rows.filter(({ id }) => id !== OTHER)
  change({ identities: { status: 'ready', value } })
  expect(said()).toBe('Identity removed')
})

it('asks for one thing at a time, and says when it was refused or lost', async () => {
  const { switchTo, signOut, cancel, refused, sent, said, program, change } = await openAccounts()
  refused.set('request-sign-out', 'ERR_BUSY')
  // Both begin in the same turn. The sign-out marks itself as being sent before its first wait, so
  // the switch finds the control busy and is dropped, not queued.
  await Promise.all([signOut(), switchTo(OTHER, 'settings')])
  expect([sent(), said()]).toEqual([['request-sign-out'], labels.signOutFailed])

  // With a question open the switch is dropped as well. The refused cancel is then told as a
  // failed removal, because the open dialog decides what a cancel was about.
  change({ dialog: { kind: 'confirm-remove', identityId: OTHER } })
  await switchTo(OTHER, 'settings')
  refused.set('cancel', 'ERR_BUSY')
  await cancel()
  expect([sent(), said()]).toEqual([['request-sign-out', 'cancel'], labels.removeFailed])
  expect(program.accounts.query.get().dialog.kind).toBe('confirm-remove')
})

it('leads to signing in again only when the question is out of the way', async () => {
  const { confirm, change, refused, said, targets, view, program, closeSettings } =
    await openAccounts()
  // Confirming this dialog sends a cancel first and opens the login only if that was accepted.
  // Refused, it leaves no login and tells of a failed switch.
  change({ dialog: { kind: 'reauth-required', identityId: THIRD } })
  refused.set('cancel', 'ERR_BUSY')
  await confirm()
  expect([view.get().login, said()]).toEqual([undefined, labels.switchFailed])

  refused.clear()
  await confirm()
  // The client for signing in is opened with the account's id, which leads back to the saved
  // account and not to a new one.
  expect(targets).toEqual([THIRD])
  await vi.waitFor(() => expect(program.pairLogin.get().phase).toBe('waiting-scan'))

  program.pairLogin.publish({ phase: 'authenticated', attemptId: 'attempt-1' })
  expect(view.get().login).toBeUndefined()
  expect(closeSettings).toHaveBeenCalledOnce()
})

it('goes back to the code when another way is refused, and to the list when it is given up', async () => {
  const { add, view, program, said, showList } = await openAccounts()
  const { client, asked } = program.externalLogin
  await add('navigation')
  const { login } = view.get()
  await vi.waitFor(() => expect(program.pairLogin.get().phase).toBe('waiting-scan'))

  const { start } = client
  // Stands in for the fake's own start, so the try with Apple never reaches the fake and uses up
  // no attempt id.
  client.start = () => Promise.reject(new Error('ERR_IPC_TIMEOUT'))
  await login?.choose('apple')
  expect([said(), login?.view.get().channel]).toEqual(["That didn't work", undefined])
  // The code was waiting all along and can still be scanned after the other way has failed.
  expect(program.pairLogin.get().phase).toBe('waiting-scan')

  client.start = start
  await login?.choose('google')
  // Going idle without having signed in counts as given up, which closes the login and brings back
  // the list once.
  program.externalLogin.publish({ phase: 'idle' })
  expect([showList.mock.calls.length, view.get().login]).toEqual([1, undefined])

  await add('settings')
  await view.get().login?.choose('wallet')
  view.get().login?.close()
  // Closing the login must also cancel the attempt that is under way. It is the second one that
  // the fake has begun, after the one with Google.
  await vi.waitFor(() => expect(asked.at(-1)).toBe('cancel external-2'))
})

it('cancels another try that begins only after the user has gone back to the code', async () => {
  const { add, view, program } = await openAccounts()
  const { client, asked } = program.externalLogin
  const answer = Promise.withResolvers<Awaited<ReturnType<typeof client.retry>>>()
  // Holds back the answer to the retry until the test releases it, so that going back to the code
  // comes first.
  client.retry = () => answer.promise
  await add('settings')
  const { login } = view.get()
  await login?.choose('google')
  const retried = login?.commands.retry('external-1')
  await login?.showCode()
  answer.resolve({ ok: true, value: { attemptId: 'external-2' } })
  await retried
  // The first attempt is cancelled on going back. The second is known only once the late answer
  // arrives, and must then be cancelled too, or it would go on with nobody waiting for it.
  expect(asked).toEqual(['start google', 'cancel external-1', 'cancel external-2'])
})

it('takes another way although the last one begins, and ends, only after that was chosen', async () => {
  const { add, view, program, showList } = await openAccounts()
  const { client, asked } = program.externalLogin
  await add('settings')
  const { login } = view.get()
  const { promise: isFree, resolve: free } = Promise.withResolvers<void>()
  const { start } = client
  // Each start waits at this gate, so all three choices below are made before the first attempt
  // exists.
  client.start = (input) => isFree.then(() => start(input))

  const first = login?.choose('google')
  const back = login?.showCode()
  const second = login?.choose('apple')
  free()
  await Promise.all([first, back, second])

  // The Google attempt begins after Apple was chosen, so it is cancelled as soon as it has an id.
  // Its end must not count as giving up the login, which would show the list and lose the chosen
  // channel.
  await vi.waitFor(() => expect(asked).toContain('cancel external-1'))
  expect(showList).not.toHaveBeenCalled()
  expect(view.get().login?.view.get().channel).toBe('apple')
})
