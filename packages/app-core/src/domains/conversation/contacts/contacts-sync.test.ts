/*
 * Checks what a restore hands to the reconcile step, with a fake store whose answers the test
 * releases by hand. A restore starts, the test waits until its read is out, changes the world or
 * settles that read, and then looks at which DIDs were reconciled. This order matters: a change
 * made before the read is out would not fall between question and answer.
 */
import { randomBytes } from '@quorl/crypto-app-sdk'
import { describe, expect, it, vi } from 'vitest'
import { sealContactRemark } from '../../../crypto/index.ts'
import type { RelationEdge } from '../../../gateways/index.ts'
import { createContactsSync, remarkSync } from './contacts-sync.ts'

const [ALICE, BOB] = ['0a', '0b'].map((byte) => `did:vq:${byte.repeat(16)}`)
const edge: RelationEdge = { ownerDid: ALICE, peerDid: BOB, state: 'single', updatedAt: 7 }
const pdk = randomBytes(32)

// The last row seals for ALICE while the edge names BOB. A remark opens for the peer it was sealed
// for, so the result is empty and a remark kept here would stay.
it.each([
  ['without the key nothing', null, 'x', {}],
  ['without a remark its time, which clears an older one', pdk, undefined, { remarkAt: 7 }],
  ['the remark', pdk, sealContactRemark(pdk, 'Bob', BOB), { remark: 'Bob', remarkAt: 7 }],
  ['nothing where it does not open', pdk, sealContactRemark(pdk, 'Bob', ALICE), {}],
])('tells of a contact %s', (_, key, remarkEnc, remark) => {
  expect(remarkSync(key, { ...edge, remarkEnc })).toEqual(remark)
})

describe('a restore', () => {
  function syncOf() {
    const world = { revision: 0, owner: ALICE }
    // One entry per pullContacts call, in call order, so its length also counts the reads begun.
    const reads: { resolve(edges: RelationEdge[]): void; reject(error: Error): void }[] = []
    const reconcile = vi.fn((_rows: readonly { did: string }[], _blocked: readonly string[]) => 0)
    const sync = createContactsSync({
      contactsReady: async () => {},
      contactsLoadedFor: (did) => did === world.owner,
      getContact: () => undefined,
      getContactWriteRevision: () => world.revision,
      reconcileRemoteSocial: reconcile,
      pullBlocks: async () => [],
      pullContacts() {
        const { promise, resolve, reject } = Promise.withResolvers<RelationEdge[]>()
        reads.push({ resolve, reject })
        return promise.then((edges) => ({ edges, cursor: 0 }))
      },
      loadRemarkPdk: async () => pdk,
    })
    // A restore awaits several checks before it reads, so the handle is not there right after the
    // call.
    const reading = (count: number) => vi.waitFor(() => expect(reads).toHaveLength(count))
    const taken = () => reconcile.mock.calls.map(([rows]) => rows.map(({ did }) => did))
    return { ...sync, world, reads, reading, taken }
  }

  it('reads again where the user has changed a contact meanwhile', async () => {
    const { restoreContactsFromStore, world, reads, reading, taken } = syncOf()
    // Both calls share one run, so a single read is expected although two were asked for.
    const both = [restoreContactsFromStore(ALICE), restoreContactsFromStore(ALICE)]
    await reading(1)
    // The revision moves from 0 to 1 while the read is out, so its empty answer is discarded and a
    // second read follows.
    world.revision++
    reads[0].resolve([])
    await reading(2)
    reads[1].resolve([edge])
    await Promise.all(both)
    expect(taken()).toEqual([[BOB]])
  })

  it('that another device asks for begins after the one that runs, however that ends', async () => {
    const { restoreContactsFromStore, refreshAfterContactChange, ...rest } = syncOf()
    // The expectation is attached before the rejection, which is therefore handled when it comes.
    const earlier = expect(restoreContactsFromStore(ALICE)).rejects.toThrow('offline')
    await rest.reading(1)
    const fresh = refreshAfterContactChange(ALICE)
    rest.reads[0].reject(new Error('offline'))
    await earlier
    await rest.reading(2)
    rest.reads[1].resolve([edge])
    await fresh
    expect(rest.taken()).toEqual([[BOB]])
  })

  it('gives nothing to the account that comes next', async () => {
    const { restoreContactsFromStore, world, reads, reading, taken } = syncOf()
    const restored = restoreContactsFromStore(ALICE)
    await reading(1)
    world.owner = BOB
    reads[0].resolve([edge])
    await restored
    expect(taken()).toEqual([])
  })
})
