import { describe, expect, it, vi } from 'vitest'
import { hexToB64 as b64, type JsonRecord } from '../lib/index.ts'
import { createConvPrefGateway } from './conversation-prefs.ts'
import { ServiceError } from './http/index.ts'
import { DEFAULT_PRIVACY_PREFS } from './privacy.ts'
import { createPushGateway } from './push.ts'
import { createRelationGateway } from './relations.ts'
import { type Gateways, gatewaysOver } from './testing/gateways.ts'
import { testNetwork } from './testing/network.ts'
import { ADDRESS, pref, settings } from './testing/records.ts'
import { NOW, OWN_DID, scriptedStore } from './testing/scripted-store.ts'
import { signIn } from './testing/signed-in.ts'

const PEER = `did:vq:${'0c'.repeat(16)}`

describe('a record with missing fields', () => {
  const profile = { did: b64('0c'.repeat(16)) }
  const edge = { ownerDid: b64('0a'.repeat(16)), peerDid: b64('0c'.repeat(16)) }

  it.each<[string, (gateways: Gateways) => Promise<unknown>, JsonRecord, unknown]>([
    [
      'settings',
      ({ getAppSettings }) => getAppSettings(),
      { found: true, settings: { notifyCall: false } },
      {
        found: true,
        settings: { settingsEnc: '', notifyOn: false, notifyCall: false, version: 0, updatedAt: 0 },
      },
    ],
    ['no settings', ({ getAppSettings }) => getAppSettings(), {}, { found: false, settings: null }],
    [
      'a conversation',
      ({ getConvPref }) => getConvPref(ADDRESS),
      { found: true, pref: { sessionAddr: b64(ADDRESS), muted: true, readWm: '7' } },
      {
        found: true,
        pref: { ...pref, pinned: false, pinnedAt: 0, version: 0, updatedAt: 0 },
      },
    ],
    [
      'privacy',
      ({ getPrivacyPrefs }) => getPrivacyPrefs(),
      { found: true, prefs: { whoCanMsg: 'PRIVACY_SCOPE_ANYONE', whoCanSee: 'PRIVACY_SCOPE_ALL' } },
      { found: true, prefs: { ...DEFAULT_PRIVACY_PREFS, whoCanCall: 'contacts' } },
    ],
    [
      'no privacy',
      ({ getPrivacyPrefs }) => getPrivacyPrefs(),
      {},
      { found: false, prefs: DEFAULT_PRIVACY_PREFS },
    ],
    [
      'presence',
      ({ getPresence }) => getPresence(PEER),
      { coarseSeen: 'COARSE_SEEN_LATELY' },
      { coarseSeen: 'unspecified', visible: false },
    ],
    [
      'a profile',
      ({ getProfile }) => getProfile(PEER),
      { found: true, profile: { ...profile, nickname: '', version: '5' } },
      { did: PEER, exists: true, version: 5 },
    ],
    ['no profile', ({ getProfile }) => getProfile(PEER), {}, { did: PEER, exists: false }],
    [
      'a contact',
      ({ listRelations }) => listRelations(OWN_DID),
      { edges: [{ ...edge, state: 'RELATION_STATE_NEW' }] },
      { edges: [{ ownerDid: OWN_DID, peerDid: PEER, state: 'single', updatedAt: 0 }], cursor: 0 },
    ],
    [
      'a block',
      ({ listBlocks }) => listBlocks(),
      { entries: [{ blockedDid: b64('0c'.repeat(16)) }] },
      { entries: [{ blockedDid: PEER, createdAt: 0 }], nextCursor: '' },
    ],
    ['a new block', ({ putBlock }) => putBlock(PEER), {}, { createdAt: NOW }],
    [
      'a push key',
      ({ getPushKey }) => getPushKey(PEER),
      { pubkey: b64('0f'.repeat(32)) },
      { keyId: 0, pubkey: new Uint8Array(32).fill(0x0f), notAfter: 0 },
    ],
    ['strangers', ({ listStrangers }) => listStrangers(), {}, []],
  ])('reads as what is there: %s', async (_, call, reply, result) => {
    expect(await call(gatewaysOver(scriptedStore(reply).store))).toEqual(result)
  })

  it('is refused where it holds a key', async () => {
    const key = createPushGateway(scriptedStore({ keyId: 1 }).store).getPushKey(PEER)
    await expect(key).rejects.toThrow('[push] GetPushKey 返回的公钥长度错(需 32B,实为 0B)')
  })

  it('is written without them', async () => {
    const { store, bodies } = scriptedStore()
    const { putAppSettings, putProfile } = gatewaysOver(store)
    const { notifyDm: _, ...rest } = settings
    await putAppSettings({ ...rest, settingsEnc: '' })
    await putProfile({ did: OWN_DID }, 5)
    await putProfile({ did: OWN_DID, avatarRef: '' }, 6)
    expect(bodies.map(({ settings, profile }) => settings ?? profile)).toEqual([
      { notifyOn: true, version: '3', updatedAt: String(NOW) },
      { did: b64('0a'.repeat(16)), nickname: '', version: '5' },
      { did: b64('0a'.repeat(16)), nickname: '', avatarUrl: '', version: '6' },
    ])
  })
})

it.each<[string, (gateways: Gateways) => Promise<unknown>, string]>([
  ['settings', ({ getAppSettings }) => getAppSettings(PEER), 'Account settings session changed'],
  ['a preference', ({ putConvPref }) => putConvPref(pref, PEER), 'ERR_CONV_PREF_ACCOUNT_CHANGED'],
  ['a contact', ({ deleteRelationEdge }) => deleteRelationEdge(PEER, PEER), 'ERR_STALE_SESSION'],
  [
    'a profile',
    ({ putProfile }) => putProfile({ did: PEER }),
    'store 资料:设备会话与目标身份不一致',
  ],
  [
    'a profile of version 0',
    ({ putProfile }) => putProfile({ did: OWN_DID }, 0),
    'store 资料:版本号无效',
  ],
  [
    'an address that is cut',
    ({ getConvPref }) => getConvPref(ADDRESS.slice(1)),
    'sessionAddr 必须是 32 字节(64 位 hex),实际:63字符',
  ],
  [
    'too many at once',
    ({ batchGetPresence }) =>
      batchGetPresence(
        '',
        Array.from({ length: 501 }, (_, index) => `${index}`.padStart(32, '0')),
      ),
    'ERR_BATCH_TOO_LARGE',
  ],
])('sends nothing about %s that is not as it must be', async (_, call, message) => {
  const { store, bodies } = scriptedStore()
  await expect(call(gatewaysOver(store))).rejects.toThrow(message)
  expect(bodies).toEqual([])
})

describe('a list of many pages', () => {
  const endless = Array.from({ length: 101 }, (_, page) => ({ nextCursor: `${page}` }))

  it.each([
    ['goes on for ever', endless, 100],
    ['turns in a circle', [{ nextCursor: 'a' }], 2],
  ])('is no list of contacts when it %s', async (_, pages, requests) => {
    const { store, bodies } = scriptedStore(...pages)
    const contacts = createRelationGateway(store).listRelations(OWN_DID)
    await expect(contacts).rejects.toMatchObject({ code: 'ERR_INCOMPLETE_CONTACT_LIST' })
    expect(bodies).toHaveLength(requests)
  })

  it('is read whole, each entry once', async () => {
    const net = await testNetwork()
    const { store, account } = signIn(net)
    const { edges, prefs } = net.state.accounts.get(account.did) ?? {}
    for (let place = 1; place <= 250; place++) {
      const hex = `${place}`.padStart(32, '0')
      const sessionAddr = b64(hex + hex)
      edges?.set(`did:vq:${hex}`, { ownerDid: b64(hex), peerDid: b64(hex) })
      prefs?.set(hex + hex, { sessionAddr, ownerSeq: `${place}` })
    }
    const { listRelations, listAllConvPrefs } = gatewaysOver(store)
    const contacts = (await listRelations(account.did)).edges.map(({ peerDid }) => peerDid)
    expect(contacts).toEqual([...(edges?.keys() ?? [])])
    const changed = (await listAllConvPrefs(10)).prefs.map(({ ownerSeq }) => ownerSeq)
    expect(changed).toEqual(Array.from({ length: 240 }, (_, index) => index + 11))
  })

  const page = { prefs: [{}], maxOwnerSeq: '9' }

  it.each([
    [
      'is read to its end',
      [
        { ...page, nextCursor: 'a' },
        { ...page, reachedEnd: true },
      ],
      2,
      9,
    ],
    ['names no mark', [{ prefs: [{}], reachedEnd: true }], 1, 4],
    ['breaks off', [page], 1, 4],
    ['goes on for ever', [{ ...page, nextCursor: 'a' }], 50, 4],
  ])('moves the mark of what is known only forward: it %s', async (_, pages, count, mark) => {
    const { listAllConvPrefs } = createConvPrefGateway(scriptedStore(...pages).store)
    const { prefs, maxOwnerSeq } = await listAllConvPrefs(4)
    expect([prefs.length, maxOwnerSeq]).toEqual([count, mark])
  })
})

describe('many accounts at once', () => {
  const hexes = ['0c', '0d', '0e'].map((byte) => byte.repeat(16))

  it('are told apart by their place', async () => {
    const [c, d, e] = hexes.map((hex) => ({ did: b64(hex), subjectDid: b64(hex), found: true }))
    const reply = { views: [d, c, { ...e, profile: {}, visible: true }] }
    const { store, bodies } = scriptedStore(reply)
    const { batchGetPresence, batchGetProfiles } = gatewaysOver(store)
    const asked = [...hexes, '', ` did:vorlink:${hexes[0].toUpperCase()} `]
    const view = { coarseSeen: 'unspecified', visible: true }
    expect(await batchGetPresence('', asked)).toEqual(new Map([[hexes[2], view]]))
    const profile = { did: `did:vq:${hexes[2]}`, exists: true }
    expect(await batchGetProfiles('', asked)).toEqual(new Map([[hexes[2], profile]]))
    expect(bodies[1]).toEqual({ dids: hexes.map(b64) })
  })

  it.each([
    [404, 'BatchPresenceUnavailable', 'BatchProfileUnavailable'],
    [500, 'ServiceError', 'ServiceError'],
  ])('may be more than an old store can answer: %d', async (status, presence, profile) => {
    const { store } = scriptedStore(new ServiceError('ERR_ANY', '', status))
    const { batchGetPresence, batchGetProfiles } = gatewaysOver(store)
    await expect(batchGetPresence('', hexes)).rejects.toMatchObject({ name: presence })
    await expect(batchGetProfiles('', hexes)).rejects.toMatchObject({ name: profile })
  })
})

it('finds the strangers although their store has moved', async () => {
  const moved = new ServiceError('ERR_WRONG_SHARD', '', 421)
  const { store } = scriptedStore(moved, { strangerList: [b64('0c'.repeat(16))] })
  const invalidate = vi.fn()
  expect(await gatewaysOver(store, invalidate).listStrangers()).toEqual([PEER])
  expect(invalidate).toHaveBeenCalledExactlyOnceWith('receiver', '0a'.repeat(16))
})
