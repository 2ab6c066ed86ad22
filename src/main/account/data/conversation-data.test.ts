/*
 * Runs `createConversationData` against a real SQL driver in a temporary directory, with an
 * offline core and a key store held in memory. `open` builds all of it and hands back `setOnline`,
 * which plays the system's network events to whoever listens. The tests follow the connection
 * state, a failed load and an early close.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SystemLifecycleEvent } from '@quorl/platform-desktop/lifecycle'
import { createDesktopSqlDriver } from '@quorl/platform-desktop/sql'
import { expect, it, onTestFinished, vi } from 'vitest'
import { offlineCore } from '../../../../test/headless/offline-core.ts'
import { createConversationData } from './conversation-data.ts'

function open(readKey = async () => 'ab'.repeat(32)) {
  const directory = mkdtempSync(join(tmpdir(), 'quorl-data-'))
  onTestFinished(() => rmSync(directory, { recursive: true }))
  const core = offlineCore()
  const system = new Set<(event: SystemLifecycleEvent) => void>()
  const data = createConversationData(core, {
    driver: createDesktopSqlDriver({ directory }),
    secureStorage: { get: readKey, set: async () => {}, remove: async () => {} },
    did: `did:vq:${'a'.repeat(32)}`,
    deviceId: '0d'.repeat(16),
    systemLifecycle: {
      onEvent(listener) {
        system.add(listener)
        return () => system.delete(listener)
      },
    },
  })
  // Vitest runs these hooks in reverse order, so the data is closed before its directory is
  // removed.
  onTestFinished(data.close)
  function setOnline(onlineHint: boolean): void {
    for (const listener of system)
      listener({ type: 'network', onlineHint, interfacesChanged: false })
  }
  return { core, data, setOnline }
}

it('is connected when all steps are, and tells of each change once', async () => {
  const { data, setOnline } = open()
  // Loading ends with a notice of its own, which would add an entry to `seen` if the test
  // subscribed earlier.
  await data.ready
  const seen: string[] = []
  data.subscribe(() => seen.push(data.connection()))
  for (const step of ['store', 'store', 'waku', 'blocks'] as const) data.noteNetStep(step, 'ok')
  setOnline(false)
  setOnline(true)
  data.noteNetStep('waku', 'fail')
  // Seven calls give six entries, as the second `store` changes nothing. Going offline outweighs
  // three finished steps, and coming back needs no step to be repeated.
  expect(seen.join()).toBe('connecting,connecting,connected,failed,connected,failed')
})

it('knows that its database did not open, and shows no timeline in its place', async () => {
  const { core, data } = open(() => Promise.reject(new Error('the keyring is locked')))
  // `ready` completes even so: the failure is kept in `loadError`, and `load` then skips the
  // timeline.
  await data.ready
  expect([data.loadError, core.messages.isLoaded()]).toEqual(['ERR_CONVERSATIONS_LOAD', false])
})

it('that is closed while it loads reads no further, and leaves no database open', async () => {
  const { data } = open()
  const loadChats = vi.spyOn(data.messages, 'loadChatForDid')
  // Closing marks the data as closed at once, while the preferences are still being read. `load`
  // sees that before it turns to the chats, and `close` waits for it before closing the database.
  await data.close()
  expect([loadChats.mock.calls, data.database.getAccountDb()]).toEqual([[], null])
})
