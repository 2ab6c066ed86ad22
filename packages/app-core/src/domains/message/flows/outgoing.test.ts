import { describe, expect, it, vi } from 'vitest'
import { ServiceError } from '../../../gateways/index.ts'
import { BOB } from '../testing/account.ts'
import { dropRow } from '../timeline/index.ts'
import type { TextSender } from './delivery.ts'
import { createOutgoingMessages } from './outgoing.ts'
import { CONVERSATION, deliveryBy } from './testing/delivery.ts'

const OWN_DEVICE = '0d'.repeat(16)

function outgoing(send: TextSender) {
  const { state, ports, ...rest } = deliveryBy(send)
  const revokeIdentity = vi.fn(async () => {})
  const messages = createOutgoingMessages(state, {
    ...ports,
    nextId: () => ({ id: state.nextLocalId('m'), sequence: state.idSequence }),
    reviveConversation() {},
    isOnItsWay: () => true,
    sendExistingMedia: () => false,
    schedulePreview() {},
    revokeIdentity,
  })
  return { ...messages, ...rest, state, revokeIdentity }
}

it('gives a text the place and time of the clock that it left with', async () => {
  const leftAt = { l: 5000, c: 2 }
  const { sendMessage, rows, clock } = outgoing((_to, _text, { noteClock }) => {
    noteClock?.(leftAt)
    return new Promise(() => {})
  })
  clock.now = 9000
  sendMessage(CONVERSATION, 'hello')
  await vi.waitFor(() => expect(rows()).toMatchObject([{ order: leftAt, ts: 5000 }]))
})

describe('a text that does not leave', () => {
  it.each([
    ['with a code', new ServiceError('ERR_TIMEOUT', 'too late'), 'ERR_TIMEOUT: too late'],
    ['without one', new Error('too late'), 'too late'],
    ['without a word', new Error(''), '发送失败'],
  ])('fails with its reason, %s', async (_, error, reason) => {
    const { sendMessage, outbox, rows } = outgoing(() => Promise.reject(error))
    sendMessage(CONVERSATION, 'hello')
    await vi.waitFor(() =>
      expect(outbox.fail).toHaveBeenCalledWith(CONVERSATION, rows()[0].id, reason),
    )
  })

  it.each([
    ['no number', -1, OWN_DEVICE],
    ['half a number', 0.5, OWN_DEVICE],
    ['no device', 7, ''],
  ])('is not taken for sent when the answer has %s', async (_, seq, deviceHex) => {
    const { sendMessage, outbox, rows } = outgoing(async () => ({ seq, deviceHex }))
    sendMessage(CONVERSATION, 'hello')
    const refused = expect.stringMatching(/^ERR_SEND_ACK_INVALID: /)
    await vi.waitFor(() =>
      expect(outbox.fail).toHaveBeenCalledWith(CONVERSATION, rows()[0].id, refused),
    )
    expect(rows()[0].status).toBe('sending')
  })

  it.each([
    ['this account', 'did:vorlink:A11CE000000000000000000000000000', 1],
    ['the peer', BOB, 0],
  ])('signs out only for its own revocation: %s', async (_, subjectDid, times) => {
    const error = Object.assign(new ServiceError('ERR_DID_REVOKED'), { subjectDid })
    const { sendMessage, outbox, revokeIdentity } = outgoing(() => Promise.reject(error))
    sendMessage(CONVERSATION, 'hello')
    await vi.waitFor(() => expect(outbox.fail).toHaveResolved())
    await new Promise(setImmediate)
    expect(revokeIdentity).toHaveBeenCalledTimes(times)
  })
})

describe('a text to be translated', () => {
  it('is replaced by its translation, at the time when it was written', async () => {
    const sent = vi.fn(() => new Promise<never>(() => {}))
    const { sendMessageAutoTranslate, sendMessage, rows, clock } = outgoing(sent)
    const { promise, resolve } = Promise.withResolvers<{ translation: string; srcLang: string }>()
    sendMessageAutoTranslate(CONVERSATION, ' 你好 ', () => promise, sendMessage)
    expect(rows()).toMatchObject([{ text: '你好', status: 'translating' }])
    clock.now = 5000
    resolve({ translation: 'hello', srcLang: 'zh' })
    await vi.waitFor(() => expect(sent).toHaveBeenCalledWith(BOB, 'hello', expect.anything()))
    expect(rows()).toMatchObject([
      { text: 'hello', status: 'sending', ts: 1000, originalText: '你好', translatedFrom: 'zh' },
    ])
  })

  it('is not sent when it cannot be translated, or was deleted', async () => {
    const { sendMessageAutoTranslate, state, rows } = outgoing(vi.fn())
    const send = vi.fn()
    const onFailure = vi.fn()
    const untranslated = () => Promise.reject(new Error('no'))
    sendMessageAutoTranslate(CONVERSATION, 'a', untranslated, send, onFailure)
    await vi.waitFor(() => expect(onFailure).toHaveBeenCalled())
    expect(rows()).toMatchObject([{ text: 'a', status: 'translateFailed' }])

    const translated = Promise.resolve({ translation: 'b', srcLang: 'zh' })
    sendMessageAutoTranslate(CONVERSATION, 'b', () => translated, send)
    dropRow(state, CONVERSATION, rows()[1].id)
    await translated
    await new Promise(setImmediate)
    expect(send).not.toHaveBeenCalled()
  })
})
