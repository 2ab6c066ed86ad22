/*
 * Tests the messages client against a transport that plays back prepared answers and notes the
 * operations asked for. The cases follow a conversation's life: when it is opened, when calls
 * share that opening, and what makes the client forget it.
 */
import { expect, it, vi } from 'vitest'
import type { HandleEvent } from '../index.ts'
import type { MessagesThreadData } from './messages.ts'
import { createMessagesClient } from './messages-client.ts'

type Event = HandleEvent<MessagesThreadData>

const accepted = { ok: true, value: undefined }
const failed = (code: string) => ({ ok: false, error: { code } })

/** Answers in their order; all others are accepted. `asked` lists the operations. */
function openClient(...answers: unknown[]) {
  const asked: string[] = []
  const listeners = new Set<(event: Event) => void>()
  const client = createMessagesClient(
    {
      async invoke(request) {
        asked.push((request as { operation: string }).operation)
        return answers.shift() ?? accepted
      },
      listen(listener) {
        const hear = listener as (event: unknown) => void
        listeners.add(hear)
        return () => void listeners.delete(hear)
      },
    },
    { available: true },
  )
  const tell = (event: Event) => {
    // Goes over a copy, since a listener may leave while it is being told.
    for (const listener of [...listeners]) listener(event)
  }
  return { ...client, asked, tell }
}

const opened = { ok: true, value: 'h1' }

// Both drafts wait for the first `open` and get its failure. The third opens again and is then
// sent. `c2` is another conversation, which explains the last `open`.
it('opens a conversation once for the calls that wait for it, and anew after a failure', async () => {
  const { thread, sendText, asked } = openClient(failed('ERR_MESSAGES_COMMAND'), opened)
  const chat = thread('c1')

  const first = await Promise.all([chat.setDraft('a'), chat.setDraft('b')])
  expect(first).toEqual([failed('ERR_MESSAGES_COMMAND'), failed('ERR_MESSAGES_COMMAND')])
  expect(await chat.setDraft('c')).toEqual(accepted)
  await sendText({ conversationId: 'c2', text: 'hi', requestId: 'r' })

  expect(asked).toEqual(['open', 'open', 'setDraft', 'open', 'sendText'])
})

// The session can end at a request after a successful opening, or at the opening itself. Either
// way the old thread answers by itself from then on, and asking for the conversation yields a new
// one.
it.each<[string, unknown[]]>([
  ['its session is over', [opened, failed('ERR_STALE_SESSION')]],
  ['nobody is signed in', [failed('ERR_UNAUTHENTICATED')]],
])('asks no more for a conversation when %s', async (_, answers) => {
  const { thread, asked } = openClient(...answers)
  const old = thread('c1')
  await old.setDraft('a')
  // Forgets the requests made so far, so that the check below sees just those of the second draft.
  asked.length = 0

  expect(await old.setDraft('b')).toEqual(failed('ERR_STALE_SESSION'))
  expect(asked).toEqual([])
  expect(thread('c1')).not.toBe(old)
})

it('hears of its own conversation only, until that is over', async () => {
  const { thread, tell } = openClient(opened)
  const old = thread('c1')
  const heard: string[] = []
  await old.subscribe((change) => heard.push(change.kind))

  // Another handle's event, which must not reach the listener.
  tell({ handle: 'h2', change: { kind: 'error', error: { code: 'ERR_MESSAGES_LOAD' } } })
  tell({ handle: 'h1', change: { kind: 'invalidated' } })

  expect(heard).toEqual(['invalidated'])
  expect(thread('c1')).not.toBe(old)
})

// The conversation is opened once, but `subscribe` is sent twice: the first listener's failure
// must not be handed to the second.
it('subscribes for the second listener where that failed for the first', async () => {
  const { thread, asked } = openClient(opened, failed('ERR_MESSAGES_COMMAND'))
  const chat = thread('c1')

  const outcomes = await Promise.allSettled([chat.subscribe(() => {}), chat.subscribe(() => {})])

  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'fulfilled'])
  expect(asked).toEqual(['open', 'subscribe', 'subscribe'])
})

it('forgets a conversation that nobody listens to: it would not hear of the end of its session', async () => {
  const { thread, asked } = openClient(opened)
  const old = thread('c1')
  const release = await old.subscribe(() => {})

  release()

  // Releasing returns nothing to wait for, so the test polls until `unsubscribe` has been sent.
  await vi.waitFor(() => expect(asked).toEqual(['open', 'subscribe', 'unsubscribe']))
  expect(thread('c1')).not.toBe(old)
})
