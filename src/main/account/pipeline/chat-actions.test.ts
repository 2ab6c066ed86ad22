import { setImmediate as turn } from 'node:timers/promises'
import { messageStateOf } from '@quorl/app-core/api'
import { createMessageMutations } from '@quorl/app-core/domains/message'
import { expect, it, vi } from 'vitest'
import { offlineCore } from '../../../../test/headless/offline-core.ts'
import { createChatActions } from './chat-actions.ts'

const nothing = () => {}

it('takes no correction back when the preview of its link comes meanwhile', async () => {
  const core = offlineCore()
  const state = messageStateOf(core)
  state.ownerDid = 'did:vq:a11ce'
  const id = `${'0d'.repeat(16)}:7`
  const row = { id, fromMe: true, text: 'http://a.example teh', ts: 1 }
  state.conversations = [{ id: 'c1', did: 'did:vq:b0b', messages: [row], unread: 0 }]
  const { promise: sent, resolve: arrive } = Promise.withResolvers<void>()
  const edit = vi.fn(() => sent)
  const senders = { text: null, read: null, edit, reaction: null }
  const mutations = createMessageMutations(state, {
    accountDid: () => state.ownerDid ?? '',
    allowsIncoming: () => true,
    writeMessage: nothing,
    changeStoredRows: nothing,
    editSender: () => edit,
    reactionSender: () => null,
    applyReactionLocal: nothing,
    fetchLinkPreview: async (url) => ({ url, title: 'A' }),
  })
  const timeline = {
    ...mutations,
    applyReactionLocal: nothing,
    findStoredRows: async () => [],
    groupRules: { requireSend: nothing, signPub: () => undefined },
    sendGroupMessage: nothing,
    sendWritten: nothing,
  }
  const runtime = { reconcileReactions: async () => {} }
  const actions = createChatActions(core, senders, timeline, runtime, () => 2)

  const edited = actions.edit('c1', id, 'http://a.example the')
  mutations.schedulePreview('c1', id, row.text)
  await turn()
  arrive()
  await edited
  await vi.waitFor(() => expect(edit).toHaveBeenCalledTimes(2))
  const texts = edit.mock.calls.map(([, , text]: unknown[]) => text)
  expect(texts).toEqual(Array(2).fill('http://a.example the'))
})
