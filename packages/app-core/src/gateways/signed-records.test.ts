/*
 * Runs the gateways against a test network to check two things: that each listed call is signed,
 * and that records come back as they were written. `SIGNED` pairs a call with the fields that its
 * signature leaves open, and the first test takes the rows through `watchProofs` in turn. The
 * second test writes with one account and reads back, partly as another one. Both start from
 * `twoStores`, where the peers live at another store than the own account.
 */
import { anonSign, generateGroupIdentity } from '@quorl/crypto-app-sdk'
import { expect, it } from 'vitest'
import { didKey } from '../lib/index.ts'
import { DEFAULT_PRIVACY_PREFS } from './privacy.ts'
import type { PushBinding, PushToken } from './push.ts'
import { canonical, type SigningSession } from './store/index.ts'
import { type Gateways, gatewaysOver } from './testing/gateways.ts'
import { testNetwork } from './testing/network.ts'
import { watchProofs } from './testing/proofs.ts'
import { ADDRESS, pref, settings } from './testing/records.ts'
import { accountAt, signIn } from './testing/signed-in.ts'

/**
 * A description with text and, below, an empty one, each with a version: both shapes must pass the
 * signature check.
 */
const note = { version: 5, encryptedGroupDescription: 'YQ==' }
const noNote = { version: 7, encryptedGroupDescription: '' }

const bytes = (length: number) => new Uint8Array(length).fill(0x0e)

/**
 * The device is a parameter because the rows below pass the device of the session that signs.
 */
const pushToken = (deviceId: string): PushToken => ({
  deviceId,
  encToken: bytes(80),
  platform: 'ios',
  channel: 'apns',
  callPush: false,
  ver: 3,
  encVoipToken: bytes(80),
})

/** What a member of a privacy group hands over, signed in its own name. */
function pushBinding(): PushBinding {
  // A new key pair for each call. The group identity signs here, not the device session, and its
  // public key travels along as `signPub`.
  const { sign } = generateGroupIdentity()
  const [groupAddr, devTag, ver] = [bytes(32), bytes(16), 3]
  // The order and widths matter: 32 bytes, the public key, 16 bytes, then `ver` in 8. `groupId`,
  // `encToken`, `homeHint` and `notAfter` are not among them, which is why the row for
  // `putPushBind` lists them as open.
  const signed = canonical('kestro:push-bind-put:v1', groupAddr, sign.publicKey, devTag, ver)
  return {
    groupAddr,
    groupId: bytes(16),
    signPub: sign.publicKey,
    devTag,
    encToken: bytes(80),
    homeHint: '1',
    ver,
    notAfter: 4_000_000_000_000,
    sigSigner: anonSign(sign.secretKey, signed),
  }
}

/**
 * What the rows of `SIGNED` cannot know when the table is built, since accounts and stores are
 * made anew for each test.
 */
interface Place {
  session: SigningSession
  own: string
  /** Two other accounts, and the store of both, which is not the own one. */
  peer: string
  other: string
  base: string
}

/**
 * Shared by three rows. Two of them add `version` and `encryptedGroupDescription`, which are not
 * named here, so the signature is expected to cover these.
 */
const prefFields = 'pinned pinnedAt muted muteUntil hidden deleted readWm updatedAt'

/** Each signed call, and the values that its signature leaves open. */
const SIGNED: [call: (gateways: Gateways, place: Place) => Promise<unknown>, open?: string][] = [
  [({ getAppSettings }) => getAppSettings()],
  [({ putAppSettings }) => putAppSettings(settings), 'settingsEnc notifyOn notifyDm updatedAt'],
  [({ getConvPref }) => getConvPref(ADDRESS)],
  [({ putConvPref }) => putConvPref(pref), prefFields],
  [({ putConvPref }) => putConvPref({ ...pref, ...note }), prefFields],
  [({ putConvPref }) => putConvPref({ ...pref, ...noNote }), prefFields],
  [({ listConvPrefs }) => listConvPrefs(2, 'next'), 'cursor limit'],
  [
    ({ putPrivacyPrefs }) => putPrivacyPrefs({ ...DEFAULT_PRIVACY_PREFS, version: 3 }),
    'whoCanMsg whoCanSee whoCanCall hideReadReceipt',
  ],
  [({ getPrivacyPrefs }) => getPrivacyPrefs()],
  [({ putPresence }) => putPresence('recent'), 'lastSeenTs'],
  [({ getPresence }, { peer }) => getPresence(peer)],
  [({ batchGetPresence }, { base, other, peer }) => batchGetPresence(base, [other, peer])],
  [({ batchGetPresence }, { base, other, peer }) => batchGetPresence(base, [peer, other])],
  [
    ({ putProfile }, { own }) => putProfile({ did: own, nickname: 'Ann', avatarRef: '' }),
    'nickname avatarUrl',
  ],
  [
    ({ putRelationEdge }, { own, peer }) =>
      putRelationEdge({ ownerDid: own, peerDid: peer, state: 'blocked', remarkEnc: 'YQ==' }),
    'remarkEnc',
  ],
  [
    ({ putRelationEdge }, { own, peer }) =>
      putRelationEdge({ ownerDid: own, peerDid: peer, state: 'single' }),
  ],
  [({ listRelations }, { own }) => listRelations(own)],
  [({ deleteRelationEdge }, { peer }) => deleteRelationEdge(peer)],
  [({ listStrangers }) => listStrangers()],
  [({ putBlock }, { peer }) => putBlock(peer)],
  [({ listBlocks }) => listBlocks('next'), 'cursor limit'],
  [({ removeBlock }, { peer }) => removeBlock(peer)],
  [
    ({ putPushToken }, { session }) => putPushToken(session, pushToken(session.deviceId)),
    'encToken platform channel callPush encVoipToken',
  ],
  [
    ({ deletePushToken }, { session }) => deletePushToken(session, session.deviceId, 4),
    'encToken platform channel callPush',
  ],
  [({ putPushBind }) => putPushBind(pushBinding()), 'groupId encToken homeHint notAfter timestamp'],
]

/** Each store refuses what belongs to the other, so a call that passes was routed rightly too. */
async function twoStores() {
  const net = await testNetwork({ routed: true })
  const { store, account, session } = signIn(net, accountAt(net, 1))
  // Both are made at place 0 and the own account at place 1, so the one base resolved for `peer`
  // serves `other` too, as `batchGetPresence` needs.
  const [peer, other] = [accountAt(net, 0).did, accountAt(net, 0).did]
  const base = await store.resolveStoreForDid(peer)
  const place: Place = { session, own: account.did, peer, other, base }
  return { net, place, gateways: gatewaysOver(store) }
}

it('signs every record, and leaves open only what is meant', { timeout: 60_000 }, async () => {
  const { net, place, gateways } = await twoStores()
  const check = watchProofs(net)
  // One after another, in the order of the table: the edge, the block and the push token that some
  // rows remove were written by rows before them. A row without a second member claims that
  // nothing is left open.
  for (const [call, open] of SIGNED) await check(call(gateways, place), open)
})

it('reads every record back as it was written', { timeout: 60_000 }, async () => {
  const { net, place, gateways } = await twoStores()
  const { own, peer } = place
  // A second sign-in with the peer's own phone, so that presence and profile are read by somebody
  // other than their owner.
  const asPeer = gatewaysOver(signIn(net, net.state.phones.get(peer)).store)
  // Spread last below, it replaces the fixture's time: `putAppSettings` sends the time of its
  // proof and not the one it was given.
  const written = { updatedAt: expect.any(Number) }

  await gateways.putAppSettings(settings)
  expect((await gateways.getAppSettings()).settings).toEqual({ ...settings, ...written })

  await gateways.putConvPref({ ...pref, ...note })
  // `ownerSeq` is not part of what was written; it comes back as 1 after this single write.
  expect((await gateways.getConvPref(ADDRESS)).pref).toEqual({ ...pref, ...note, ownerSeq: 1 })

  // The peer stands in `seeAllowlist` and `whoCanSee` is set to the allowlist; the peer's reads of
  // the presence below expect `visible: true`.
  const lists = { msgAllowlist: [own], seeAllowlist: [peer], callAllowlist: [own, peer] }
  const scopes = { whoCanMsg: 'contacts', whoCanSee: 'allowlist', whoCanCall: 'anyone' } as const
  const prefs = { ...scopes, ...lists, hideReadReceipt: true, version: 2 }
  await gateways.putPrivacyPrefs(prefs)
  expect(await gateways.getPrivacyPrefs()).toEqual({ found: true, prefs })

  await gateways.putPresence('n_days_ago')
  // The batch reads take a base instead of finding it, and the peer's own store would be the wrong
  // one for this account.
  const home = await signIn(net).store.resolveStoreForDid(own)
  const seen = { coarseSeen: 'n_days_ago', visible: true }
  expect(await asPeer.getPresence(own)).toEqual(seen)
  expect(await asPeer.batchGetPresence(home, [own])).toEqual(new Map([[didKey(own), seen]]))

  const card = { did: own, nickname: 'Ann', avatarRef: 'avatar/1' }
  const profile = { ...card, exists: true, version: 4 }
  // The version goes in as the second argument and is expected back inside the profile, next to an
  // `exists` that the card lacks.
  await gateways.putProfile(card, 4)
  expect(await asPeer.getProfileStrict(own)).toEqual(profile)
  expect(await asPeer.batchGetProfiles(home, [own])).toEqual(new Map([[didKey(own), profile]]))

  const edge = { ownerDid: own, peerDid: peer, state: 'blocked', remarkEnc: 'YQ==' } as const
  await gateways.putRelationEdge(edge)
  expect((await gateways.listRelations(own)).edges).toEqual([{ ...edge, ...written }])

  // The time comes from the answer to the write, and the list must show that same value.
  const { createdAt } = await gateways.putBlock(peer)
  expect((await gateways.listBlocks()).entries).toEqual([{ blockedDid: peer, createdAt }])

  expect((await gateways.getPushKey(own)).pubkey).toEqual(net.state.pushKey.publicKey)
})
