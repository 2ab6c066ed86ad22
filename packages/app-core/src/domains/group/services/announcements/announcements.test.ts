/*
 * Tests announcements at two levels. The first cases seal and open envelopes directly, to fix
 * which key opens which version and how the header is laid out. The later ones run whole group
 * services against a simulated network: a newcomer is handed a key, announcements are sealed again
 * for a new epoch or a new envelope version, and a concurrent write must win over such resealing.
 */
import { beforeEach, expect, it } from 'vitest'
import { announcementKey, newGroupKey, sealGroupText } from '../../../../crypto/index.ts'
import { bytesToB64 } from '../../../../lib/index.ts'
import { quiet } from '../../../message/chat/receive/testing/scenes.ts'
import { groupServices } from '../testing/members.ts'
import {
  encodeAnnouncePlain,
  openAnnouncement,
  packAnnounceEnc,
  sealAnnouncement,
  unpackAnnounceEnc,
} from './envelope.ts'

beforeEach(quiet)

const GROUP = '1'.repeat(32)
const EPOCH = 5
const groupKey = newGroupKey()
const shared = announcementKey(groupKey, GROUP, EPOCH)
const plain = { text: 'at 8', by: 'ab', at: 7 }
const second = sealAnnouncement(groupKey, EPOCH, GROUP, plain)

/**
 * Seals with the given key as it is, without deriving one, and marks the envelope as version 1.
 */
function firstVersion(key: Uint8Array): Uint8Array {
  const { nonce, ciphertext } = sealGroupText(key, encodeAnnouncePlain(plain), GROUP, EPOCH)
  return packAnnounceEnc(EPOCH, nonce, ciphertext, 1)
}

// The columns are the envelope, the group key held, the announcement key given, and whether it
// opens. A given key never serves version 1, even where it is the one that sealed it. 48 bytes is
// one below the least length of 49, and byte 40 lies in the ciphertext, which starts at 33, so
// that change must be caught by decryption.
it.each([
  ['by the group key', second, groupKey, undefined, true],
  ['by the key that a newcomer was given', second, undefined, shared, true],
  ['by no key', second, undefined, undefined, false],
  ['of the first version, by the group key', firstVersion(groupKey), groupKey, undefined, true],
  ['of the first version, by a given key', firstVersion(shared), undefined, shared, false],
  ['of a later version', Uint8Array.of(3, ...second.slice(1)), groupKey, undefined, false],
  ['cut short', second.slice(0, 48), groupKey, undefined, false],
  ['with a changed byte', second.with(40, (second[40] ?? 0) ^ 1), groupKey, undefined, false],
] as const)('opens an announcement %s', (_, bytes, key, given, opens) => {
  const opened = openAnnouncement(
    bytes,
    GROUP,
    () => key,
    () => given,
  )
  expect(opened).toEqual(opens ? plain : null)
})

it('writes its epoch in eight bytes behind the version', () => {
  // 2 ** 33 is twice 2 ** 32, so the upper four bytes read 0, 0, 0, 2 and the lower four are zero.
  // The leading 2 is the version. An epoch this large also shows that nothing is cut to 32 bits.
  const header = packAnnounceEnc(2 ** 33, new Uint8Array(24), new Uint8Array(16)).slice(0, 9)
  expect([...header]).toEqual([2, 0, 0, 0, 2, 0, 0, 0, 0])
  const envelope = packAnnounceEnc(2 ** 33, new Uint8Array(24), new Uint8Array(16))
  expect(unpackAnnounceEnc(envelope)?.keyEpoch).toBe(2 ** 33)
})

it('lets newcomers read what was written before them, and no key but the right one', async () => {
  const { start } = await groupServices()
  const [alice, bob] = [start(), start()]
  const group = { ownerDid: alice.did, name: 'walks', memberDids: [bob.did] }
  const { groupId } = await alice.normal.createGroup(group)
  const place = { selfDid: alice.did, groupId, isPrivacy: false }
  await alice.writeAnnouncement({ ...place, text: ' at 8 ' })

  // Bob can tell that an announcement exists, and of which epoch, before he is able to read it.
  expect(await bob.refreshAnnouncement(bob.did, groupId, false)).toMatchObject({
    hasEnc: true,
    plain: null,
    sealedEpoch: 0,
  })
  const given = await alice.announcementKeyToShare(alice.did, groupId)
  if (!given) throw new Error('no key')
  const take = (key: Uint8Array) => bob.acceptAnnouncementKey(bob.did, groupId, given.epoch, key)
  // The wrong key goes first: refusing it must not keep the right one from being accepted
  // afterwards.
  expect([await take(newGroupKey()), await take(given.key)]).toEqual([false, true])
  const read = await bob.refreshAnnouncement(bob.did, groupId, false)
  expect(read.plain).toEqual(alice.getAnnouncement(groupId).plain)
  expect(read.plain?.text).toBe('at 8')

  // A key for epoch 1 makes the announcement sealed in epoch 0 due for resealing.
  await alice.putGroupKey(alice.did, groupId, 1, newGroupKey())
  await alice.resealAnnouncementIfNeeded(alice.did, groupId, false)
  // The second call must do nothing, which is why metaVersion is expected to grow by one and not
  // by two.
  await alice.resealAnnouncementIfNeeded(alice.did, groupId, false)
  const resealed = await alice.refreshAnnouncement(alice.did, groupId, false)
  expect(resealed).toEqual({ ...read, sealedEpoch: 1, metaVersion: read.metaVersion + 1 })

  // Text that is blank after trimming removes the announcement instead of storing an empty one.
  await alice.writeAnnouncement({ ...place, text: ' ' })
  expect((await alice.gateway.getGroup(groupId))?.announcementEnc).toBeUndefined()
  expect(alice.getAnnouncement(groupId)).toMatchObject({ hasEnc: false, plain: null })
})

it('seals again what only the earlier members can read, before others come', async () => {
  const { start } = await groupServices()
  const alice = start()
  const group = { ownerDid: alice.did, name: 'walks', memberDids: [] }
  const { groupId } = await alice.normal.createGroup(group)
  const key = (await alice.getGroupKey(alice.did, groupId, 0)) ?? new Uint8Array()
  // The version 1 envelope is built by hand and put straight into the group's data, since
  // sealAnnouncement writes version 2 only.
  const { nonce, ciphertext } = sealGroupText(key, encodeAnnouncePlain(plain), groupId, 0)
  const announcementEnc = bytesToB64(packAnnounceEnc(0, nonce, ciphertext, 1))
  await alice.normal.updateGroupMeta(groupId, { announcementEnc })

  await alice.upgradeLegacyAnnouncement(alice.did, groupId, false)

  // The upgrade changes the envelope but keeps the text, author and time, and the epoch's key
  // stays the same.
  expect(alice.announcementEnvelopeVersion(groupId)).toBe(2)
  expect((await alice.refreshAnnouncement(alice.did, groupId, false)).plain).toEqual(plain)
})

it('never seals an announcement again in place of one that was written meanwhile', async () => {
  const { net, start } = await groupServices()
  const alice = start()
  const group = { ownerDid: alice.did, name: 'walks', memberDids: [] }
  const { groupId } = await alice.normal.createGroup(group)
  const place = { selfDid: alice.did, groupId, isPrivacy: false }
  await alice.writeAnnouncement({ ...place, text: 'at 8' })
  const key = newGroupKey()
  await alice.putGroupKey(alice.did, groupId, 1, key)

  // Sealed under the new epoch already, as another device would have written it.
  const later = bytesToB64(sealAnnouncement(key, 1, groupId, { ...plain, text: 'at 9' }))
  const reads = net.faults.on(
    { path: '/v1/groups/get' },
    {
      before() {
        const about = net.state.groups.get(groupId)?.about
        // The change is slipped in just before the second read of the group, after resealing has
        // begun with the old text. Raising metaVersion along with it makes it look like an
        // ordinary update.
        if (reads.hits !== 2 || !about) return
        about.announcementEnc = later
        about.metaVersion = Number(about.metaVersion) + 1
      },
    },
  )
  await alice.resealAnnouncementIfNeeded(alice.did, groupId, false)

  // The text written in between must survive; 'at 8' here would mean that resealing had put the
  // old one back.
  const { plain: shown } = await alice.refreshAnnouncement(alice.did, groupId, false)
  expect(shown?.text).toBe('at 9')
})
