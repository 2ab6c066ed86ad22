import { describe, expect, it, vi } from 'vitest'
import { ServiceError } from '../../../gateways/index.ts'
import { BOB } from '../testing/account.ts'
import { chat, fromBob } from '../testing/chat.ts'
import { OWN_DEVICE } from '../testing/messenger.ts'

describe('a text', () => {
  it('is there at once, and keeps its place when it is acknowledged', async () => {
    const { sendMessage, convId, lines, rows, attempts, state } = await chat()
    sendMessage(convId, '  hello\n')
    sendMessage(convId, ' \n')
    sendMessage(convId, 'again')
    const [id, next] = rows(convId).map((row) => row.id)
    expect(lines()).toEqual([
      [id, 'hello', 'sending'],
      [next, 'again', 'sending'],
    ])
    expect(rows(convId)[0].order).toEqual({
      l: 1000,
      c: 0,
      dev: '~~',
      seq: Number(id.split('-')[1]),
    })

    attempts[0].ack(7)
    await vi.waitFor(() => expect(lines()[0]).toEqual([`${OWN_DEVICE}:7`, 'hello', 'sent']))
    expect(lines()[1]).toEqual([next, 'again', 'sending'])
    expect(state.idSequence).toBe(3)
  })

  it('stands below what a device has written whose clock runs ahead', async () => {
    const { sendMessage, appendIncomingMessage, convId, rows } = await chat()
    const order = { l: 61_000, c: 4, dev: 'bb'.repeat(16), seq: 1 }
    appendIncomingMessage(BOB, { id: `${order.dev}:1`, text: 'hi', ts: 1000, order })
    sendMessage(convId, 'hello')
    expect(rows(convId).map(({ text }) => text)).toEqual(['hi', 'hello'])
  })

  it('stands below the one from before a restart, while that clock is still ahead', async () => {
    const first = await chat()
    const order = { l: 61_000, c: 4, dev: 'bb'.repeat(16), seq: 1 }
    first.appendIncomingMessage(BOB, { id: `${order.dev}:1`, text: 'hi', ts: 1000, order })
    await first.sent(1)
    await first.leave()

    const { sendMessage, convId, rows } = await chat(first.installation)
    sendMessage(convId, 'later')
    expect(rows(convId).map(({ text }) => text)).toEqual(['hi', 'text 1', 'later'])
  })

  it.each([
    ['goes back to the clock that it left with', 5000, { l: 5000, c: 2 }],
    ['goes back no further than the row above', 2000, { l: 3000, c: 0 }],
    ['stays when it leaves later than it was written', 12_000, { l: 9000, c: 0 }],
  ])('has an order that %s', async (_, leftAt, order) => {
    const { sendMessage, appendIncomingMessage, convId, rows, attempts, clock } = await chat()
    appendIncomingMessage(BOB, fromBob(1, 'hi', 3000))
    clock.now = 9000
    sendMessage(convId, 'hello')
    attempts[0].options.noteClock?.({ l: leftAt, c: 2 })
    expect(rows(convId)).toMatchObject([{ text: 'hi' }, { text: 'hello', order }])
  })

  it('is one row, even if the own copy is faster than the acknowledgement', async () => {
    const { sendMessage, appendSyncedSent, convId, lines, attempts } = await chat()
    sendMessage(convId, 'hello')
    const order = { l: 1001, c: 0, dev: OWN_DEVICE, seq: 7 }
    const copy = { id: `${OWN_DEVICE}:7`, text: 'hello', ts: 1002, seq: 7, order }
    appendSyncedSent(BOB, copy)
    attempts[0].ack(7)
    await vi.waitFor(() => expect(lines()).toEqual([[copy.id, 'hello', 'sent']]))
  })

  it('is not taken for a message that the peer forged in its name', async () => {
    const { sendMessage, appendIncomingMessage, convId, lines, attempts } = await chat()
    const order = { l: 1001, c: 0, dev: OWN_DEVICE, seq: 7 }
    sendMessage(convId, 'hello')
    appendIncomingMessage(BOB, { id: `${OWN_DEVICE}:7`, text: 'forged', ts: 1002, order })
    attempts[0].ack(7)
    await vi.waitFor(() =>
      expect(lines()).toEqual([
        [expect.stringContaining(`${OWN_DEVICE}:7~`), 'hello', 'sent'],
        [`${OWN_DEVICE}:7`, 'forged', undefined],
      ]),
    )
  })

  it('survives a program that ends after the first write of its acknowledgement', async () => {
    const { sendMessage, convId, lines, attempts, ports, outbox, leave, installation } =
      await chat()
    sendMessage(convId, 'hello')
    await attempts[0].options.rememberSeq?.(7)
    let writes = 0
    const dying =
      <Arguments extends unknown[], T>(write: (...args: Arguments) => Promise<T>) =>
      (...args: Arguments): Promise<T> =>
        writes++ === 0 ? write(...args) : new Promise(() => {})
    ports.upsertMessage = dying(ports.upsertMessage)
    ports.deleteMessage = dying(ports.deleteMessage)
    outbox.done = () => {}
    attempts[0].ack(7)
    await vi.waitFor(() => expect(lines()[0][2]).toBe('sent'))
    await leave()

    const next = await chat(installation)
    expect(next.lines()).toHaveLength(2)
    next.clock.now += 1000
    await next.outbox.tick()
    await vi.waitUntil(() => next.attempts.length)
    expect(next.attempts).toMatchObject([{ text: 'hello', options: { reuseSeq: 7 } }])
    next.attempts[0].ack(7)
    await vi.waitFor(() => expect(next.lines()).toEqual([[`${OWN_DEVICE}:7`, 'hello', 'sent']]))
  })
})

describe('a text that does not leave', () => {
  it.each([
    ['with a code', new ServiceError('ERR_TIMEOUT', 'too late'), 'ERR_TIMEOUT: too late'],
    ['without one', new Error('too late'), 'too late'],
    ['without a word', new Error(''), '发送失败'],
  ])('fails with its reason, %s', async (_, error, reason) => {
    const { sendMessage, convId, attempts, outbox } = await chat()
    const fail = vi.spyOn(outbox, 'fail')
    sendMessage(convId, 'hello')
    attempts[0].fail(error)
    await vi.waitFor(() => expect(fail).toHaveBeenCalledWith(convId, expect.any(String), reason))
  })

  it.each([
    ['no number', -1, OWN_DEVICE],
    ['half a number', 0.5, OWN_DEVICE],
    ['no device', 7, ''],
  ])('is not taken for sent when the answer has %s', async (_, seq, device) => {
    const { sendMessage, convId, lines, attempts, outbox } = await chat()
    const fail = vi.spyOn(outbox, 'fail')
    sendMessage(convId, 'hello')
    attempts[0].ack(seq, device)
    await vi.waitFor(() => expect(fail.mock.calls[0]?.[2]).toMatch(/^ERR_SEND_ACK_INVALID: /))
    expect(lines()[0][2]).toBe('sending')
  })

  it('waits for the engine', async () => {
    const { sendMessage, convId, lines, far, outbox, clock, attempts, sender } = await chat()
    const fail = vi.spyOn(outbox, 'fail')
    far.text = null
    sendMessage(convId, 'hello')
    await vi.waitFor(() => expect(fail).toHaveResolved())
    expect(lines()[0][2]).toBe('sending')
    far.text = sender
    clock.now += 1000
    await vi.waitFor(async () => {
      await outbox.tick()
      expect(attempts).toMatchObject([{ text: 'hello' }])
    })
  })

  it.each([
    ['this account', 'did:vorlink:A11CE000000000000000000000000000', true],
    ['the peer', BOB, false],
  ])('signs out only for its own revocation: %s', async (_, subjectDid, signedOut) => {
    const { sendMessage, convId, lines, attempts, app } = await chat()
    sendMessage(convId, 'hello')
    const error = Object.assign(new ServiceError('ERR_DID_REVOKED'), { subjectDid })
    attempts[0].fail(error)
    await vi.waitFor(() => expect(lines()[0][2]).toBe('failed'))
    expect(app.signedOut).toBe(signedOut)
  })
})

describe('a text to be translated', () => {
  it('is replaced by its translation, at the time when it was written', async () => {
    const { sendMessageAutoTranslate, sendMessage, convId, lines, rows, clock, attempts } =
      await chat()
    const { promise, resolve } = Promise.withResolvers<{ translation: string; srcLang: string }>()
    sendMessageAutoTranslate(convId, ' 你好 ', () => promise, sendMessage)
    expect(lines()).toEqual([[expect.any(String), '你好', 'translating']])
    clock.now = 5000
    resolve({ translation: 'hello', srcLang: 'zh' })
    await vi.waitFor(() => expect(attempts).toMatchObject([{ text: 'hello' }]))
    expect(rows(convId)).toMatchObject([
      { text: 'hello', status: 'sending', ts: 1000, originalText: '你好', translatedFrom: 'zh' },
    ])
  })

  it('is not sent when it cannot be translated, or was deleted', async () => {
    const { sendMessageAutoTranslate, deleteMessageLocal, convId, lines, rows, attempts } =
      await chat()
    const send = vi.fn()
    const onFailure = vi.fn()
    sendMessageAutoTranslate(convId, 'a', () => Promise.reject(new Error('no')), send, onFailure)
    await vi.waitFor(() => expect(onFailure).toHaveBeenCalled())
    expect(lines()).toEqual([[expect.any(String), 'a', 'translateFailed']])

    const translated = Promise.resolve({ translation: 'b', srcLang: 'zh' })
    sendMessageAutoTranslate(convId, 'b', () => translated, send)
    deleteMessageLocal(convId, rows(convId)[1].id)
    await translated
    expect([send.mock.calls, attempts]).toEqual([[], []])
  })
})
