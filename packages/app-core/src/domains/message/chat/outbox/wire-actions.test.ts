import { expect, it, vi } from 'vitest'
import { hexToBytes, utf8 } from '../../../../lib/index.ts'
import { MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { PlaintextSender } from '../send/index.ts'
import { decodeEnvelope } from '../wire/index.ts'
import { createMessageWireActions } from './wire-actions.ts'

const SELF = `did:vq:${'cc'.repeat(16)}`
const PEER = `did:vq:${'ab'.repeat(16)}`
const DEVICE = 'dd'.repeat(16)
const TARGET = `${DEVICE}:7`
const anchorMsgId = { senderDeviceId: hexToBytes(DEVICE), senderSeq: 7 }

function actions() {
  const sendPlaintext = vi.fn<PlaintextSender['send']>(async () => 1)
  const session = () => ({ did: SELF })
  return {
    sendPlaintext,
    ...createMessageWireActions({ session, sendPlaintext, serverTimeNow: () => 5 }),
  }
}

it('names the message that a reaction is for to the store and to the peer', async () => {
  const { sendPlaintext, sendReactionWire } = actions()
  await sendReactionWire(PEER, TARGET, '👍', 'remove')
  const [peer, body, options] = sendPlaintext.mock.calls[0]
  expect([peer, options]).toEqual([PEER, { messageType: MSG_TYPE.REACTION, anchorMsgId }])
  expect(decodeEnvelope(body)).toMatchObject({
    anchorMsgId,
    reaction: { targetMsgId: utf8(TARGET), reactorDid: hexToBytes('cc'.repeat(16)), op: 2 },
  })
})

it('sends an edit with the clock of the message that it changes', async () => {
  const { sendPlaintext, sendEditWire } = actions()
  const anchorHlc = { l: 9, c: 1 }
  await sendEditWire(PEER, TARGET, 'new', anchorHlc, { url: 'https://a.example' })
  const [, body, options] = sendPlaintext.mock.calls[0]
  expect(options).toEqual({ messageType: MSG_TYPE.EDIT, anchorMsgId, anchorHlc })
  expect(decodeEnvelope(body)).toMatchObject({
    bodyInline: 'new',
    linkPreview: { url: 'https://a.example' },
  })
})

it('says nothing of a message that nobody else has', async () => {
  const { sendPlaintext, sendReactionWire, sendEditWire } = actions()
  await sendReactionWire(PEER, 'm-17', '👍', 'add')
  await sendEditWire(PEER, 'm-17', 'new')
  expect(sendPlaintext).not.toHaveBeenCalled()
})
