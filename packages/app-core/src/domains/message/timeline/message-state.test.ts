/*
 * Tests `MessageState` on its own, without a database. `timeline` builds a state whose writes and
 * notifications are recorded, and its `touch` does what a writer does: replace a conversation,
 * then ask for it to be persisted. The cases cover merge batches, failing listeners,
 * synchronisation status, local ids and commands.
 */
import { describe, expect, it, vi } from 'vitest'
import type { Conversation } from './message.ts'
import { MessageState } from './message-state.ts'

const chat = (id: string): Conversation => ({ id, did: '', messages: [], unread: 0 })

function timeline(...ids: string[]) {
  // 35 is `z` in base 36, which is where `mz-1` and `cz-2` below come from.
  const state = new MessageState({ serverTimeNow: () => 35 })
  const written: string[] = []
  const notified = vi.fn()
  // Assigned directly, without `emit`, so the recorded notifications start at none.
  state.conversations = ids.map(chat)
  state.bindPersistence((id) => written.push(id))
  state.subscribe(notified)
  const touch = (id: string) => {
    state.replace(id, (conversation) => ({ ...conversation, unread: conversation.unread + 1 }))
    state.persistConversation(id)
  }
  return { state, written, notified, touch }
}

describe('a merge batch', () => {
  // The first end only lowers the depth from 2 to 1, so nothing is written yet although the rows
  // have changed. `c2` is touched twice but written once, and before `c1`, because a set keeps the
  // order of first insertion.
  it('writes each conversation and notifies once, when the outermost one ends', () => {
    const { state, written, notified, touch } = timeline('c1', 'c2')
    state.beginMergeBatch()
    state.beginMergeBatch()
    touch('c2')
    touch('c1')
    touch('c2')
    state.endMergeBatch()
    expect(state.snapshot().map(({ unread }) => unread)).toEqual([1, 2])
    expect([written, notified.mock.calls.length]).toEqual([[], 0])
    state.endMergeBatch()
    expect([written, notified.mock.calls.length]).toEqual([['c2', 'c1'], 1])
  })

  // The depth stays at 0 instead of falling to -1, where the next batch would begin at 0 and hold
  // nothing back.
  it('that nobody began ends without harm', () => {
    const { state, written, notified, touch } = timeline('c1')
    state.endMergeBatch()
    expect(notified).not.toHaveBeenCalled()
    touch('c1')
    expect([written, notified.mock.calls.length]).toEqual([['c1'], 1])
  })
})

// `notified` is subscribed twice, before and after the failing listener, so two calls show that
// the one behind it was reached.
it('goes on when a listener fails, so that no message is lost with it', () => {
  const { state, notified } = timeline()
  state.subscribe(() => {
    throw new Error('drawing failed')
  })
  state.subscribe(notified)
  state.emit()
  expect(notified).toHaveBeenCalledTimes(2)
})

// Five calls follow, but the first reset and the second `setSyncing(true)` change nothing, which
// leaves three notices. The open batch delays none of them.
it('tells of the synchronisation only what is new, batch or not', () => {
  const { state } = timeline()
  const seen: string[] = []
  state.subscribeSync(() => seen.push(`${state.isSyncing()} ${state.hasSynced()}`))
  state.beginMergeBatch()
  state.resetSyncStatus()
  state.setSyncing(true)
  state.setSyncing(true)
  state.markSyncedOnce()
  state.resetSyncStatus()
  expect(seen).toEqual(['true false', 'true true', 'false false'])
})

it('counts everything that it names with one counter', () => {
  const { state } = timeline()
  expect([state.nextLocalId('m'), state.nextLocalId('c'), state.idSequence]).toEqual([
    'mz-1',
    'cz-2',
    2,
  ])
})

it('calls the command that is bound last, and names the one that is missing', () => {
  const { state } = timeline()
  expect(() => state.requireCommand('resend')).toThrow('message command resend has not been')
  state.bindCommands({ resend: () => 'old' })
  state.bindCommands({ resend: (id: string) => `again ${id}` })
  expect(state.requireCommand('resend')('m1')).toBe('again m1')
})
