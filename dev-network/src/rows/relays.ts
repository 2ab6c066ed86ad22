/*
 * Tells clients where to find the network's relays and which store holds an address. Everything
 * comes from the topology and the role of the service that was asked; nothing is stored.
 */
import type { Row } from '../http/rows.ts'
import { fromHex } from '../lib/bytes.ts'
import { textAt } from '../lib/fields.ts'
import { badRequest, Refusal } from '../lib/refusal.ts'
import { shardOf, type Topology } from '../topology.ts'

const LOOKUP_TTL_SECONDS = 300
const MAX_CLIENTS = 1000

/**
 * Whole bytes in lower-case hex: 0xab fits, but 0xabc and 0xAB do not.
 */
const ADDRESS = /^0x((?:[0-9a-f]{2})+)$/

export const relayRows = (topology: Topology): readonly Row[] => [
  {
    method: 'GET',
    path: '/relays',
    answer: () => ({ relays: topology.relays.map(({ rest: { host, port } }) => ({ host, port })) }),
  },
  {
    method: 'GET',
    path: '/v1/relays',
    answer: () => ({ relays: topology.relays.map(({ record }) => record) }),
  },
  {
    method: 'GET',
    path: '/v1/relay-stat',
    answer({ role, now }) {
      // A relay reports only on itself. The index alone does not tell a relay from a service of
      // another kind, so the kind is checked as well.
      const { waku } = topology.relays[role.index] ?? {}
      if (role.kind !== 'relay' || !waku) throw new Refusal(404, 'ERR_NOT_FOUND', 'no relay here')
      const { peerId, clients } = waku
      return { peerId, clients, maxClients: MAX_CLIENTS, cpu: 0, accepting: true, sampledAt: now }
    },
  },
  {
    path: '/v1/swarm-lookup',
    answer({ body }) {
      const [, digits] = ADDRESS.exec(textAt(body, 'addr')) ?? []
      if (!digits || !['receiver', 'session', 'backup'].includes(textAt(body, 'type'))) {
        throw badRequest('no address, or an unknown type of it')
      }
      // The shard follows from the address alone; the type is checked but does not change the
      // result.
      const shard = shardOf(fromHex(digits), topology)
      const { host, port } = topology.stores[shard] ?? {}
      return {
        endpoints: [{ host, http_port: port }],
        ttl_seconds: LOOKUP_TTL_SECONDS,
        shard_id: shard,
      }
    },
  },
]
