/*
 * Answers DNS queries over HTTPS with SRV records built from the topology, each naming the host
 * and port of one listener.
 */
import type { Row } from '../http/rows.ts'
import type { Topology } from '../topology.ts'

const SRV = 33
const NODES = 3

/** DNS over HTTPS, which knows one thing: where the threshold nodes are. */
export const dnsRows = ({ relays, stores }: Topology): readonly Row[] =>
  ['/dns-query', '/resolve'].map((path) => ({
    path,
    method: 'GET',
    answer({ body: { name, type } }) {
      if (type !== 'SRV') return { Status: 0 }
      // Relays come before stores: two relays and two stores give both relays and the first store.
      const nodes = [...relays.map(({ rest }) => rest), ...stores].slice(0, NODES)
      const Answer = nodes.map(({ host, port }, i) => {
        return { name, type: SRV, TTL: 60, data: `${i + 1} 0 ${port} ${host}.` }
      })
      return { Status: 0, Answer }
    },
  }))
