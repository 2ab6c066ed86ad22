import { decodeMeetingId, encodeMeetingId, MEETING_ID_LENGTH } from '@quorl/crypto-app-sdk'
import { CallTerminal, InviteWindow } from '@quorl/protocol-ts'
import { messageOf } from '../../../../lib/index.ts'
import {
  bytes,
  type Decoded,
  type Field,
  nested,
  Reader,
  recordCodec,
  uint,
} from '../../../../lib/proto/index.ts'
import {
  CALL_MSG_TYPE,
  type CallKind,
  type CallMedia,
  callTypeOf,
  mediaTypeOf,
} from './call-types.ts'
import { text } from './text-field.ts'

/** Written whenever it is there, even if it is empty. */
const givenBytes = (number: number): Field<Uint8Array> => ({
  ...bytes(number),
  write: (out, value) => void out.bytes(number, value),
})

const givenUint = (number: number): Field<number> => ({
  ...uint(number),
  write: (out, value) => void out.varint(number, value),
})

const inviteWindow = {
  encode: (window: Partial<InviteWindow>) =>
    InviteWindow.encode(InviteWindow.fromPartial(window)).finish(),
  decode: (input: Uint8Array) => InviteWindow.decode(input),
}

/** Numbers 11 to 15 are not used, and 19 never again. */
const body = recordCodec(
  { meetingId: givenBytes(1), ts: uint(2) },
  {
    sfuWsUrl: text(3),
    sfuPeerId: text(4),
    /** From which the keys of the media derive, and the generation of it. */
    mms: bytes(5),
    generation: uint(6),
    ttlMs: uint(7),
    /** The device that answered. */
    deviceId: bytes(8),
    durationMs: uint(9),
    reason: text(10),
    ctrlKind: uint(16),
    ctrlTarget: bytes(17),
    ctrlFlag: uint(18),
    hostDid: bytes(20),
    groupId: text(21),
    instanceId: givenBytes(22),
    requestId: givenBytes(23),
    channelType: givenUint(24),
    sfuApiUrl: text(25),
    inviteWindow: nested(26, inviteWindow),
  },
)

type Body = Decoded<typeof body>

export interface CallSignal extends Omit<Body, 'meetingId'> {
  /** The 16 bytes as 22 characters: its form everywhere but in the message itself. */
  readonly meetingId: string
  /** There when the signal is the record of a call that has ended. */
  readonly terminal?: CallTerminal
}

export interface DecodedCallSignal {
  readonly type: CallKind
  readonly mediaType?: CallMedia
  readonly signal: CallSignal
}

export const encodeCallSignal = ({
  meetingId,
  ...signal
}: Partial<CallSignal> & Pick<CallSignal, 'meetingId'>): Uint8Array =>
  body.encode({ ...signal, meetingId: decodeMeetingId(meetingId) })

const HOLDS_TERMINAL: readonly number[] = [CALL_MSG_TYPE.HANGUP, CALL_MSG_TYPE.MISSED]
const MEETING_ID_TEXT_LENGTH = 22

/** Records of ended calls share two types with the signals, and write the meeting's id as text. */
function isTerminal(input: Uint8Array): boolean {
  const reader = new Reader(input)
  while (!reader.eof) {
    const { field, wire } = reader.tag()
    if (field === 1) return reader.view().length === MEETING_ID_TEXT_LENGTH
    reader.skip(wire)
  }
  return false
}

function decodeTerminal(type: CallKind, input: Uint8Array): DecodedCallSignal {
  const terminal = CallTerminal.decode(input)
  const { meetingId, endedAtMs } = terminal
  return { type, signal: { meetingId, ts: Number(endedAtMs), terminal } }
}

/** Nothing where the body is damaged, or the type none of a call. It never fails. */
export function decodeCallSignal(
  messageType: number,
  input: Uint8Array,
): DecodedCallSignal | undefined {
  const type = callTypeOf(messageType)
  const about = `[call-signal] message_type=${messageType}`
  if (!type) {
    if (messageType >= CALL_MSG_TYPE.INVITE_AUDIO) {
      console.warn(
        `[call-signal] 收到本端不认识的呼叫类型 message_type=${messageType},已忽略(可能是上游新增)`,
      )
    }
    return
  }

  try {
    if (HOLDS_TERMINAL.includes(messageType) && isTerminal(input)) {
      return decodeTerminal(type, input)
    }
  } catch (error) {
    console.warn('[call-signal] invalid terminal body', messageOf(error))
    return
  }

  try {
    const { meetingId, ...signal } = body.decode(input)
    if (meetingId.length !== MEETING_ID_LENGTH) {
      console.warn(`${about} 的载荷缺 meetingId 或长度不对(${meetingId.length}B,应为 16B),已丢弃`)
      return
    }
    const mediaType = mediaTypeOf(messageType)
    return { type, mediaType, signal: { ...signal, meetingId: encodeMeetingId(meetingId) } }
  } catch (error) {
    console.warn(`${about} 载荷解析失败(${messageOf(error)}),已丢弃`)
  }
}

/** One without a time or a limit never is. */
export const isInviteExpired = (
  { ts, ttlMs = 0 }: Pick<CallSignal, 'ts' | 'ttlMs'>,
  now: number,
): boolean => ts > 0 && ttlMs > 0 && now > ts + ttlMs
