/*
 * Reads and changes the contacts of the signed-in account through the store's requests. Each
 * gateway method first awaits own for the session and the address to ask, then sends a request
 * with a proof over bytes from one of the builders below. Answers of the list pass through toEdge,
 * which turns the store's names and ids into those of RelationEdge.
 */
import { asList, asNumber, asRecord, asText } from '../lib/index.ts'
import { ServiceError } from './http/index.ts'
import { ownStore } from './own-store.ts'
import { readPages } from './pages.ts'
import { canonical, did16, didFromB64, didToB64, proof, type StorePorts } from './store/index.ts'

const SINGLE = 'RELATION_STATE_SINGLE'
const BLOCKED = 'RELATION_STATE_BLOCKED'

/** A contact of the owner, as the store keeps it. */
export interface RelationEdge {
  readonly ownerDid: string
  readonly peerDid: string
  readonly state: 'single' | 'blocked'
  /** The owner's sealed remark in base64. */
  readonly remarkEnc?: string
  readonly updatedAt: number
}

/**
 * The state is signed as one byte: 2 for blocked, 1 for single. It comes from the same flag that
 * chooses the state name in the request, so the two cannot disagree.
 */
const upsertBytes = (owner: string, peer: string, blocked: boolean) => {
  const state = Uint8Array.of(blocked ? 2 : 1)
  return canonical('kestro:relation-upsert:v1', did16(owner), did16(peer), state)
}

const listBytes = (owner: string, now: number) =>
  canonical('kestro:relations-list:v1', did16(owner), now)

const removeBytes = (owner: string, peer: string, now: number) =>
  canonical('kestro:relation-remove:v1', did16(owner), did16(peer), now)

/**
 * Any state but BLOCKED reads as single, also one that is absent or unknown. An empty remark
 * becomes undefined, so callers need to test for one kind of absence only.
 */
function toEdge(value: unknown): RelationEdge {
  const { ownerDid, peerDid, state, remarkEnc, updatedAt } = asRecord(value)
  return {
    ownerDid: didFromB64(ownerDid),
    peerDid: didFromB64(peerDid),
    state: state === BLOCKED ? 'blocked' : 'single',
    remarkEnc: asText(remarkEnc) || undefined,
    updatedAt: asNumber(updatedAt),
  }
}

export type RelationGateway = ReturnType<typeof createRelationGateway>

/** The contacts of the signed-in account. */
export function createRelationGateway(store: StorePorts) {
  const own = ownStore(store, { signedOut: 'store 关系:未登录(无设备会话)' })

  return {
    async putRelationEdge(
      edge: Omit<RelationEdge, 'updatedAt'>,
    ): Promise<{ ok: true; updatedAt?: number }> {
      const { peerDid, remarkEnc } = edge
      const blocked = edge.state === 'blocked'
      // Awaited before the request is built: if it rejects, nothing is sent.
      const { session, ownerDid, base } = await own(edge.ownerDid)
      const reply = await store.postStore('upsertRelation', base, '/v1/relations/upsert', {
        edge: {
          ownerDid,
          peerDid: didToB64(peerDid),
          state: blocked ? BLOCKED : SINGLE,
          remarkEnc: remarkEnc || undefined,
        },
        ...proof(session, upsertBytes(session.did, peerDid, blocked)),
      })
      // A time of 0 is reported as undefined, so a caller never takes it for a real moment.
      return { ok: true, updatedAt: asNumber(reply.updatedAt) || undefined }
    },

    /** All of them or none: a part must never be taken for the whole. */
    async listRelations(expectedOwnerDid: string): Promise<{ edges: RelationEdge[]; cursor: 0 }> {
      // The request body is passed as a function, so prove runs anew whenever a body is built,
      // rather than one proof being made up front for the whole run of pages.
      const { session, ownerDid, base, prove } = await own(expectedOwnerDid)
      const { pages, complete } = await readPages((cursor) =>
        store.postSignedRead('listRelations', base, '/v1/relations/list', () => ({
          ownerDid,
          cursor,
          ...prove((now) => listBytes(session.did, now)),
        })),
      )
      // Thrown before any edge is converted, so the caller gets an error instead of a short list.
      if (!complete) throw new ServiceError('ERR_INCOMPLETE_CONTACT_LIST')
      return { edges: pages.flatMap(({ edges }) => asList(edges).map(toEdge)), cursor: 0 }
    },

    // Without an expected owner, own is called with undefined. The time that prove supplies
    // becomes part of the signed bytes, next to both ids.
    async deleteRelationEdge(peerDid: string, expectedOwnerDid?: string): Promise<{ ok: true }> {
      const { session, ownerDid, base, prove } = await own(expectedOwnerDid)
      await store.postStore('removeRelation', base, '/v1/relations/remove', {
        ownerDid,
        peerDid: didToB64(peerDid),
        ...prove((now) => removeBytes(session.did, peerDid, now)),
      })
      return { ok: true }
    },
  }
}
