/** The message types of calls between two. */
export const CALL_MSG_TYPE = {
  INVITE_AUDIO: 18,
  INVITE_VIDEO: 19,
  RINGING: 20,
  ACCEPT: 21,
  REJECT: 22,
  BUSY: 23,
  CANCEL: 24,
  HANGUP: 25,
  MISSED: 26,
} as const

/** Those of meetings. */
export const CALL_GROUP_MSG_TYPE = {
  GROUP_INVITE_AUDIO: 27,
  GROUP_INVITE_VIDEO: 28,
  GROUP_REKEY: 29,
  GROUP_CTRL: 30,
} as const

export type CallMedia = 'audio' | 'video'

/**
 * Both directions of lookup read this table. An invitation kind has two rows, and its audio row
 * must stand before its video row, because messageTypeFor tells them apart by position.
 */
const SIGNALS = [
  { type: 18, kind: 'call.invite', media: 'audio' },
  { type: 19, kind: 'call.invite', media: 'video' },
  { type: 20, kind: 'call.ringing' },
  { type: 21, kind: 'call.accept' },
  { type: 22, kind: 'call.reject' },
  { type: 23, kind: 'call.busy' },
  { type: 24, kind: 'call.cancel' },
  { type: 25, kind: 'call.hangup' },
  { type: 26, kind: 'call.missed' },
  { type: 27, kind: 'call.group_invite', media: 'audio' },
  { type: 28, kind: 'call.group_invite', media: 'video' },
  { type: 29, kind: 'call.group_rekey' },
  { type: 30, kind: 'call.group_ctrl' },
] as const

/**
 * Taken from the rows, so a new kind in the table widens this union by itself.
 */
export type CallKind = (typeof SIGNALS)[number]['kind']

const signalOf = (type: number) => SIGNALS.find((signal) => signal.type === type)

/**
 * Covers 18 to 26 inclusive; a meeting's invitation, 27, is outside it.
 */
export const isCallMessageType = (type: number): boolean =>
  type >= CALL_MSG_TYPE.INVITE_AUDIO && type <= CALL_MSG_TYPE.MISSED

/** Of a meeting too. */
export const isAnyCallMessageType = (type: number): boolean => signalOf(type) !== undefined

export const callTypeOf = (type: number): CallKind | undefined => signalOf(type)?.kind

export function mediaTypeOf(type: number): CallMedia | undefined {
  const signal = signalOf(type)
  // Just the invitation rows have a media field, so 19 gives 'video', while 20 and an unknown type
  // both give undefined.
  return signal && 'media' in signal ? signal.media : undefined
}

/** An invitation's media decides its type. */
export function messageTypeFor(kind: CallKind, mediaType?: CallMedia): number | undefined {
  // A kind with one row leaves video undefined: 'call.hangup' gives 25, whatever media is passed.
  const [first, video] = SIGNALS.filter((signal) => signal.kind === kind)
  if (!video) return first?.type
  if (mediaType) return mediaType === 'video' ? video.type : first?.type
  const types = `${first?.type}/${video.type}`
  // Without a media type an invitation could be either number, such as 27 or 28, so it fails
  // rather than pick one.
  throw new Error(`[call-signal] ${kind} 必须指定 mediaType —— 它决定 message_type(${types})`)
}
