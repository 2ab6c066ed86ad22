import { verifyPayloadSig } from '@quorl/crypto-app-sdk'
import { b64ToBytes, utf8 } from '../../lib/index.ts'
import type { RelayRecord } from './records.ts'

const BASE58 = '123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz'
const PEER_ID_LENGTH = 52

/** An Ed25519 peer id is its own public key behind a fixed prefix, in base58. */
function publicKeyOf(peerId: string): string | undefined {
  // Checked first: decoding takes quadratic time, and the text is anybody's.
  if (peerId.length !== PEER_ID_LENGTH) return
  let value = 0n
  for (const character of peerId) {
    const digit = BASE58.indexOf(character)
    if (digit < 0) return
    value = value * 58n + BigInt(digit)
  }
  return /^2408011220([0-9a-f]{64})$/.exec(value.toString(16))?.[1]
}

/** In a list nothing depends on the order of a record's keys; what is absent stands as null. */
function relayRecordBytes(record: RelayRecord): Uint8Array {
  const { peerId, wakuMultiaddrs, clusterId, shards, region, advertisedAt, ttlSec } = record
  const { host, port, scheme } = record.rest
  const place = [peerId, wakuMultiaddrs, host, port, scheme]
  const fields = [...place, clusterId, shards, region, advertisedAt, ttlSec]
  return utf8(`kestro:relay-record:v1:${JSON.stringify(fields)}`)
}

/** Only the relay that owns the peer id can have said this of itself. */
export function verifyRelayRecord(record: RelayRecord): boolean {
  const key = publicKeyOf(record.peerId)
  if (!key || !record.sig) return false
  return verifyPayloadSig(key, relayRecordBytes(record), b64ToBytes(record.sig))
}
