/*
 * Tests the control of the own profile against a fake handle, with snapshots published by hand.
 * `openProfile` wires the control to that handle and to real toasts; a test then publishes a
 * snapshot or calls a method, and checks the toasts, the commands sent or the view. Opening is
 * asynchronous, so tests that need a profile await `loaded()` first.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import type { BridgeResult, ErrorCode } from '../../bridge/index.ts'
import type {
  MyProfileCommand,
  MyProfileHandle,
  MyProfileSnapshot,
} from '../../bridge/profile/index.ts'
import { createToasts } from '../product-ui/index.ts'
import { fakeQuery } from '../testing/fake-query.ts'
import { createOwnProfile } from './own-profile.ts'
import { profileText } from './profile-text.ts'

const session = { account: 'did:vq:alice', generation: 1 }
const labels = profileText('en')
const failure = (code: ErrorCode) => ({ ok: false, error: { code } }) as const

/**
 * The quiet base state: no editor, no share and no notice. Tests spread it and replace just the
 * part they are about.
 */
const ALICE: MyProfileSnapshot = {
  profile: {
    status: 'ready',
    value: { did: 'a1', shortDid: 'a…1', title: 'Alice', owner: null, cardQr: 'quorl://did/a1' },
  },
  editor: { status: 'closed' },
  share: { status: 'closed' },
  isSaving: false,
}

/** A profile that opens and takes every command, unless a test refuses some. */
function openProfile(refusal?: ErrorCode) {
  // Keeps expected warnings out of the output and lets a test count them.
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const query = fakeQuery<MyProfileSnapshot>(session, ALICE)
  const sent: { requestId: string; command: MyProfileCommand }[] = []
  // Filled in by a test while it runs, so an action can be accepted at first and refused later.
  // `refusal`, in contrast, makes the opening itself fail.
  const refused = new Map<MyProfileCommand['action'], ErrorCode>()
  const close = vi.fn()
  const save = vi.fn<MyProfileHandle['saveCardQr']>()
  const handle: MyProfileHandle = {
    session,
    ...query,
    close,
    saveCardQr: save,
    avatars: { catalog: vi.fn(), pick: vi.fn(), release: vi.fn() },
    targets: vi.fn(),
    async execute(input) {
      // Recorded before the refusal is looked up, so `sent` lists refused commands too.
      sent.push(input)
      const code = refused.get(input.command.action)
      if (code) return failure(code)
      return { ok: true, value: { outcome: 'accepted', requestId: input.requestId } }
    },
  }
  // Each call gives the same handle, and the number of calls tells whether the profile was opened
  // anew.
  const mine = vi.fn(
    async (): Promise<BridgeResult<MyProfileHandle>> =>
      refusal ? failure(refusal) : { ok: true, value: handle },
  )
  const onClose = vi.fn()
  const api = { capability: { available: true }, mine } as const
  const toasts = createToasts()
  const own = createOwnProfile({ api, session, labels, toasts, onClose })
  onTestFinished(own.close)
  return {
    ...own,
    toasts,
    query,
    sent,
    refused,
    handleClosed: close,
    save,
    mine,
    onClose,
    warn,
    // A function, because a value taken while destructuring would stay as it was at the start.
    profile: () => own.view.get().profile,
    toast: () => toasts.view.get().request?.message,
    loaded: () => vi.waitFor(() => expect(own.view.get().profile.status).toBe('ready')),
  }
}

it('tells of a success once, when the program does', async () => {
  const { copyDid, query, sent, loaded, toasts, toast } = openProfile()
  await loaded()
  // Nobody awaits this id, so the notice must not lead to a toast.
  query.publish({ ...ALICE, notice: { kind: 'did-copied', requestId: 'of an earlier visit' } })
  // An accepted command is not yet a success: the toast has to wait for the notice.
  expect(await copyDid()).toBe(true)
  expect(toast()).toBeUndefined()

  // The control makes up the id itself, so the test reads it from the command that was sent.
  const requestId = sent[0]?.requestId ?? ''
  query.publish({ ...ALICE, notice: { kind: 'did-copied', requestId } })
  // The toast carries the id of its command, so dismissing another id leaves it in place.
  toasts.dismiss('of an earlier message')
  expect(toast()).toBe('DID copied')

  toasts.dismiss(requestId)
  // The first notice used up the awaited id. Later snapshots repeat the notice, and the toast must
  // not come back with it.
  query.publish({ ...ALICE, notice: { kind: 'did-copied', requestId } })
  expect(toast()).toBeUndefined()
})

it('sends commands in their order, and leaves it to an editor to say that it failed', async () => {
  const { edit, draft, saveText, query, sent, refused, loaded, toast } = openProfile()
  await loaded()
  refused.set('submit-editor', 'ERR_BUSY')
  const editor = { status: 'nickname', phase: 'editing', value: 'Al' } as const

  // None of the three is awaited before the next is called, so the order in `sent` comes from the
  // control's queue.
  const opened = edit('nickname')
  const accepted = draft('nickname', 'Alice in Wonderland')
  const submitted = saveText('nickname', 'Al')
  await opened
  // This is the snapshot that the draft reads back, which is why the long text is answered with
  // "Al".
  query.publish({ ...ALICE, editor })

  expect([await accepted, await submitted, toast()]).toEqual(['Al', false, undefined])
  // The draft sends one "set-nickname"; saving sends another and then the submit, with nothing in
  // between.
  expect(sent.map(({ command }) => command.action)).toEqual([
    'begin-edit',
    'set-nickname',
    'set-nickname',
    'submit-editor',
  ])

  // No editor is open to show this refusal, so here a toast is expected.
  refused.set('begin-edit', 'ERR_BUSY')
  await edit('username')
  expect(toast()).toBe("That didn't work")
})

it('says once that a picture could not be saved, and again after another try', async () => {
  const { query, loaded, toast, toasts } = openProfile()
  await loaded()
  const editor = { status: 'avatar', phase: 'editing', selection: null } as const
  const error = { code: 'ERR_PROFILE_SAVE_FAILED' } as const
  const fail = () => query.publish({ ...ALICE, editor: { ...editor, phase: 'failed', error } })
  fail()
  expect(toast()).toBe(labels.avatarFailed)
  // Takes the first toast away, so that a repeated one would be noticed.
  toasts.clear()
  fail()
  expect(toast()).toBeUndefined()
  // Saving has no complaint, so the failure after it differs from the state before and is news
  // again.
  query.publish({ ...ALICE, editor: { ...editor, phase: 'saving', isFinal: false } })
  fail()
  expect(toast()).toBe(labels.avatarFailed)
})

it('saves a picture once for two presses', async () => {
  const { applyAvatar, query, sent, loaded } = openProfile()
  await loaded()
  const selection = { kind: 'builtin', id: 'mood-03', displayUrl: '' } as const
  // The editor already holds a selection, so no "set-avatar" is expected ahead of the submit.
  query.publish({ ...ALICE, editor: { status: 'avatar', phase: 'editing', selection } })
  // The second call starts while the first is still running, and has to be dropped rather than
  // queued.
  await Promise.all([applyAvatar(), applyAvatar()])
  expect(sent.map(({ command }) => command.action)).toEqual(['submit-editor'])
})

it('opens the profile anew after it was lost, and asks anew when it could not be read', async () => {
  const { query, retry, mine, sent, loaded, profile, handleClosed } = openProfile()
  await loaded()
  query.emit({ kind: 'error', error: { code: 'ERR_PROFILE_QUERY' } })
  expect(profile()).toEqual({ status: 'failed', error: { code: 'ERR_PROFILE_QUERY' } })
  expect(handleClosed).toHaveBeenCalledOnce()

  // The error ended the flow, so this retry calls `mine` a second time.
  await retry()
  expect([profile().status, mine.mock.calls.length]).toEqual(['ready', 2])

  // Now the flow is open, so a retry just sends "refresh". As the only command in `sent`, it also
  // shows that the first retry sent none.
  await retry()
  expect(sent.map(({ command }) => command.action)).toEqual(['refresh'])
})

// A failed load is warned about, an unavailable capability stays silent, and a stale session
// closes the owner instead.
it.each<[ErrorCode, { warned: number; closed: number }]>([
  ['ERR_PROFILE_LOAD', { warned: 1, closed: 0 }],
  ['ERR_CAPABILITY_UNAVAILABLE', { warned: 0, closed: 0 }],
  ['ERR_STALE_SESSION', { warned: 0, closed: 1 }],
])('says why it has no profile, if that is news: %s', async (code, { warned, closed }) => {
  const { mine, warn, onClose } = openProfile(code)
  await vi.waitFor(() => expect(mine).toHaveResolved())
  // Gives the control a turn to handle the answer; `loaded()` is no use here, as the profile never
  // becomes ready.
  await Promise.resolve()
  expect([warn.mock.calls.length, onClose.mock.calls.length]).toEqual([warned, closed])
})

it('closes with its session', async () => {
  const { query, loaded, onClose } = openProfile()
  await loaded()
  query.emit({ kind: 'invalidated' })
  expect(onClose).toHaveBeenCalledOnce()
})

it('saves the card once at a time, and says nothing when the user thinks better of it', async () => {
  const { save, saveCardQr, loaded, view, toast } = openProfile()
  await loaded()
  // Holds the first save open, so that the second call meets a busy card.
  const answer = Promise.withResolvers<Awaited<ReturnType<typeof save>>>()
  save.mockReturnValueOnce(answer.promise)
  const first = saveCardQr()
  // Returns at once because the card is busy; otherwise it would save a second time.
  await saveCardQr()
  expect([save.mock.calls.length, view.get().cardBusy]).toEqual([1, true])

  answer.resolve({ ok: true, value: { kind: 'cancelled' } })
  await first
  expect([toast(), view.get().cardBusy]).toEqual([undefined, false])

  // Works only if cancelling has freed the card again.
  save.mockResolvedValueOnce({ ok: true, value: { kind: 'saved' } })
  await saveCardQr()
  expect(toast()).toBe('QR code saved')
})
