import { describe, expect, it, vi } from 'vitest'
import { ALICE, BOB } from '../testing/account.ts'
import { BOBS_DEVICE, chat, fromBob } from '../testing/chat.ts'
import { OWN_DEVICE } from '../testing/messenger.ts'
import { editorMatchesAuthor } from './mutations.ts'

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

describe('an edit', () => {
  it('changes an own text here and there, and keeps what stood before', async () => {
    const { sent, editMessage, convId, rows, clock, far } = await chat()
    const editSender = vi.fn(async () => {})
    far.edit = editSender
    await sent(7)
    const id = `${OWN_DEVICE}:7`
    clock.now = 2000
    expect(editMessage(convId, id, ' two ')).toBe(true)
    expect(editMessage(convId, id, 'two')).toBe(false)
    expect(editMessage(convId, id, ' ')).toBe(false)
    clock.now = 3000
    editMessage(convId, id, 'three')
    expect(rows(convId)).toMatchObject([
      {
        text: 'three',
        editedAt: 3000,
        edits: [
          { text: 'text 7', ts: 1000 },
          { text: 'two', ts: 2000 },
          { text: 'three', ts: 3000 },
        ],
      },
    ])
    expect(editSender.mock.calls).toEqual([
      [{ peerDid: BOB }, id, 'two', undefined],
      [{ peerDid: BOB }, id, 'three', undefined],
    ])
  })

  it('comes from the author only, and the newest counts', async () => {
    const { appendIncomingMessage, applyIncomingEditByPeer, editMessage, convId, rows } =
      await chat()
    const id = `${BOBS_DEVICE}:1`
    appendIncomingMessage(BOB, fromBob(1))
    expect(editMessage(convId, id, 'not mine')).toBe(false)
    applyIncomingEditByPeer(BOB, id, 'forged', 5000, { did: 'did:vq:e0e' })
    applyIncomingEditByPeer(BOB, id, 'third', 4000, { did: BOB })
    applyIncomingEditByPeer(BOB, id, 'second', 3000, { did: BOB })
    expect(rows(convId)).toMatchObject([{ text: 'third', editedAt: 4000 }])
    const preview = { url: 'https://a.example/', title: 'A' }
    applyIncomingEditByPeer(BOB, id, 'third', 6000, { did: BOB }, preview)
    expect(rows(convId)).toMatchObject([{ editedAt: 4000, linkPreview: preview, edits: [{}, {}] }])
  })
})

it('finds a message whose id a stranger had taken first', async () => {
  const { appendIncomingMessage, applyIncomingEditByPeer, applyIncomingReaction, convId, rows } =
    await chat()
  const { id } = fromBob(1)
  appendIncomingMessage(BOB, { ...fromBob(1), id: `${id}~b0b` })
  applyIncomingEditByPeer(BOB, id, 'edited', 2000, { did: BOB })
  applyIncomingReaction(BOB, id, BOB, '👍', 'add')
  expect(rows(convId)).toMatchObject([{ text: 'edited', reactions: { [BOB]: ['👍'] } }])
})

it('adds a reaction and takes it back, on both sides', async () => {
  const { appendIncomingMessage, applyIncomingReaction, sendReaction, convId, rows, far } =
    await chat()
  const reactionSender = vi.fn(async () => {})
  far.reaction = reactionSender
  const id = `${BOBS_DEVICE}:1`
  appendIncomingMessage(BOB, fromBob(1))
  applyIncomingReaction(BOB, id, BOB, '🎉', 'add')
  applyIncomingReaction(BOB, id, BOB, '🎉', 'add')
  expect(sendReaction(convId, id, '👍')).toBe(true)
  expect(rows(convId)[0].reactions).toEqual({ [BOB]: ['🎉'], me: ['👍'] })
  expect(sendReaction(convId, id, '👍')).toBe(false)
  applyIncomingReaction(BOB, id, BOB, '🎉', 'remove')
  expect(rows(convId)[0].reactions).toBeUndefined()
  expect(reactionSender.mock.calls).toEqual([
    [{ peerDid: BOB }, id, '👍', 'add'],
    [{ peerDid: BOB }, id, '👍', 'remove'],
  ])
})

it('brings the peer the preview of a page, which nobody else fetches', async () => {
  const { sent, schedulePreview, convId, rows, far } = await chat()
  const editSender = vi.fn(async () => {})
  far.edit = editSender
  await sent(7)
  const id = `${OWN_DEVICE}:7`
  schedulePreview(convId, id, 'see https://a.example for more')
  const preview = { url: 'https://a.example/', title: 'A page' }
  await vi.waitFor(() => expect(editSender).toHaveBeenCalled())
  expect(editSender.mock.calls).toEqual([[{ peerDid: BOB }, id, 'text 7', undefined, preview]])
  expect(rows(convId)).toMatchObject([{ linkPreview: preview }])
})
