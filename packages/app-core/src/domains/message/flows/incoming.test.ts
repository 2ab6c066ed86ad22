import { describe, expect, it, vi } from 'vitest'
import { BOB } from '../testing/account.ts'
import { BOBS_DEVICE, chat, fromAlice, fromBob } from '../testing/chat.ts'

const EVE = 'did:vq:e0e00000000000000000000000000000'

describe('a message from the peer', () => {
  it('is shown and counted once, live and by pull', async () => {
    const { appendIncomingMessage, conversation } = await chat()
    expect(appendIncomingMessage(BOB, fromBob(1))).toBe('accepted')
    expect(appendIncomingMessage(BOB, fromBob(1, 'not the same'))).toBe('accepted')
    expect(conversation()).toMatchObject({ unread: 1, messages: [{ text: 'text 1' }] })
    expect(conversation()?.messages).toHaveLength(1)
  })

  it('takes the place of its placeholder', async () => {
    const { appendIncomingMessage, appendUndecryptable, conversation, leave, installation } =
      await chat()
    appendUndecryptable(BOB, { id: `${BOBS_DEVICE}:1`, ts: 1001, order: fromBob(1).order })
    appendIncomingMessage(BOB, fromBob(2))
    expect(conversation()).toMatchObject({ unread: 2, messages: [{ text: '' }, {}] })
    appendIncomingMessage(BOB, fromBob(1))
    appendUndecryptable(BOB, { id: `${BOBS_DEVICE}:1`, ts: 1001 })
    const shown = { unread: 2, messages: [{ text: 'text 1' }, { text: 'text 2' }] }
    expect(conversation()).toMatchObject(shown)
    await leave()
    expect((await chat(installation)).conversation()).toMatchObject(shown)
  })

  it('is refused from whom the user blocked, and leaves no trace', async () => {
    const { appendIncomingMessage, app, state } = await chat()
    app.blocked.add(EVE)
    expect(appendIncomingMessage(EVE, fromBob(1))).toBe('rejected')
    expect(state.snapshot()).toHaveLength(1)
  })

  it('that comes late is old news, and hides nothing that is stored around it', async () => {
    const first = await chat()
    for (let seq = 2; seq <= 62; seq++) first.appendIncomingMessage(BOB, fromBob(seq))
    first.markRead(first.convId)
    await first.leave()

    const { appendIncomingMessage, conversation, storage, convId } = await chat(first.installation)
    appendIncomingMessage(BOB, fromBob(1))
    expect(conversation()).toMatchObject({ unread: 0, hasMore: true })
    await storage.loadOlderMessages(convId)
    await storage.loadOlderMessages(convId)
    const seqs = conversation()?.messages.map(({ order }) => order?.seq)
    expect(seqs).toEqual(Array.from({ length: 62 }, (_, i) => i + 1))
  })

  it('brings a hidden conversation back, which an own one does not', async () => {
    const { appendIncomingMessage, appendSyncedSent, prefs, conversationSessionId, convId } =
      await chat()
    const sessionId = conversationSessionId(convId) ?? ''
    prefs.setHidden(sessionId, true)
    appendSyncedSent(BOB, fromAlice(1))
    expect(prefs.isConvVisible(sessionId)).toBe(false)
    appendIncomingMessage(BOB, fromBob(1))
    expect(prefs.isConvVisible(sessionId)).toBe(true)
  })

  it.each([
    ['in sight', true, true, 0, 1],
    ['open behind other windows', true, false, 0, 0],
    ['closed', false, true, 1, 0],
  ])('in a conversation that is %s', async (_, open, foreground, unread, receipts) => {
    const { appendIncomingMessage, setActiveConversation, convId, app, far, conversation } =
      await chat()
    const readSender = vi.fn()
    far.read = readSender
    app.foreground = foreground
    if (open) setActiveConversation(convId)
    appendIncomingMessage(BOB, fromBob(1))
    expect([conversation()?.unread, readSender.mock.calls.length]).toEqual([unread, receipts])
  })
})

it('shows what another device of the account wrote as sent, and ready for receipts', async () => {
  const { appendSyncedSent, markSentRead, rows, convId } = await chat()
  appendSyncedSent(BOB, fromAlice(3))
  appendSyncedSent(BOB, fromAlice(3))
  const sent = { fromMe: true, text: 'text 3', sentSeq: 3, sentDev: 'aa'.repeat(16) }
  expect(rows(convId)).toEqual([expect.objectContaining({ ...sent, status: 'sent' })])
  markSentRead(BOB, [{ deviceHex: 'AA'.repeat(16), seq: 3 }])
  expect(rows(convId)).toMatchObject([{ status: 'read' }])
})

it('takes reactions out of the texts of earlier builds', async () => {
  const { appendIncomingMessage, rows, convId, state } = await chat()
  appendIncomingMessage(BOB, fromBob(1))
  const react = (seq: number, e: string) =>
    appendIncomingMessage(BOB, fromBob(seq, `\0\0react:{"t":"${BOBS_DEVICE}:1","e":"${e}"}`))
  react(2, '👍')
  expect(rows(convId)).toMatchObject([{ reactions: { [BOB]: ['👍'] } }])
  react(3, '')
  expect(rows(convId)[0].reactions).toBeUndefined()
  expect(appendIncomingMessage(EVE, fromBob(4, '\0\0react:{"t":"x","e":"👍"}'))).toBe('accepted')
  expect(state.snapshot()).toHaveLength(1)
})
