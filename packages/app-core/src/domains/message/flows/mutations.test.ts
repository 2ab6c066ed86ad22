import { expect, it, vi } from 'vitest'
import { ALICE, BOB } from '../testing/account.ts'
import { MessageState } from '../timeline/index.ts'
import { createMessageMutations, editorMatchesAuthor } from './mutations.ts'

const KEY = 'ab'.repeat(32)

it.each([
  [{ editorDid: BOB, authorDid: BOB.toUpperCase().replace('VQ', 'vorlink') }, true],
  [{ editorDid: BOB, authorDid: ALICE }, false],
  [{ editorDid: '', authorDid: '' }, false],
  [{ privacy: true, editorDeviceHex: KEY.toUpperCase(), authorDeviceHex: KEY }, true],
  [{ privacy: true, editorDid: BOB, authorDid: BOB }, false],
])('knows the author of an edit: %j', (names, matches) => {
  expect(editorMatchesAuthor(names)).toBe(matches)
})

/** A chat with one own text. */
function chatOf(text: string, serverTimeNow = Date.now) {
  const state = new MessageState({ serverTimeNow })
  const row = { id: `${'0d'.repeat(16)}:7`, fromMe: true, text, ts: 1 }
  state.conversations = [{ id: 'c1', did: BOB, messages: [row], unread: 0 }]
  const preview = { url: 'https://a.example/', title: 'A page' }
  const editSender = vi.fn(async () => {})
  const mutations = createMessageMutations(state, {
    accountDid: () => ALICE,
    allowsIncoming: () => true,
    writeMessage() {},
    changeStoredRows() {},
    findStoredRows: async () => [],
    editSender: () => editSender,
    reactionSender: () => null,
    applyReactionLocal() {},
    fetchLinkPreview: async () => preview,
  })
  return { ...mutations, row, preview, editSender, shown: () => state.snapshot()[0].messages[0] }
}

it('brings the peer the preview of a page, which nobody else fetches', async () => {
  const text = 'see https://a.example for more'
  const { row, preview, editSender, schedulePreview, shown } = chatOf(text)
  schedulePreview('c1', row.id, text)
  await vi.waitFor(() => expect(editSender).toHaveBeenCalled())
  expect(editSender.mock.calls).toEqual([[{ peerDid: BOB }, row.id, text, undefined, preview]])
  expect(shown()).toMatchObject({ linkPreview: preview })
})

it('takes the newest edit of the own devices, also where this clock was ahead at the last one', () => {
  let now = 100
  const { row, editMessage, applyIncomingEdit, shown } = chatOf('one', () => now)
  const edit = (text: string, at: number) =>
    applyIncomingEdit('c1', row.id, text, at, { did: ALICE })
  editMessage('c1', row.id, 'two')
  now = 50
  edit('three', 40)
  expect(shown().text).toBe('three')
  edit('earlier', 30)
  expect(shown().text).toBe('three')
})
