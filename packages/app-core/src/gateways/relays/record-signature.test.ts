/*
 * Signs a record with a new Ed25519 key and checks that verifyRelayRecord accepts it, then refuses
 * it after any single change.
 */
import { generateKeyPairSync, sign } from 'node:crypto'
import { publicKeyFromRaw } from '@libp2p/crypto/keys'
import { peerIdFromPublicKey } from '@libp2p/peer-id'
import { expect, it } from 'vitest'
import { verifyRelayRecord } from './record-signature.ts'
import type { RelayRecord } from './records.ts'

function signedRecord(): RelayRecord {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  // The DER form of an Ed25519 public key ends with the 32 raw bytes of the key.
  const raw = publicKey.export({ format: 'der', type: 'spki' }).subarray(-32)
  const peerId = peerIdFromPublicKey(publicKeyFromRaw(raw)).toString()
  // Written out by hand, so a change in the order or form of the signed fields fails here. The two
  // nulls stand for the absent region and advertisedAt.
  const text = `kestro:relay-record:v1:["${peerId}",["/ip4/1.2.3.4/tcp/1"],"relay",443,"https",57180,[0],null,null,600]`
  return {
    peerId,
    wakuMultiaddrs: ['/ip4/1.2.3.4/tcp/1'],
    rest: { host: 'relay', port: 443, scheme: 'https' },
    clusterId: 57180,
    shards: [0],
    ttlSec: 600,
    sig: sign(null, Buffer.from(text), privateKey).toString('base64'),
  }
}

it('takes what the relay has signed with the key of its peer id, and nothing else', () => {
  const record = signedRecord()
  expect(verifyRelayRecord(record)).toBe(true)

  // The first id is valid but belongs to another key. The huge one must be refused by its length,
  // before any decoding.
  const changed: Partial<RelayRecord>[] = [
    { peerId: signedRecord().peerId },
    { peerId: 'no peer' },
    { peerId: 'z'.repeat(10_000_000) },
    { rest: { ...record.rest, host: 'eve' } },
    { wakuMultiaddrs: [] },
    { rest: { ...record.rest, port: 444 } },
    { rest: { ...record.rest, scheme: 'http' } },
    { clusterId: 1 },
    { shards: [1] },
    { region: 'eu' },
    { advertisedAt: 1 },
    { ttlSec: 601 },
    { sig: undefined },
    { sig: 'AAAA' },
  ]
  expect(changed.filter((change) => verifyRelayRecord({ ...record, ...change }))).toEqual([])
})
