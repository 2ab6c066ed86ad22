/*
 * Checks the control behind the self-check page without drawing it: what its store holds after
 * answers, failures, events and closing. Each test hands in a client with just the methods it
 * needs and reads the state afterwards.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { ApplicationEvent, DesktopClient } from '../../bridge/index.ts'
import { createFoundationCheck } from './foundation-check.ts'

const session = { account: null, generation: 1 }
const snapshot = { session, revision: 1, conversations: [], loaded: false, syncing: false }

function openCheck(client: Partial<DesktopClient>) {
  // The cast lets a test leave methods out. Calling one that is left out throws inside the action
  // and ends as the general error code.
  const control = createFoundationCheck(client as DesktopClient)
  return { ...control, state: () => control.view.get() }
}

beforeEach(() => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Vitest runs a function returned from beforeEach as cleanup after the test.
  return () => warn.mockRestore()
})

it('shows three answers together or none of them, and why', async () => {
  const getSnapshot = async () => snapshot
  const fails = (message: string) => () => Promise.reject(new Error(message))
  // The snapshot is answered before the identity fails, and still must not be shown.
  const { refresh, state } = openCheck({ getSnapshot, getIdentity: fails('ERR_STALE_SESSION') })
  await refresh()
  expect(state()).toMatchObject({ connected: false, busy: false, error: 'ERR_STALE_SESSION' })
  expect(state().snapshot).toBeUndefined()

  // This message does not have the form of a code, so the general one takes its place.
  const other = openCheck({ getSnapshot: fails('it broke') })
  await other.refresh()
  expect(other.state().error).toBe('ERR_SELF_CHECK_REQUEST')
})

it('follows the snapshots until they are no longer wanted', async () => {
  const release = vi.fn()
  const subscribe = vi.fn(async (listener: (event: ApplicationEvent) => void) => {
    listener({ kind: 'snapshot', connection: 'a', snapshot })
    return release
  })
  const control = openCheck({ subscribe })
  await control.subscribe()
  // The second call finds a subscription and makes no other, which is why events stays at 1.
  await control.subscribe()
  expect(control.state()).toMatchObject({ events: 1, connected: true, subscribed: true, snapshot })

  // Calls the listener as the main process would. The snapshot goes, but the subscription stands.
  subscribe.mock.lastCall?.[0]({ kind: 'invalidated', connection: 'a' })
  expect(control.state()).toMatchObject({ events: 2, connected: false, subscribed: true })
  expect(control.state().snapshot).toBeUndefined()
  await control.unsubscribe()
  expect([release.mock.calls.length, control.state().subscribed]).toEqual([1, false])
})

it('asks one thing at a time, and shows nothing that comes after the page has gone', async () => {
  const answer = Promise.withResolvers<never>()
  const writeSelfCheck = vi.fn(() => answer.promise)
  const control = openCheck({ writeSelfCheck })
  const writing = control.write()
  // Returns at once because the first write is still busy. Without that guard the test would hang
  // here.
  await control.write()
  expect([writeSelfCheck.mock.calls.length, control.state().busy]).toEqual([1, true])
  control.close()
  answer.reject(new Error('ERR_CONNECTION_CLOSED'))
  await writing
  // Still the empty text set when the write began, as the rejection came after close.
  expect(control.state().error).toBe('')
})
