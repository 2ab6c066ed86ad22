/*
 * Drives the contact lookup against an api made by hand, under fake timers, and checks what is
 * sent, what is shown and which callbacks run. Openings, commands and closings all go into one
 * `sent` list, so their order can be compared as plain lines. `refuse` sees each command's line
 * and may answer with an error code, while `tell` publishes a state as if the search had answered.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { ContactLookupSnapshot, ContactLookupState } from '../../bridge/contacts/index.ts'
import type { ErrorCode } from '../../bridge/index.ts'
import { fakeQuery } from '../testing/fake-query.ts'
import { createContactLookup, lookupDisplay } from './contact-lookup.ts'

// Vitest runs the returned function after each test, which puts the real clock back.
beforeEach(() => {
  vi.useFakeTimers()
  return () => vi.useRealTimers()
})

const session = { account: 'did:vq:alice', generation: 1 }
const opened = { conversationId: '1', name: 'Bob' }

/** A lookup whose answers the test gives. Results whose id is "friend" are contacts. */
async function openLookup() {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const query = fakeQuery<ContactLookupSnapshot>(session, { state: { status: 'idle' } })
  const sent: string[] = []
  const refuse = vi.fn<(line: string) => ErrorCode | undefined>()
  const api = vi.fn(async () => {
    sent.push('open')
    const value = {
      ...query,
      session,
      close: () => void sent.push('close'),
      execute: async ({
        requestId,
        command,
      }: {
        requestId: string
        command: { action: string; query?: string; resultId?: string }
      }) => {
        const line = [command.action, command.query ?? command.resultId].filter(Boolean).join(' ')
        sent.push(line)
        const code = refuse(line)
        if (code) return { ok: false, error: { code } } as const
        const value = {
          outcome: 'accepted' as const,
          requestId,
          ...(command.resultId === 'friend' && { opened }),
        }
        return { ok: true, value } as const
      },
    }
    return { ok: true, value } as const
  })
  const events = { onClose: vi.fn(), onSelect: vi.fn(), onOpened: vi.fn() }
  const lookup = createContactLookup({ api, session, ...events })
  onTestFinished(lookup.close)
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
  // Lets the opening settle, so that "open" is already the first line when a test begins.
  await pass(0)
  return {
    ...lookup,
    ...events,
    query,
    sent,
    refuse,
    pass,
    tell: (state: ContactLookupState) => query.publish({ state }),
    shown: () => lookupDisplay(lookup.view.get()).status,
  }
}

it('searches when the user pauses, and only for what could be found', async () => {
  const { type, enter, pass, sent, shown, tell } = await openLookup()
  type('alic')
  // Four characters start no timer, so there is nothing for enter to submit.
  enter()
  await pass(1000)
  expect([shown(), sent]).toEqual(['too-short', ['open']])

  type('alice')
  await pass(200)
  // The same keyword leaves the running timer alone: 200 + 99 ms is still too early, and one more
  // makes the 300.
  type(' @alice ') // is the same keyword
  await pass(99)
  expect([shown(), sent]).toEqual(['searching', ['open']])
  await pass(1)
  expect(sent).toEqual(['open', 'submit  @alice '])

  tell({ status: 'ready', query: 'alice', results: [] })
  expect(shown()).toBe('ready')
  type('alice2')
  expect(shown()).toBe('searching')
  await pass(0)
  // The first enter submits and stops the timer. The second finds none pending, and the wait
  // afterwards shows that the timer does not submit again.
  enter()
  enter()
  await pass(1000)
  expect(sent.slice(2)).toEqual(['clear', 'submit alice2'])
  expect(shown()).toBe('searching')
})

it('hears only the newest command', async () => {
  const { type, enter, choose, pass, onSelect, onOpened } = await openLookup()
  type('alice')
  enter()
  await pass(0)
  // Neither choice is awaited, so the second is the newest before the first has its receipt, and
  // the stranger is dropped without a call to onSelect.
  void choose('stranger')
  void choose('friend')
  await pass(0)
  expect([onSelect.mock.calls, onOpened.mock.calls]).toEqual([[], [[opened]]])
})

it('searches again for the same text after it was lost', async () => {
  const { type, enter, retry, choose, pass, refuse, sent, shown } = await openLookup()
  type('alice')
  enter()
  await pass(0)
  // A refusal other than busy ends the flow. Retry then has to open a new one, which knows nothing
  // of the old search, so the text is submitted again.
  refuse.mockReturnValueOnce('ERR_CONTACT_NOT_FOUND')
  await choose('gone')
  expect(shown()).toBe('failed')
  await retry()
  expect(sent.slice(2)).toEqual(['select-result gone', 'close', 'open', 'submit alice'])
})

// Busy changes nothing. A stale session calls onClose once and leaves the view as it was, which is
// why both still show the search.
it.each<[ErrorCode, number, string]>([
  ['ERR_BUSY', 0, 'searching'],
  ['ERR_STALE_SESSION', 1, 'searching'],
])('knows what a refusal means: %s', async (code, closed, status) => {
  const { type, enter, pass, refuse, shown, onClose } = await openLookup()
  refuse.mockReturnValueOnce(code)
  type('alice')
  enter()
  await pass(0)
  expect([onClose.mock.calls.length, shown()]).toEqual([closed, status])
})
