import { sha256 } from '@quorl/crypto-app-sdk'
import {
  openGroupText,
  sealGroupText,
  signPayload,
  verifyGrant,
  verifyPayloadSig,
} from '../../../crypto/index.ts'
import { did16, u64BE } from '../../../gateways/index.ts'
import { bytesToHex, concat, didHex, hexToBytes, utf8 } from '../../../lib/index.ts'
import type { GroupBundle } from '../../../lib/proto/index.ts'
import type { GroupSender } from '../engine.ts'

/** Who sent a message and under which number. The message around the bundle says it, in hex. */
export interface BundleOrigin {
  readonly senderHex: string
  readonly deviceHex: string
  readonly seq: number
}

const TAG = utf8('kestro:group-msg:v1')
const NOTHING = new Uint8Array()
const ID_BYTES = 16
const NONCE_BYTES = 24

type Sealed = Pick<GroupBundle, 'groupId' | 'keyEpoch' | 'nonce' | 'ciphertext'>

/** What the device signs. Every field has a fixed width: other fields never give these bytes. */
const canonical = (
  { groupId, keyEpoch, nonce, ciphertext }: Sealed,
  { senderHex, deviceHex, seq }: BundleOrigin,
): Uint8Array =>
  concat(
    TAG,
    groupId,
    u64BE(keyEpoch),
    hexToBytes(senderHex),
    hexToBytes(deviceHex),
    u64BE(seq),
    nonce,
    sha256(ciphertext),
  )

function signed(sender: GroupSender, seq: number, sealed: Sealed): GroupBundle {
  const { did, deviceIdHex: deviceHex, signerSk, signerPub, grant } = sender
  const signer = { secretKey: hexToBytes(signerSk), publicKey: hexToBytes(signerPub) }
  return {
    ...sealed,
    sigEnvelope: signPayload(signer, canonical(sealed, { senderHex: didHex(did), deviceHex, seq })),
    grant: {
      signerPub: hexToBytes(grant.signerPub),
      did: did16(grant.did),
      sigAcctIk: hexToBytes(grant.sigAcctIK),
    },
  }
}

/** Seals a message for a normal group, so that every member can tell who wrote it. */
export function buildGroupBundle(
  sender: GroupSender,
  groupId: string,
  keyEpoch: number,
  seq: number,
  key: Uint8Array,
  plaintext: string | Uint8Array,
): GroupBundle {
  const content = typeof plaintext === 'string' ? utf8(plaintext) : plaintext
  const sealed = sealGroupText(key, content, groupId, keyEpoch)
  return signed(sender, seq, { groupId: hexToBytes(groupId), keyEpoch, ...sealed })
}

/** Only signed: what was read stands beside it, for everybody to see. */
export const buildGroupReceiptBundle = (
  sender: GroupSender,
  groupId: string,
  keyEpoch: number,
  seq: number,
): GroupBundle =>
  signed(sender, seq, {
    groupId: hexToBytes(groupId),
    keyEpoch,
    nonce: crypto.getRandomValues(new Uint8Array(NONCE_BYTES)),
    ciphertext: NOTHING,
  })

/** Whether the account with this identity key has let the device that signed speak for it. */
export function hasGrantOf({ grant }: GroupBundle, accountIk: string): boolean {
  if (!grant || grant.signerPub.length === 0) return false
  const did = `did:vq:${bytesToHex(grant.did)}`
  const signerPub = bytesToHex(grant.signerPub)
  return verifyGrant({ signerPub, did, sigAcctIK: bytesToHex(grant.sigAcctIk) }, accountIk)
}

/** Whether this device of this account wrote it. `accountIk` is the account's identity key in hex. */
export function verifyGroupBundleSig(
  bundle: GroupBundle,
  origin: BundleOrigin,
  accountIk: string,
): boolean {
  const { grant, sigEnvelope, groupId, nonce } = bundle
  if (!grant || grant.signerPub.length === 0 || sigEnvelope.length === 0) return false
  if (groupId.length !== ID_BYTES || nonce.length !== NONCE_BYTES) return false
  if (origin.deviceHex.length !== 2 * ID_BYTES) return false
  // The cheapest first: anybody may send anything.
  return (
    bytesToHex(grant.did) === origin.senderHex &&
    hasGrantOf(bundle, accountIk) &&
    verifyPayloadSig(bytesToHex(grant.signerPub), canonical(bundle, origin), sigEnvelope)
  )
}

export function openGroupBundleRaw(
  bundle: GroupBundle,
  key: Uint8Array,
  origin: BundleOrigin,
  accountIk: string,
): Uint8Array {
  if (!verifyGroupBundleSig(bundle, origin, accountIk)) throw new Error('群消息鉴权无效')
  const { groupId, keyEpoch, nonce, ciphertext } = bundle
  return openGroupText(key, nonce, ciphertext, bytesToHex(groupId), keyEpoch)
}
