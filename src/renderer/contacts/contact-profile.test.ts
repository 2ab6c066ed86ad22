/*
 * Checks the profile control against a handle whose snapshots and answers the test decides.
 * Commands are recorded in `sent` and stay unanswered until `answer` settles the oldest, so
 * snapshots can be slipped in between. `change` publishes the current snapshot with some parts
 * replaced. The tests cover the typed draft, submitting after a refusal, events that must not
 * repeat, and opening again after a failure.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import type { ContactProfileCommand, ContactProfileSnapshot } from '../../bridge/contacts/index.ts'
import type { ErrorCode } from '../../bridge/index.ts'
import { fakeQuery } from '../testing/fake-query.ts'
import { createContactProfile } from './contact-profile.ts'

const session = { account: 'did:vq:alice', generation: 1 }
const target = { kind: 'contact', contactId: 'bob' } as const
/**
 * The editor is open from the first snapshot on, so each test starts with one
 * `onEditorChange(true)` already told.
 */
const EDITING: ContactProfileSnapshot = {
  profile: { status: 'loading' },
  editor: { status: 'editing-remark', phase: 'input', remark: '' },
  notice: null,
  opened: null,
}

/** A profile whose remark is being edited. A command is answered when the test says so. */
async function openProfile() {
  const query = fakeQuery<ContactProfileSnapshot>(session, EDITING)
  const sent: ContactProfileCommand[] = []
  const answers: ((code?: ErrorCode) => void)[] = []
  const close = vi.fn()
  const handle = {
    ...query,
    session,
    target,
    close,
    execute({ requestId, command }: { requestId: string; command: ContactProfileCommand }) {
      sent.push(command)
      const { promise, resolve } = Promise.withResolvers<
        | { ok: true; value: { outcome: 'accepted'; requestId: string } }
        | { ok: false; error: { code: ErrorCode } }
      >()
      // Called without a code it accepts the command, with one it refuses.
      answers.push((code) =>
        resolve(
          code
            ? { ok: false, error: { code } }
            : { ok: true, value: { outcome: 'accepted', requestId } },
        ),
      )
      return promise
    },
  }
  const events = {
    onEditorChange: vi.fn(),
    onLoadFailure: vi.fn(),
    onNotice: vi.fn(),
    onError: vi.fn(),
    onOpened: vi.fn(),
    onAdded: vi.fn(),
    onInvalidated: vi.fn(),
  }
  const api = vi.fn(async () => ({ ok: true, value: handle }) as const)
  const profile = createContactProfile({ api, session, target, events })
  onTestFinished(profile.close)
  // Until the first snapshot is in, the view holds only its initial state with a closed editor.
  await vi.waitFor(() => expect(profile.view.get().received).toBe(true))

  return {
    ...profile,
    query,
    sent,
    events,
    api,
    close,
    // The parts that are not named are published again as they were, which is the repetition that
    // events have to survive.
    change: (changes: Partial<ContactProfileSnapshot>) =>
      query.publish({ ...query.get(), ...changes }),
    type: (remark: string) => profile.execute({ action: 'set-remark', remark }),
    /** Answers the next command, as soon as it comes. */
    async answer(code?: ErrorCode) {
      // A queued command is sent only after the one before it is settled, so the next answer may
      // have nobody to go to yet.
      await vi.waitFor(() => expect(answers.length).toBeGreaterThan(0))
      answers.shift()?.(code)
    },
    draft: () => profile.view.get().draft,
  }
}

it('shows each key at once, and in the end what the program has made of the text', async () => {
  const { type, answer, change, sent, draft } = await openProfile()
  // All three are typed before anything is answered. The draft is the last of them at once, while
  // the commands go out one by one.
  const typed = ['a', 'ab', 'abc'].map(type)
  expect(draft()).toBe('abc')
  change({ editor: { status: 'editing-remark', phase: 'input', remark: 'a' } })
  await answer()
  await answer()
  // The answers so far belong to older keys, and those may not touch the draft.
  expect(draft()).toBe('abc')
  // The program has kept "ab" of "abc". As that differs from what was typed, the control asks for
  // the snapshot and takes its remark over.
  change({ editor: { status: 'editing-remark', phase: 'input', remark: 'ab' } })
  await answer()
  await Promise.all(typed)
  expect([draft(), sent.length]).toEqual(['ab', 3])
})

it('saves no remark that the program does not have', async () => {
  const { type, execute, answer, sent, events, view } = await openProfile()
  const typed = type('Bobby')
  await answer('ERR_BUSY')
  await typed
  // "Bobby" was refused, so submitting sends it once more first. That is refused too, and
  // submit-editor never goes out: both errors are about set-remark.
  const submitted = execute({ action: 'submit-editor' })
  await answer('ERR_BUSY')
  await submitted
  expect(sent.map(({ action }) => action)).toEqual(['set-remark', 'set-remark'])
  expect([events.onError.mock.calls.length, view.get().draft]).toEqual([2, 'Bobby'])

  // Now the remark is accepted, and the submit follows it within the same call.
  const again = execute({ action: 'submit-editor' })
  await answer()
  await answer()
  await again
  expect(sent.slice(2)).toEqual([
    { action: 'set-remark', remark: 'Bobby' },
    { action: 'submit-editor' },
  ])
})

it('tells each event once, however often the program repeats it', async () => {
  const { change, events, view } = await openProfile()
  // The request id stays "1" in both rounds, which makes the second round a repetition and not a
  // new failure.
  const failure = { phase: 'failed', requestId: '1', error: { code: 'ERR_BUSY' } } as const
  for (const profile of [{ status: 'loading' }, { status: 'loading' }] as const) {
    change({
      profile,
      editor: { status: 'adding', remark: '', ...failure },
      opened: { requestId: '2', conversationId: 'chat' },
    })
  }
  expect(view.get().retryKey).toBe('1')
  // Closing the editor also drops the retry key, as the last line of this test expects.
  change({ editor: { status: 'closed' }, notice: { kind: 'did-copied', requestId: '3' } })
  change({ profile: { status: 'failed', error: { code: 'ERR_BUSY' } } })

  // The lists stand in the order in which `openProfile` names its events. The first true comes
  // from the opening snapshot.
  expect(Object.values(events).map((event) => event.mock.calls)).toEqual([
    [[true], [false]],
    [['ERR_BUSY']],
    [['did-copied', '3']],
    [['ERR_BUSY', 'submit-editor']],
    [['chat']],
    [],
    [],
  ])
  expect(view.get().retryKey).toBeUndefined()
})

it('opens anew after a failure, and ends with its session', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const { query, execute, events, api, close, view } = await openProfile()
  // Such an error does not end the session: the profile is shown as failed, the handle is closed
  // and the editor is reported as closed.
  query.emit({ kind: 'error', error: { code: 'ERR_CONTACT_PROFILE_LOAD' } })
  expect(view.get().snapshot.profile.status).toBe('failed')
  expect([close.mock.calls.length, events.onEditorChange.mock.lastCall]).toEqual([1, [false]])

  // With nothing open, refresh is not sent as a command but calls the api a second time.
  await execute({ action: 'refresh' })
  expect(api).toHaveBeenCalledTimes(2)
  // The fake still holds the editing snapshot, so the new opening reports the editor again.
  await vi.waitFor(() => expect(events.onEditorChange.mock.lastCall).toEqual([true]))
  query.emit({ kind: 'invalidated' })
  expect(events.onInvalidated).toHaveBeenCalledOnce()
})
