import { hello } from './message.ts'
import { bytes, type Decoded, nested, recordCodec, repeated } from './record.ts'

/** By which an account lets a device sign for it. Number 2 is not used. */
export const grant = recordCodec({ signerPub: bytes(1), did: bytes(3), sigAcctIk: bytes(4) }, {})

const wrap = recordCodec(
  /** The ratchet's header and the key of the body, sealed for one device. */
  { wrap: bytes(2) },
  {
    /** The id of that device. */
    tag: bytes(1),
    /** There when the sender opened a new session with it. */
    hello: nested(3, hello),
  },
)

const bundle = recordCodec(
  { senderId: bytes(1), body: bytes(2), wraps: repeated(3, wrap), sigSigner: bytes(4) },
  { grant: nested(5, grant), bodyNonce: bytes(6) },
)

export type Grant = Decoded<typeof grant>
export type Wrap = Decoded<typeof wrap>
/** The content of one-to-one messages: one sealed body, and its key for each device. */
export type Bundle = Decoded<typeof bundle>

export const { encode: encGrant, decode: decGrant } = grant
export const { encode: encWrap, decode: decWrap } = wrap
export const { encode: encodeBundle, decode: decodeBundle } = bundle
