import { setImmediate as turn } from 'node:timers/promises'
import { messageStateOf } from '@quorl/app-core/api'
import { createMessageMutations } from '@quorl/app-core/domains/message'
import { expect, it, vi } from 'vitest'
import { offlineCore } from '../../../../test/headless/offline-core.ts'
import { createChatActions } from './chat-actions.ts'

const nothing = () => {}

/** A chat with one own text, whose edits leave once `sent` is done. */
function chatOf(text: string, { sent = Promise.resolve(), now = (): number => 2 } = {}) {
  const core = offlineCore()
  const state = messageStateOf(core)
  state.ownerDid = 'did:vq:a11ce'
  const id = `${'0d'.repeat(16)}:7`
  const row = { id, fromMe: true, text, ts: 1 }
  state.conversations = [{ id: 'c1', did: 'did:vq:b0b', messages: [row], unread: 0 }]
  const edit = vi.fn(() => sent)
  const senders = { text: null, read: null, edit, reaction: null }
  const mutations = createMessageMutations(state, {
    accountDid: () => state.ownerDid ?? '',
    allowsIncoming: () => true,
    writeMessage: nothing,
    changeStoredRows: nothing,
    findStoredRows: async () => [],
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
    sendMessage: nothing,
    sendWritten: nothing,
  }
  const runtime = { reconcileReactions: async () => {} }
  const actions = createChatActions(core, senders, timeline, runtime, now)
  const shown = () => core.messages.getConversation('c1')?.messages[0].text
  return { id, edit, mutations, actions, shown }
}

it('takes no correction back when the preview of its link comes meanwhile', async () => {
  const { promise: sent, resolve: arrive } = Promise.withResolvers<void>()
  const text = 'http://a.example teh'
  const { id, edit, mutations, actions } = chatOf(text, { sent })

  const edited = actions.edit('c1', id, 'http://a.example the')
  mutations.schedulePreview('c1', id, text)
  await turn()
  arrive()
  await edited
  await vi.waitFor(() => expect(edit).toHaveBeenCalledTimes(2))
  const texts = edit.mock.calls.map(([, , text]: unknown[]) => text)
  expect(texts).toEqual(Array(2).fill('http://a.example the'))
})

it('shows the last edit also where the clock was set back since the one before', async () => {
  let time = 60_000
  const { id, actions, shown } = chatOf('one', { now: () => time })
  await actions.edit('c1', id, 'two')
  time = 2
  await actions.edit('c1', id, 'three')
  expect(shown()).toBe('three')
})
