/*
 * Runs the contact service against a test network with a signed-in account, so requests pass
 * through the gateways rather than through mocks of them. Tests prepare or inspect the network's
 * own records directly, and use its fault hooks to stand for an old or misbehaving server. The
 * service is judged both by what it returns and by what the network then holds.
 */
import { randomBytes } from '@quorl/crypto-app-sdk'
import type { PhoneAccount } from '@quorl/dev-network'
import { describe, expect, it, vi } from 'vitest'
import { openContactRemark } from '../../../crypto/index.ts'
import { createNameGateway } from '../../../gateways/index.ts'
import { gatewaysOver } from '../../../gateways/testing/gateways.ts'
import { testNetwork } from '../../../gateways/testing/network.ts'
import { signIn } from '../../../gateways/testing/signed-in.ts'
import { didKey } from '../../../lib/index.ts'
import { createContactService } from './service.ts'

/**
 * No account is created for this DID, so it can be blocked or remarked on but has no card.
 */
const EVE = `did:vq:${'e0'.repeat(16)}`
const photo = (byte: string) => `avatar/${byte.repeat(32)}`

/**
 * Passing null gives a device without a remark key; the random default applies just when the
 * argument is left out.
 */
async function serviceOf(pdk: Uint8Array | null = randomBytes(32)) {
  const net = await testNetwork()
  const { store, clock, json, loadDeviceSession, account } = signIn(net)
  const service = createContactService({
    ...gatewaysOver(store),
    ...createNameGateway({
      ...clock,
      ...json,
      baseUrl: net.services.nameBaseUrl,
      loadDeviceSession,
    }),
    ...store,
    loadRemarkPdk: async () => pdk,
  })
  // The network's record of the signed-in account, through which tests see its blocks and edges.
  const state = net.state.accounts.get(account.did)
  if (!state) throw new Error('no account')

  // Names are filed in lower case but keep their written form, so a search for ANNE finds the
  // account while its card says Anne.
  function introduce({ did }: PhoneAccount, profile?: object, name?: string): string {
    const peer = net.state.accounts.get(did)
    if (peer && profile) peer.profile = { ...profile, version: '1' }
    if (name) net.state.names.set(name.toLowerCase(), { did, name })
    return did
  }
  return { ...service, net, did: account.did, state, pdk, introduce }
}

describe('the block list', () => {
  it('is read to its end, or not at all', async () => {
    const { net, state, pullBlocks } = await serviceOf()
    const blocked = Array.from(
      { length: 230 },
      (_, i) => `did:vq:${i.toString(16).padStart(32, '0')}`,
    )
    for (const did of blocked) state.blocks.set(did, 1)
    expect(await pullBlocks()).toEqual(blocked)
    // Every reply points to the same next DID, so following the cursor would go round forever. The
    // pull has to reject rather than return a partial list, which a reconcile would take for the
    // whole.
    const circle = (reply: object) => ({ ...reply, nextCursor: blocked[99] })
    net.faults.on({ path: '/v1/blocks/list' }, { reply: circle })
    await expect(pullBlocks()).rejects.toThrow('重复游标')
  })

  it('is announced to the account’s other devices when it changes', async () => {
    const { did, pushBlock, setBlockChangedNotifier } = await serviceOf()
    // The block itself still succeeds when telling the other devices fails.
    const notifier = vi.fn(() => Promise.reject(new Error('offline')))
    setBlockChangedNotifier(notifier)
    expect(await pushBlock(EVE, true, did)).toEqual({ ok: true })
    expect(notifier.mock.calls).toEqual([[did]])
  })
})

describe('a remark', () => {
  it('is sealed for its contact, and the other devices hear of it', async () => {
    const { did, pdk, pushRemark, pullContacts, setContactsChangedNotifier } = await serviceOf()
    const notifier = vi.fn(async () => {})
    setContactsChangedNotifier(notifier)
    // The blanks are trimmed before sealing. The returned time equals the edge's updatedAt, and
    // the push alone makes Eve a single contact.
    const { updatedAt } = await pushRemark(did, EVE, ' Evie ')
    const { edges } = await pullContacts(did)
    expect(edges).toMatchObject([{ peerDid: EVE, state: 'single', updatedAt }])
    // Opening takes both the same key and Eve's DID. The random fallback merely satisfies the
    // type, since the default key is in use here.
    expect(openContactRemark(pdk ?? randomBytes(32), edges[0].remarkEnc ?? '', EVE)).toBe('Evie')
    expect(notifier.mock.calls).toEqual([[did]])
  })

  it('stays here where nothing can seal it', async () => {
    const { did, state, pushAddContact, pushRemark } = await serviceOf(null)
    // The refusal comes before anything is written, so no edge exists afterwards. Adding a contact
    // goes through without the key, but leaves the remark out.
    await expect(pushRemark(did, EVE)).rejects.toMatchObject({ code: 'ERR_REMARK_KEY_UNAVAILABLE' })
    expect(state.edges.size).toBe(0)
    await pushAddContact(did, EVE, 'Evie')
    expect(state.edges.get(EVE)).not.toHaveProperty('remarkEnc')
  })
})

describe('a card', () => {
  it('has the username of the name service, and all else from the store', async () => {
    const { net, fetchPeerCard, fetchPeerCardsMany, introduce } = await serviceOf()
    const anne = introduce(net.phone.createAccount(), { avatarUrl: photo('0a') }, 'Anne')
    const bob = introduce(net.phone.createAccount(), { nickname: 'Bob' })
    // Anne's profile has no nickname, which yields an empty one, and her username comes from the
    // name record. Bob has no such record, so his card shows none.
    const cards = {
      [anne]: { nickname: '', username: 'Anne', avatarRef: photo('0a') },
      [bob]: { nickname: 'Bob' },
    }
    for (const [did, card] of Object.entries(cards)) expect(await fetchPeerCard(did)).toEqual(card)

    const all = new Map(Object.entries(cards).map(([did, card]) => [didKey(did), card]))
    // The blank and the repeated DID do no harm, and Eve is absent from the map instead of having
    // an empty card.
    expect(await fetchPeerCardsMany([anne, bob, '', EVE, anne])).toEqual(all)
    // A 404 on the batch route makes the service ask about peers singly, with the same result. The
    // hit count shows that the batch was tried once.
    const old = net.faults.on({ path: '/v1/profile/batch-get' }, { status: 404, code: 'ERR_X' })
    expect(await fetchPeerCardsMany([anne, bob, EVE])).toEqual(all)
    expect(old.hits).toBe(1)
  })

  // Surrounding blanks are dropped, and 32 bare hex digits gain the DID prefix with their case
  // kept. Other text is looked up as a name.
  it.each([
    [` ${EVE} `, { did: EVE }],
    ['E0'.repeat(16), { did: `did:vq:${'E0'.repeat(16)}` }],
    ['nobody', { error: 'not-found' }],
  ])('is found by what people type: %s', async (written, found) => {
    const { resolveToDid, net, introduce } = await serviceOf()
    expect(await resolveToDid(written)).toEqual(found)
    const did = introduce(net.phone.createAccount(), undefined, 'Anne')
    expect(await resolveToDid('@ANNE')).toEqual({ did })
  })
})
