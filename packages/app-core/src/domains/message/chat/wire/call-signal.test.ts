/*
 * Pins the bytes of call signals, how the two kinds of body are told apart, and when an invitation
 * runs out. A body that cannot be used must give undefined and a console warning, never an
 * exception, so each test runs with a silenced spy on the console whose calls can be searched for
 * the reason.
 */
import { CallTerminal } from '@quorl/protocol-ts'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { hexToBytes } from '../../../../lib/index.ts'
import {
  type CallSignal,
  decodeCallSignal,
  encodeCallSignal,
  isInviteExpired,
} from './call-signal.ts'
import { CALL_GROUP_MSG_TYPE, CALL_MSG_TYPE, messageTypeFor } from './call-types.ts'

const b = (...bytes: number[]) => new Uint8Array(bytes)
/**
 * The same 16 bytes in both forms: signals hold the 22 characters, and their encoded body holds
 * the raw bytes.
 */
const MEETING = 'AAECAwQFBgcICQoLDA0ODw'
const MEETING_BYTES = '000102030405060708090a0b0c0d0e0f'

let warn: ReturnType<typeof vi.spyOn>
beforeEach(() => {
  warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => void warn.mockRestore())
})

it('writes and reads every field of a signal', () => {
  const signal: CallSignal = {
    meetingId: MEETING,
    ts: 2,
    sfuWsUrl: '3',
    sfuPeerId: '4',
    mms: b(5),
    generation: 6,
    ttlMs: 7,
    deviceId: b(8),
    durationMs: 9,
    reason: 'a',
    ctrlKind: 16,
    ctrlTarget: b(17),
    ctrlFlag: 18,
    hostDid: b(20),
    groupId: 'f',
    instanceId: b(),
    requestId: b(),
    channelType: 0,
    sfuApiUrl: 'u',
    inviteWindow: {
      inviteId: b(1),
      inviter: undefined,
      inviteeDids: ['did'],
      startedAtMs: 4n,
      deadlineMs: 5n,
      acceptUntilMs: 6n,
    },
  }
  // A key is the field number times 8 plus the wire type, as a varint: number field 16 gives 128,
  // written 80 01, and its value 16 follows as 10. Fields 22, 23 and 24 appear although they are
  // empty or zero, because those are written whenever given.
  const bytes = `0a10${MEETING_BYTES} 1002 1a0133 220134 2a0105 3006 3807 420108 4809 520161
    800110 8a010111 900112 a2010114 aa010166 b20100 ba0100 c00100 ca010175
    d2010e 0a0101 1a03646964 2004 2805 3006`
  const encoded = hexToBytes(bytes.replace(/\s/g, ''))
  expect(encodeCallSignal(signal)).toEqual(encoded)
  expect(decodeCallSignal(CALL_MSG_TYPE.INVITE_VIDEO, encoded)).toEqual({
    type: 'call.invite',
    mediaType: 'video',
    signal,
  })
})

it('tells the record of an ended call from the signal that ends one', () => {
  const terminal = CallTerminal.fromPartial({ meetingId: MEETING, endedAtMs: 99n, result: 5 })
  const bytes = CallTerminal.encode(terminal).finish()
  // The record carries its meeting id as 22 characters of text, which is what marks it as a
  // record; its end time then serves as ts.
  expect(decodeCallSignal(CALL_MSG_TYPE.MISSED, bytes)).toEqual({
    type: 'call.missed',
    signal: { meetingId: MEETING, ts: 99, terminal },
  })
  // Here field 1 holds 16 bytes, so the same type that may carry a record is read as a signal, and
  // the absent ts becomes 0.
  const hangup = encodeCallSignal({ meetingId: MEETING, durationMs: 5 })
  expect(decodeCallSignal(CALL_MSG_TYPE.HANGUP, hangup)?.signal).toEqual({
    meetingId: MEETING,
    ts: 0,
    durationMs: 5,
  })
})

it.each([
  ['a record where none belongs', CALL_MSG_TYPE.RINGING, `0a16${'41'.repeat(22)}`, '22B'],
  ['a damaged record', CALL_MSG_TYPE.HANGUP, `0a16${'41'.repeat(22)}1a`, 'invalid terminal body'],
  ['no meeting', CALL_MSG_TYPE.ACCEPT, '1002', '(0B,'],
  ['no protocol message', CALL_MSG_TYPE.ACCEPT, '5b', 'unsupported wire type 3'],
  ['a type of a later version', 32, `0a10${MEETING_BYTES}`, 'message_type=32'],
])('takes nothing from %s, and says why', (_, type, bytes, reason) => {
  // The damaged record shows its 22-byte id first and passes as a record; only the full decoding
  // then fails on the lone key 1a. Type 32 warns because it lies above the first call type, 18.
  expect(decodeCallSignal(type, hexToBytes(bytes))).toBeUndefined()
  expect(warn.mock.calls.flat().join(' ')).toContain(reason)
})

it('gives each kind of signal its message type', () => {
  expect(messageTypeFor('call.hangup')).toBe(CALL_MSG_TYPE.HANGUP)
  expect(messageTypeFor('call.invite', 'video')).toBe(CALL_MSG_TYPE.INVITE_VIDEO)
  expect(messageTypeFor('call.group_invite', 'audio')).toBe(CALL_GROUP_MSG_TYPE.GROUP_INVITE_AUDIO)
  expect(() => messageTypeFor('call.group_invite')).toThrow('它决定 message_type(27/28)')
})

it.each([
  [60_000, 61_000, false],
  [60_000, 61_001, true],
  [undefined, 1e15, false],
])('lets an invitation of %s ms expire: at %s %s', (ttlMs, now, expired) => {
  // With ts 1000 and a limit of 60,000, the invitation still holds at exactly 61,000 and is over
  // at 61,001.
  expect(isInviteExpired({ ts: 1000, ttlMs }, now)).toBe(expired)
})
