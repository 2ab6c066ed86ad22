/*
 * Describes the record of a finished call, with the enumerations for its result, its source and
 * its media. Each enumeration becomes a kind, which gives the JSON helpers and also encodes the
 * matching field of the message.
 */
import { DeviceIdentity } from './device-identity.ts'
import { single } from './fields.ts'
import { bytes, enumeration, int64, nested, text, UNRECOGNIZED, uint64 } from './kinds.ts'
import { type MessageOf, messageType } from './message.ts'

/**
 * The numbers go into the binary form and the names into JSON, so changing either breaks records
 * already written.
 */
export const CallResult = {
  CALL_RESULT_UNSPECIFIED: 0,
  CALL_RESULT_ANSWERED: 1,
  CALL_RESULT_CANCELED: 2,
  CALL_RESULT_REJECTED: 3,
  CALL_RESULT_BUSY: 4,
  CALL_RESULT_MISSED: 5,
  CALL_RESULT_FAILED: 6,
  UNRECOGNIZED,
} as const

export const TerminalSource = {
  TERMINAL_SOURCE_UNSPECIFIED: 0,
  TERMINAL_SOURCE_SIDECAR: 1,
  TERMINAL_SOURCE_LOCAL: 2,
  UNRECOGNIZED,
} as const

export const CallMediaType = {
  CALL_MEDIA_TYPE_UNSPECIFIED: 0,
  CALL_MEDIA_TYPE_AUDIO: 1,
  CALL_MEDIA_TYPE_VIDEO: 2,
  UNRECOGNIZED,
} as const

const result = enumeration(CallResult)
const source = enumeration(TerminalSource)
const mediaType = enumeration(CallMediaType)
export const { fromJSON: callResultFromJSON, toJSON: callResultToJSON } = result
export const { fromJSON: terminalSourceFromJSON, toJSON: terminalSourceToJSON } = source
export const { fromJSON: callMediaTypeFromJSON, toJSON: callMediaTypeToJSON } = mediaType

/** How a call ended. Two records of one call are the same when their bytes are. */
export type CallTerminal = MessageOf<typeof CallTerminal>
/**
 * Equal records give equal bytes because fields are written in the order listed here and empty
 * values are left out. A missing `answeredBy` writes nothing, but an identity with empty fields
 * still writes its tag and a length of 0, so those two differ.
 */
export const CallTerminal = messageType({
  /** 16 bytes as base64url. */
  meetingId: single(1, text),
  instanceId: single(2, bytes),
  /** 0 in records made locally; elsewhere the higher one wins. */
  stateVersion: single(3, uint64),
  result: single(4, result),
  answeredBy: single(5, nested(DeviceIdentity)),
  answeredAtMs: single(6, int64),
  endedAtMs: single(7, int64),
  durationMs: single(8, uint64),
  source: single(9, source),
  connectedAtMs: single(10, int64),
  callerDid: single(11, text),
  mediaType: single(12, mediaType),
})
