import type { ChatMessage } from '@quorl/app-core/domains/message'
import { AppCoreError } from '@quorl/app-core/lib'
import type { DesktopDatabase } from '@quorl/persistence/database'
import { expect, it, vi } from 'vitest'
import { currentDatabase, dbWrite } from '../../../../packages/persistence/src/testing/database.ts'
import { createBegunChanges } from './begun-changes.ts'

/** One run of the program, which makes each change as the test says. */
function run(db: DesktopDatabase, make: (messageId: string) => Promise<void>) {
  const made: string[] = []
  const edit = (_: string, messageId: string, text: string) => {
    made.push(`${messageId} ${text}`)
    return make(messageId)
  }
  const row: ChatMessage = { id: 'm', text: '', ts: 0, fromMe: true, status: 'sent' }
  const ports = {
    core: { messages: { getConversation: () => undefined } },
    data: {
      database: { getAccountDb: () => db, dbWrite },
      messages: { findStoredRows: async () => [row], flushWrites: async () => true },
      serverTimeNow: () => 1,
    },
    syncOffline: async () => 0,
  }
  return { ...createBegunChanges({ edit, react: edit }, ports), made }
}

it('makes cut-off changes again beside one that cannot leave, but no later one of its message', async () => {
  const db = await currentDatabase()
  const killed = run(db, () => new Promise(() => {}))
  for (const [messageId, text] of [
    ['a', '1'],
    ['gone', '2'],
    ['a', '3'],
    ['b', '4'],
  ]) {
    void killed.edit('chat', messageId, text)
    await vi.waitFor(() => expect(killed.made).toContain(`${messageId} ${text}`))
  }

  const cutOff = run(db, async (messageId) => {
    if (messageId === 'a') throw new Error('ERR_WAKU_TIMEOUT')
    if (messageId === 'gone') throw new AppCoreError('ERR_NO_DEVICES', '')
  })
  await expect(cutOff.catchUp()).rejects.toThrow('ERR_WAKU_TIMEOUT')
  expect(cutOff.made).toEqual(['a 1', 'gone 2', 'b 4'])

  const back = run(db, async () => {})
  await back.catchUp()
  expect(back.made).toEqual(['a 1', 'a 3'])
})
