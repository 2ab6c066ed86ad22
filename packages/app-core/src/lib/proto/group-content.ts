import { grant } from './bundle.ts'
import { hlc } from './message.ts'
import { bytes, type Decoded, nested, recordCodec, repeated, uint } from './record.ts'

const groupBundle = recordCodec(
  {
    groupId: bytes(1),
    keyEpoch: uint(2),
    nonce: bytes(3),
    /** Empty in read receipts. */
    ciphertext: bytes(4),
    sigEnvelope: bytes(5),
  },
  { grant: nested(6, grant) },
)

const privacyGroupMessage = recordCodec(
  {
    groupId: bytes(1),
    groupAddr: bytes(2),
    /** The key by which the group knows this member. */
    signPub: bytes(3),
    /** 0 in requests for a key, whose ciphertext is empty. */
    keyEpoch: uint(4),
    nonce: bytes(5),
    ciphertext: bytes(6),
    anonSig: bytes(7),
  },
  {
    /** Given for read receipts alone. */
    msgType: uint(8),
    hlc: nested(9, hlc),
  },
)

/** The new key, sealed for one member. */
const keyUpdateEntry = recordCodec({ boxPub: bytes(1), wrap: bytes(2) }, {})

const keyUpdate = recordCodec(
  {
    groupId: bytes(1),
    keyEpoch: uint(2),
    entries: repeated(3, keyUpdateEntry),
    sigOwner: bytes(4),
  },
  {},
)

/** The content of messages in normal groups. */
export type GroupBundle = Decoded<typeof groupBundle>
/** The content of messages in privacy groups, where members are anonymous. */
export type PrivacyGroupMessage = Decoded<typeof privacyGroupMessage>
export type KeyUpdateEntry = Decoded<typeof keyUpdateEntry>
/** By which the owner of a privacy group replaces its key. */
export type KeyUpdate = Decoded<typeof keyUpdate>

export const { encode: encodeGroupBundle, decode: decodeGroupBundle } = groupBundle
export const { encode: encodePrivacyGroupMessage, decode: decodePrivacyGroupMessage } =
  privacyGroupMessage
export const { encode: encKeyUpdateEntry } = keyUpdateEntry
export const { encode: encodeKeyUpdate, decode: decodeKeyUpdate } = keyUpdate
