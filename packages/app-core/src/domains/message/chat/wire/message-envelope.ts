import {
  bytes,
  type Decoded,
  decHlc,
  decMessageId,
  encHlc,
  encMessageId,
  nested,
  type RecordCodec,
  recordCodec,
  uint,
} from '../../../../lib/proto/index.ts'
import { text } from './text-field.ts'

const messageId = { encode: encMessageId, decode: decMessageId }

const reaction = recordCodec(
  {
    /** The row's id, as text. */
    targetMsgId: bytes(1),
    /** Empty in a privacy group. */
    reactorDid: bytes(2),
    emoji: text(3),
    /** See `REACTION_OP`. */
    op: uint(4),
  },
  { hlc: nested(5, { encode: encHlc, decode: decHlc }) },
)

/** Without either, a reaction is added. */
export const REACTION_OP = { ADD: 1, REMOVE: 2 } as const

interface MediaItem {
  readonly ck: Uint8Array
  readonly nonce: Uint8Array
  readonly sha256: string
  readonly size: number
  readonly mediaType: number
  readonly name?: string
  readonly durationMs?: number
  readonly waveform?: Uint8Array
  readonly thumb?: MediaItem
}

const media: RecordCodec<MediaItem> = recordCodec(
  { ck: bytes(1), nonce: bytes(2), sha256: text(3), size: uint(4), mediaType: uint(5) },
  {
    name: text(6),
    durationMs: uint(7),
    waveform: bytes(8),
    thumb: nested<MediaItem>(9, {
      encode: (thumb) => media.encode(thumb),
      decode: (input) => media.decode(input),
    }),
  },
)

const quote = recordCodec({ targetMsgId: bytes(1), senderDid: bytes(2), digest: text(3) }, {})

/** Number 2 stays free. */
const invite = recordCodec(
  { groupId: bytes(1), snapshotName: text(3), snapshotMemberCount: uint(4), ver: uint(5) },
  { link: text(6) },
)

const previewImage = recordCodec(
  { ck: bytes(1), nonce: bytes(2), sha256: text(3), size: uint(4) },
  {},
)

const linkPreview = recordCodec(
  { url: text(1) },
  {
    title: text(2),
    desc: text(3),
    siteName: text(4),
    image: nested(5, previewImage),
    w: uint(6),
    h: uint(7),
  },
)

const envelope = recordCodec(
  /** That of the message around it, which alone decides. */
  { msgType: uint(1) },
  {
    /** The new text of an edited message. */
    bodyInline: text(2),
    media: nested(3, media),
    /** The message that this one acts on. */
    anchorMsgId: nested(4, messageId),
    quote: nested(5, quote),
    fwdOf: bytes(6),
    reaction: nested(7, reaction),
    invite: nested(8, invite),
    linkPreview: nested(9, linkPreview),
    translatedFrom: text(10),
  },
)

/** What is sealed in a message that changes another one: a reaction or an edit. */
export type MessageEnvelope = Decoded<typeof envelope>
export type ReactionOp = Decoded<typeof reaction>
export type EnvelopePreview = Decoded<typeof linkPreview>

export const { encode: encodeEnvelope, decode: decodeEnvelope } = envelope
