/*
 * Adds, removes and lists the accounts that the signed-in account blocks. Each method gets the
 * session, the owner's encoded id and the store's base from `own`, signs bytes that name the
 * action and the owner, and posts them along with the request. Accounts are base64 on the wire and
 * are converted at this boundary in both directions. Nothing is cached here, so every call goes to
 * the store.
 */
import { asList, asNumber, asRecord, asText } from '../lib/index.ts'
import { ownStore } from './own-store.ts'
import { canonical, did16, didFromB64, didToB64, proof, type StorePorts } from './store/index.ts'

const putBytes = (owner: string, blocked: string) =>
  canonical('kestro:block-put:v1', did16(owner), did16(blocked))

/**
 * Covers the same two accounts as `putBytes`; the tag alone keeps a proof for one action from
 * serving for the other.
 */
const removeBytes = (owner: string, blocked: string) =>
  canonical('kestro:block-remove:v1', did16(owner), did16(blocked))

const listBytes = (owner: string, now: number) =>
  canonical('kestro:blocks-list:v1', did16(owner), now)

export interface BlockEntry {
  readonly blockedDid: string
  readonly createdAt: number
}

export type BlockGateway = ReturnType<typeof createBlockGateway>

/** From whom the signed-in account takes no messages. */
export function createBlockGateway(store: StorePorts) {
  const own = ownStore(store)

  return {
    async putBlock(blockedDid: string): Promise<{ createdAt: number }> {
      const { session, ownerDid, base } = await own()
      const { createdAt } = await store.postStore('block.put', base, '/v1/blocks/put', {
        entry: { ownerDid, blockedDid: didToB64(blockedDid) },
        ...proof(session, putBytes(session.did, blockedDid)),
      })
      // If the reply yields no usable time, the estimated server time stands in, so callers do not
      // get 0.
      return { createdAt: asNumber(createdAt) || store.serverTimeNow() }
    },

    async removeBlock(blockedDid: string): Promise<{ ok: true }> {
      const { session, ownerDid, base } = await own()
      await store.postStore('block.remove', base, '/v1/blocks/remove', {
        ownerDid,
        blockedDid: didToB64(blockedDid),
        ...proof(session, removeBytes(session.did, blockedDid)),
      })
      return { ok: true }
    },

    /** One page. The next one begins at its cursor, which is empty at the end. */
    async listBlocks(
      cursor = '',
      limit = 100,
    ): Promise<{ entries: BlockEntry[]; nextCursor: string }> {
      const { session, ownerDid, base, prove } = await own()
      // The body is a function, so time and proof are made when it is called. An empty cursor is
      // sent as undefined, which asks for the first page.
      const reply = await store.postSignedRead('block.list', base, '/v1/blocks/list', () => ({
        ownerDid,
        cursor: cursor || undefined,
        limit,
        ...prove((now) => listBytes(session.did, now)),
      }))
      const entries = asList(reply.entries).map((value) => {
        const { blockedDid, createdAt } = asRecord(value)
        return { blockedDid: didFromB64(blockedDid), createdAt: asNumber(createdAt) }
      })
      return { entries, nextCursor: asText(reply.nextCursor) }
    },
  }
}
