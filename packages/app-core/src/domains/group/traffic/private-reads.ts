import { openGroupText, sealGroupText } from '../../../crypto/index.ts'
import { AppCoreError, bytesToHex, concat, hexToBytes, utf8 } from '../../../lib/index.ts'
import type { PrivacyGroupMessage } from '../../../lib/proto/index.ts'
import type { PrivacyReadMark } from '../../message/flows/index.ts'

/**
 * What a member of a privacy group has read: for each author a mark that everybody can see, and then
 * exact references, sealed. All stand in records of one length, so that the marks can be read alone.
 */
const RECORD = 40
const VALUE = 32
const TAG = 16

const header = (): Uint8Array => {
  const record = new Uint8Array(RECORD)
  record.set(utf8('quorl:private-read:v1'))
  return record
}

/** Stands behind the marks. Read as one, it has the number 0, which no mark has. */
export const exactReadHeader = header()

const NOTHING_SEALED = { nonceBytes: 24, keyEpoch: 0 }

function lengthError(): AppCoreError {
  return new AppCoreError('ERR_PRIVACY_READ_LENGTH', 'references of 32 bytes each were expected')
}

function markRecord(signPub: Uint8Array, seq: number): Uint8Array {
  const record = new Uint8Array(RECORD)
  record.set(signPub)
  new DataView(record.buffer).setBigUint64(VALUE, BigInt(seq))
  return record
}

/** Each piece at the start of a record of its own. */
function blocksOf(sealed: Uint8Array): Uint8Array {
  const blocks = new Uint8Array(Math.ceil(sealed.length / VALUE) * RECORD)
  for (let at = 0; at < sealed.length; at += VALUE) {
    blocks.set(sealed.subarray(at, at + VALUE), (at / VALUE) * RECORD)
  }
  return blocks
}

export interface ExactReads {
  readonly key: Uint8Array
  readonly epoch: number
  /** Of 64 hex digits each. */
  readonly references: readonly string[]
}

export interface PrivacyReadPayload {
  readonly ciphertext: Uint8Array
  readonly nonce: Uint8Array
  readonly keyEpoch: number
}

export function encodePrivacyReadPayload(
  groupId: string,
  marks: readonly { readonly signPub: Uint8Array; readonly seq: number }[],
  exact?: ExactReads,
): PrivacyReadPayload {
  const records = marks.map(({ signPub, seq }) => markRecord(signPub, seq))
  if (!exact) {
    const { nonceBytes, keyEpoch } = NOTHING_SEALED
    const nonce = crypto.getRandomValues(new Uint8Array(nonceBytes))
    return { ciphertext: concat(...records), nonce, keyEpoch }
  }
  const { key, epoch, references } = exact
  if (references.length === 0 || !references.every((hex) => /^[0-9a-f]{64}$/.test(hex))) {
    throw lengthError()
  }
  const named = concat(...references.map(hexToBytes))
  const { nonce, ciphertext } = sealGroupText(key, named, groupId, epoch)
  return {
    ciphertext: concat(...records, exactReadHeader, blocksOf(ciphertext)),
    nonce,
    keyEpoch: epoch,
  }
}

/** What somebody has read, as it came. */
export interface PrivacyReadReceipt {
  readonly gid: string
  readonly marks: readonly PrivacyReadMark[]
  readonly exact?: {
    readonly epoch: number
    readonly nonce: Uint8Array
    readonly ciphertext: Uint8Array
  }
}

const isZero = (bytes: Uint8Array): boolean => bytes.every((byte) => byte === 0)
const isHeader = (record: Uint8Array): boolean =>
  record.every((byte, index) => byte === exactReadHeader[index])

/** Undefined where a byte stands in what must be empty. */
function sealedIn(records: readonly Uint8Array[]): Uint8Array | undefined {
  if (records.length < 2) return
  const pieces = records.map((record, index) => {
    const length = index === records.length - 1 ? TAG : VALUE
    return isZero(record.subarray(length)) ? record.subarray(0, length) : undefined
  })
  if (pieces.every((piece) => piece !== undefined)) return concat(...pieces)
}

/** Undefined where the bytes are no receipt. */
export function decodePrivacyReadPayload(
  gid: string,
  { keyEpoch: epoch, nonce, ciphertext: payload }: PrivacyGroupMessage,
): PrivacyReadReceipt | undefined {
  if (payload.length % RECORD !== 0) return
  const records = Array.from({ length: payload.length / RECORD }, (_, index) =>
    payload.subarray(index * RECORD, (index + 1) * RECORD),
  )
  const headerAt = records.findIndex(isHeader)
  const marks = records.slice(0, headerAt < 0 ? undefined : headerAt).flatMap((record) => {
    const view = new DataView(record.buffer, record.byteOffset, record.length)
    const seq = Number(view.getBigUint64(VALUE))
    return seq > 0 ? [{ signPubHex: bytesToHex(record.subarray(0, VALUE)), seq }] : []
  })
  if (headerAt < 0) return { gid, marks }
  const ciphertext = sealedIn(records.slice(headerAt + 1))
  return ciphertext && { gid, marks, exact: { epoch, nonce, ciphertext } }
}

export function openPrivacyReadReferences(
  { gid, exact }: PrivacyReadReceipt,
  key: Uint8Array,
): string[] {
  if (!exact) {
    throw new AppCoreError('ERR_PRIVACY_READ_EXTENSION_MISSING', 'the receipt has marks only')
  }
  const { nonce, ciphertext, epoch } = exact
  const named = openGroupText(key, nonce, ciphertext, gid, epoch)
  if (named.length === 0 || named.length % VALUE !== 0) throw lengthError()
  return Array.from({ length: named.length / VALUE }, (_, index) =>
    bytesToHex(named.subarray(index * VALUE, (index + 1) * VALUE)),
  )
}
