import { privateKeyFromProtobuf } from '@libp2p/crypto/keys'
import { base64 } from '../lib/bytes.ts'
import type { Json } from '../lib/json.ts'
import type { Endpoint } from '../topology.ts'
import { CLUSTER, SHARD } from './waku-frames.ts'
import type { WakuRelay } from './waku-relay.ts'

/**
 * What the directory says of a relay. The relay signs it with the key that its name contains, so
 * that nobody has to be asked whether it is true.
 */
export async function relayRecord(
  { peerId }: Pick<WakuRelay, 'peerId'>,
  wakuMultiaddrs: readonly string[],
  rest: Endpoint,
  key: Uint8Array,
  advertisedAt: number,
): Promise<Json> {
  const { host, port, scheme } = rest
  const shards = [SHARD]
  const ttlSec = 300
  const region = null
  const fields = [
    peerId,
    wakuMultiaddrs,
    host,
    port,
    scheme,
    CLUSTER,
    shards,
    region,
    advertisedAt,
    ttlSec,
  ]
  const signed = Buffer.from(`kestro:relay-record:v1:${JSON.stringify(fields)}`)
  const sig = base64(await privateKeyFromProtobuf(key).sign(signed))
  return {
    peerId,
    wakuMultiaddrs,
    rest: { host, port, scheme },
    clusterId: CLUSTER,
    shards,
    advertisedAt,
    ttlSec,
    sig,
  }
}
