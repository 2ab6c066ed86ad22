/*
 * Carries a group key from an owner's device to a member over a ratchet session, with a signature
 * that leads back to the owner's account. Sealing signs the payload with the device's signer key,
 * adds the grant for that key and encrypts the whole. Opening decrypts, checks the grant against
 * the account key, then the signature against the grant's key, and only then reads the payload.
 */
import { CryptoError } from '../errors.ts'
import { failingAs } from '../failing-as.ts'
import { type Grant, signPayload, verifyGrant, verifyPayloadSig } from '../identity/index.ts'
import {
  bytesToHex,
  bytesToUtf8,
  concatBytes,
  hexToBytes,
  type KeyPair,
  utf8ToBytes,
} from '../primitives/index.ts'
import { hasTexts } from '../records.ts'
import {
  type RatchetHeader,
  type RatchetMessage,
  type RatchetSession,
  ratchetDecrypt,
  ratchetEncrypt,
} from '../sessions/index.ts'
import { GROUP_KEY_LENGTH } from './messages.ts'

/** A group's key on its way to a member's device. */
export interface GroupKeyDist {
  groupId: string
  /**
   * Sealing takes any number here, but opening refuses what is not a non-negative integer.
   */
  keyEpoch: number
  /**
   * Raw bytes here, hex inside the payload.
   */
  groupKey: Uint8Array
  /** The DID of the owner whose device hands the key out. */
  issuedBy: string
}

const INVALID = 'GROUP_KEY_DIST_INVALID'

/**
 * Signer and verifier must both add this prefix, which keeps the signature from counting for bytes
 * signed for another purpose.
 */
const signedBytes = (payload: Uint8Array): Uint8Array =>
  concatBytes(utf8ToBytes('groupkeydist:v1:'), payload)

export function sealGroupKeyDist(
  session: RatchetSession,
  { groupId, keyEpoch, groupKey, issuedBy }: GroupKeyDist,
  signerKey: KeyPair,
  { signerPub, did, sigAcctIK }: Grant,
): RatchetMessage {
  // Checked before ratchetEncrypt, so a refused key leaves the session as it was.
  if (groupKey.length !== GROUP_KEY_LENGTH) {
    throw new CryptoError('INVALID_INPUT', 'groupKey 必须为 32 字节。')
  }
  // Serialized once: the bytes that are signed also travel, as hex, so the receiver never has to
  // rebuild the same JSON.
  const payload = utf8ToBytes(
    JSON.stringify({ groupId, keyEpoch, groupKey: bytesToHex(groupKey), issuedBy }),
  )
  const message = {
    payload: bytesToHex(payload),
    sigOwner: bytesToHex(signPayload(signerKey, signedBytes(payload))),
    grant: { signerPub, did, sigAcctIK },
  }
  return ratchetEncrypt(session, utf8ToBytes(JSON.stringify(message)))
}

function parsePayload(payload: Uint8Array): GroupKeyDist {
  const parsed: unknown = failingAs(INVALID, 'GroupKeyDist payload 反序列化失败', () =>
    JSON.parse(bytesToUtf8(payload)),
  )
  if (!hasTexts(parsed, 'groupId', 'groupKey', 'issuedBy') || typeof parsed.keyEpoch !== 'number') {
    throw new CryptoError(INVALID, 'GroupKeyDist payload 字段缺失或类型错。')
  }
  const { groupId, keyEpoch, issuedBy } = parsed
  // A value such as 3.5 passes the typeof check above and is stopped here.
  if (!Number.isInteger(keyEpoch) || keyEpoch < 0) {
    throw new CryptoError(INVALID, 'key_epoch 必须为非负整数。')
  }
  const groupKey = failingAs(INVALID, 'groupKey 非法 hex', () => hexToBytes(parsed.groupKey))
  if (groupKey.length !== GROUP_KEY_LENGTH) {
    throw new CryptoError(INVALID, 'groupKey 长度非 32 字节。')
  }
  return { groupId, keyEpoch, groupKey, issuedBy }
}

/** The session moves on with the message, whether or not the key in it can be trusted. */
export function openGroupKeyDist(
  session: RatchetSession,
  header: RatchetHeader,
  ct: Uint8Array,
  ownerAccountIkPub: string,
): GroupKeyDist & { ownerAccountIkPub: string } {
  // Not wrapped in failingAs, so errors of the ratchet keep their own codes.
  const plaintext = ratchetDecrypt(session, header, ct)
  const parsed: unknown = failingAs(INVALID, 'GroupKeyDist 反序列化失败', () =>
    JSON.parse(bytesToUtf8(plaintext)),
  )
  if (!hasTexts(parsed, 'payload', 'sigOwner')) {
    throw new CryptoError(INVALID, 'GroupKeyDist 缺少 payload / sigOwner。')
  }
  const { grant } = parsed
  if (!hasTexts(grant, 'signerPub', 'did', 'sigAcctIK')) {
    throw new CryptoError(INVALID, 'GroupKeyDist 的 grant 结构非法。')
  }
  // Has to come before the signature check, which takes its key from this grant.
  if (!verifyGrant(grant, ownerAccountIkPub)) {
    throw new CryptoError(INVALID, 'Grant 未链回群主 account-IK。')
  }
  const [payload, sigOwner] = failingAs(INVALID, 'payload / sigOwner 非法 hex', () =>
    [parsed.payload, parsed.sigOwner].map(hexToBytes),
  )
  if (!verifyPayloadSig(grant.signerPub, signedBytes(payload), sigOwner)) {
    throw new CryptoError(INVALID, 'sig_owner 校验失败。')
  }
  const dist = parsePayload(payload)
  // Without this, a signer with a grant for one DID could name another as issuer.
  if (dist.issuedBy !== grant.did) {
    throw new CryptoError(INVALID, 'issuedBy 与 grant.did 不一致。')
  }
  return { ...dist, ownerAccountIkPub }
}
