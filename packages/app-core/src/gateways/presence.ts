import { sha256 } from '@quorl/crypto-app-sdk'
import { asNumber, hexToB64, hexToBytes, type JsonRecord } from '../lib/index.ts'
import { askAboutMany, BATCH_LIMIT } from './batch.ts'
import { ownStore } from './own-store.ts'
import { canonical, did16, didToB64, proof, proofAt, type StorePorts } from './store/index.ts'

export const BATCH_PRESENCE_LIMIT = BATCH_LIMIT

/** How long ago somebody was there. The place in this list is what is signed. */
const COARSE_SEEN = [
  'unspecified',
  'online',
  'recent',
  'yesterday',
  'weekday',
  'n_days_ago',
  'earlier',
] as const

export type CoarseSeen = (typeof COARSE_SEEN)[number]

/** What the signed-in account may see of another. */
export interface PresenceView {
  readonly coarseSeen: CoarseSeen
  readonly visible: boolean
}

/** The store is older than the reading of many at once. */
export class BatchPresenceUnavailable extends Error {
  override readonly name = 'BatchPresenceUnavailable'

  constructor() {
    super('store 未提供 /v1/presence/batch-get(端点尚未部署)')
  }
}

const putBytes = (did: string, coarse: CoarseSeen) =>
  canonical('kestro:presence-put:v1', did16(did), Uint8Array.of(COARSE_SEEN.indexOf(coarse)))

const getBytes = (did: string, now: number) => canonical('kestro:presence-get:v1', did16(did), now)

/** The order in which the accounts are asked about makes no difference. */
const batchGetBytes = (hexes: readonly string[], now: number) =>
  canonical('kestro:presence-batch-get:v1', sha256(hexToBytes(hexes.toSorted().join(''))), now)

const wireName = (coarse: CoarseSeen) => `COARSE_SEEN_${coarse.toUpperCase()}`

const toView = ({ coarseSeen, visible }: JsonRecord): PresenceView => ({
  coarseSeen: COARSE_SEEN.find((coarse) => wireName(coarse) === coarseSeen) ?? 'unspecified',
  visible: visible === true,
})

export type PresenceGateway = ReturnType<typeof createPresenceGateway>

export function createPresenceGateway(store: StorePorts) {
  const own = ownStore(store)

  return {
    async putPresence(
      coarse: CoarseSeen = 'online',
      lastSeenTs = store.serverTimeNow(),
    ): Promise<{ updatedAt: number }> {
      const { session, ownerDid, base } = await own()
      const { updatedAt } = await store.postStore('presence.put', base, '/v1/presence/put', {
        presence: {
          subjectDid: ownerDid,
          lastSeenTs: String(lastSeenTs),
          coarseSeen: wireName(coarse),
        },
        ...proof(session, putBytes(session.did, coarse)),
      })
      return { updatedAt: asNumber(updatedAt) }
    },

    async getPresence(subjectDid: string): Promise<PresenceView> {
      const session = await store.requireSession()
      const base = await store.resolveStoreForDid(subjectDid)
      const reply = await store.postSignedRead('presence.get', base, '/v1/presence/get', () => ({
        subjectDid: didToB64(subjectDid),
        ...proofAt(session, store.serverTimeNow(), (now) => getBytes(subjectDid, now)),
      }))
      return toView(reply)
    },

    /** Asks one store about accounts that it holds. The answers go by the accounts' hex. */
    async batchGetPresence(
      base: string,
      subjectDids: readonly string[],
    ): Promise<Map<string, PresenceView>> {
      const path = '/v1/presence/batch-get'
      const views = await askAboutMany(subjectDids, {
        label: '[presence] 批量响应',
        member: 'subjectDid',
        Unavailable: BatchPresenceUnavailable,
        send: async (hexes) => {
          const session = await store.requireSession()
          return store.postSignedRead('presence.batchGet', base, path, () => ({
            subjectDids: hexes.map(hexToB64),
            ...proofAt(session, store.serverTimeNow(), (now) => batchGetBytes(hexes, now)),
          }))
        },
      })
      return new Map([...views].map(([hex, view]) => [hex, toView(view)]))
    },
  }
}
