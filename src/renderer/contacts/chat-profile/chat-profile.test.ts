/*
 * Runs the chat's profile and the stranger banner against a fake bridge. `openChat` hands out
 * prepared answers one by one, records which profiles are opened and closed, and shows the chat at
 * once, so loading has begun when it returns. A test then publishes snapshots through the newest
 * query and checks the view, the page in the chat's place and the last word on whether input is
 * pending. Answers arrive asynchronously, hence the waiting between steps.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type {
  ContactProfile,
  ContactProfileSnapshot,
  ContactProfileTarget,
} from '../../../bridge/contacts/index.ts'
import type { ErrorCode, LoadState } from '../../../bridge/index.ts'
import { ENTRIES } from '../../../main/features/contacts/profile-entries.ts'
import { fakeQuery } from '../../testing/fake-query.ts'
import { createChatProfile, pageOf } from './chat-profile.ts'
import { createStrangerBanner } from './stranger-banner.ts'

const session = { account: 'did:vq:alice', generation: 1 }

/**
 * The entries come from the main process's own table, so they can't drift from what a relation
 * really offers.
 */
const bob = (relation: ContactProfile['relation']): ContactProfile => ({
  relation,
  title: 'Bob',
  did: 'b0b',
  presence: { kind: 'unknown' },
  muted: false,
  entries: ENTRIES[relation],
})

const snapshotOf = (profile: LoadState<ContactProfile>): ContactProfileSnapshot => ({
  profile,
  editor: { status: 'closed' },
  notice: null,
  opened: null,
})
const ready = (relation: ContactProfile['relation']) =>
  snapshotOf({ status: 'ready', value: bob(relation) })

// The stub doesn't run its callback, so the focus that returns after `closeProfilePage` isn't
// covered here.
beforeEach(() => void vi.stubGlobal('requestAnimationFrame', vi.fn()))

/** A chat whose profiles begin as the test says, or are refused. */
function openChat(kind: 'direct' | 'group', ...answers: (ContactProfileSnapshot | ErrorCode)[]) {
  const log: string[] = []
  const queries: ReturnType<typeof fakeQuery<ContactProfileSnapshot>>[] = []
  const host = {
    onInputPending: vi.fn(),
    onNotice: vi.fn(),
    onError: vi.fn(),
    onOpened: vi.fn(),
    onFocusComposer: vi.fn(),
  }

  // A string stands for a refusal: it is logged as opened but gets no query and no close. When the
  // prepared answers run out, a ready contact is given.
  async function api({ target }: { target: ContactProfileTarget }) {
    // Members are logged by message, as in 'open a', and the peer as 'open conversation'.
    const name = 'messageId' in target ? target.messageId : target.kind
    const answer = answers.shift() ?? ready('contact')
    log.push(`open ${name}`)
    if (typeof answer === 'string') return { ok: false, error: { code: answer } } as const
    const query = fakeQuery(session, answer)
    queries.push(query)
    const value = {
      ...query,
      session,
      target,
      // Accepts each command without changing anything; the profile moves only through published
      // snapshots or a new opening.
      execute: async ({ requestId }: { requestId: string }) =>
        ({ ok: true, value: { outcome: 'accepted', requestId } }) as const,
      close: () => void log.push(`close ${name}`),
    }
    return { ok: true, value } as const
  }

  const profile = createChatProfile({ api, session, conversation: { id: '1', kind }, ...host })
  onTestFinished(profile.close)
  profile.setShown(true)
  return {
    ...profile,
    ...host,
    log,
    // Undefined if the host was never told, which is the case in a group.
    isPending: () => host.onInputPending.mock.lastCall?.[0],
    page: () => pageOf(profile.view.get())?.status,
    now: (snapshot: ContactProfileSnapshot) => queries.at(-1)?.publish(snapshot),
    invalidate: () => queries.at(-1)?.emit({ kind: 'invalidated' }),
    settled: () =>
      vi.waitFor(() => expect(profile.view.get().snapshot.profile.status).not.toBe('loading')),
  }
}

it('waits for the first word of the peer, which may be that they are still loading', async () => {
  const chat = openChat('direct', 'ERR_CONTACT_PROFILE_LOAD', snapshotOf({ status: 'loading' }))
  expect(chat.isPending()).toBe(true)
  await chat.settled()
  expect([chat.page(), chat.isPending()]).toEqual(['failed', true])
  chat.closeProfilePage()
  expect([chat.page(), chat.isPending()]).toEqual([undefined, true])

  // Opening the panel tries the failed load again. The second answer is still loading, yet it is
  // an answer, so the peer is no longer missing and input is freed. The log holds two openings and
  // no close, because the first was refused.
  chat.toggleDirectInfo()
  await vi.waitFor(() => expect(chat.isPending()).toBe(false))
  expect([chat.page(), chat.view.get().info, chat.log.length]).toEqual([undefined, true, 2])
})

it('leaves the chat to those who have no profiles', async () => {
  // This code doesn't count as missing the peer, so input is freed and no page appears. With
  // neither card nor panel open, no error is reported either.
  const chat = openChat('direct', 'ERR_CAPABILITY_UNAVAILABLE')
  await vi.waitFor(() => expect(chat.isPending()).toBe(false))
  expect([chat.page(), chat.onError.mock.calls]).toEqual([undefined, []])
})

it('shows nothing but the page of a blocked peer, until it is known that they are not', async () => {
  const chat = openChat('direct')
  await chat.settled()
  chat.toggleDirectInfo()
  // Being blocked is enough to bring up the page, though nobody opened it, and it holds the input
  // as well.
  chat.now(ready('blocked'))
  expect([chat.page(), chat.isPending()]).toEqual(['ready', true])
  const error = { code: 'ERR_CONTACT_PROFILE_LOAD' } as const
  // Neither state carries an earlier value, so the `previous` that is expected must come from the
  // remembered blocked peer.
  for (const profile of [{ status: 'loading' }, { status: 'failed', error }] as const) {
    chat.now(snapshotOf(profile))
    expect(pageOf(chat.view.get())).toEqual({ ...profile, previous: bob('blocked') })
  }
  chat.invalidate()
  expect([chat.page(), chat.isPending()]).toEqual(['failed', true])

  // Refreshing lifts the invalidation and opens the profile anew. The default answer is a contact,
  // which clears the block.
  chat.execute({ action: 'refresh' })
  await vi.waitFor(() => expect(chat.isPending()).toBe(false))
  expect(chat.page()).toBe(undefined)
})

it('closes what was open when the profile fails, and says so once', async () => {
  const chat = openChat('direct')
  await chat.settled()
  chat.toggleDirectInfo()
  const error = { code: 'ERR_CONTACT_PROFILE_LOAD' } as const
  // The peer was received before, so the failure closes the panel without holding the input or
  // showing a page.
  chat.now(snapshotOf({ status: 'failed', error, previous: bob('contact') }))
  expect([chat.view.get().info, chat.page(), chat.isPending()]).toEqual([false, undefined, false])
  expect(chat.onError.mock.calls).toEqual([['ERR_CONTACT_PROFILE_LOAD']])
})

it('asks in a group about nobody but the one who was pressed, and in no other tab', async () => {
  const chat = openChat('group', ready('contact'), ready('stranger'), 'ERR_CONTACT_SELF')
  const trigger = {} as Element
  const press = (messageId: string) =>
    chat.openMember({ kind: 'message-author', conversationId: '1', messageId }, trigger)
  press('a')
  await chat.settled()
  press('b')
  await chat.settled()
  // In a group the profile lives as long as the card, so this logs 'close b'. Pressing 'b' had
  // closed 'a' first in the same way.
  chat.closeCard()
  // The user's own message is refused, which takes the card away without an error.
  press('mine')
  await vi.waitFor(() => expect(chat.view.get().card).toBe(undefined))
  expect(chat.onError).not.toHaveBeenCalled()
  press('c')
  await chat.settled()
  chat.setShown(false)
  expect(chat.log).toEqual([
    'open a',
    'close a',
    'open b',
    'close b',
    'open mine',
    'open c',
    'close c',
  ])
  expect(chat.onInputPending).not.toHaveBeenCalled()
})

it('offers a stranger again only when the user comes back to the window', async () => {
  const onError = vi.fn()
  const api = vi.fn(
    async () => ({ ok: false, error: { code: 'ERR_CONTACT_BANNER_LOAD' } }) as const,
  )
  const banner = createStrangerBanner({ api, session, conversationId: '1', onError })
  banner.setForeground(true)
  await vi.waitFor(() => expect(onError).toHaveBeenCalledTimes(1))
  // Already in front, so nothing is asked again. Only going away and coming back leads to the
  // second call.
  banner.setForeground(true)
  expect(api).toHaveBeenCalledTimes(1)
  banner.setForeground(false)
  banner.setForeground(true)
  await vi.waitFor(() => expect(onError).toHaveBeenCalledTimes(2))
  // After closing, the same going and coming leaves the count at two.
  banner.close()
  banner.setForeground(false)
  banner.setForeground(true)
  expect(api).toHaveBeenCalledTimes(2)
})
