/*
 * Tests the invite state and the two validity checks on plain values, then the whole way of
 * loading, changing and renewing invites on simulated devices. The device tests start from
 * ownGroup, where alice owns a fresh group and the request for its invite is ready to use. Further
 * devices come from the same start function, and faults on the shared net bring about failures and
 * delays.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { parsePrivacyInvite } from '../../../../lib/index.ts'
import { quiet } from '../../../message/chat/receive/testing/scenes.ts'
import { createGroupInviteState, isInviteInvalidError, isPublicGroupInviteValid } from '../index.ts'
import { type Device, groupServices } from '../testing/members.ts'

beforeEach(quiet)

const DID = `did:vq:${'a'.repeat(32)}`
const GROUP = '1'.repeat(32)
const DAY_MS = 86_400_000

/**
 * A found invite without an end. Left out, originalExpiry is undefined, which lets a test see
 * whether the known value is kept.
 */
const state = (ver: number, revision: string, originalExpiry?: number) => ({
  ver,
  found: true,
  expiry: 0,
  revision,
  originalExpiry,
})

it('shows the newest state of an invite, whichever comes last', () => {
  const invites = createGroupInviteState()
  const changes = vi.fn()
  invites.subscribe(changes)
  const set = (next: ReturnType<typeof state>) => invites.setGroupInviteExpiry(DID, GROUP, next)
  // Asks with the same DID in other letter case, only the method name being put back, so the entry
  // is found only if keys use the canonical form.
  const shown = () => invites.getGroupInviteExpiry(DID.toUpperCase().replace('VQ', 'vq'), GROUP, 1)

  // Version 0 is ignored and revision 10 is stored. Revision 9 is older as a number, though as
  // text it would sort after 10. The last state inherits the 7, equals the stored one and causes
  // no second event.
  for (const next of [state(0, '5'), state(1, '10', 7), state(1, '9'), state(1, '10')]) set(next)
  expect(shown()).toEqual(state(1, '10', 7))
  expect(changes).toHaveBeenCalledTimes(1)

  // The version outranks the revision: 2 with revision 0 replaces 1 with revision 10. The
  // inherited 7 belongs to version 1 and is not carried over.
  set(state(2, '0'))
  expect(shown()).toBeUndefined()
  expect(invites.getGroupInviteExpiry(DID, GROUP, 2)).toEqual(state(2, '0'))
  // Version 2 is stored, so clearing version 1 does nothing and the count stays at two.
  invites.clearGroupInviteExpiry(DID, GROUP, 1)
  expect(changes).toHaveBeenCalledTimes(2)
})

it.each([
  [{ inviteVer: 2 }, 1, false],
  [{ inviteVer: 2 }, 2, true],
  [{ inviteVer: 0 }, 0, true],
  [{ inviteVer: 1, dissolved: true }, 1, false],
  [null, 1, false],
])('tells whether an invite leads into %o by version %i: %s', (group, ver, isValid) => {
  expect(isPublicGroupInviteValid(group, ver)).toBe(isValid)
})

it('knows a failure that ends an invite by its code or its text', () => {
  // Its text matches nothing, so only the code can give it away.
  const coded = Object.assign(new Error('no'), { code: 'ERR_GROUP_DISSOLVED' })
  const errors = [coded, new Error('store: ERR_INVITE_INVALID'), new Error('timeout'), undefined]
  expect(errors.map(isInviteInvalidError)).toEqual([true, true, false, false])
})

/**
 * The request repeats the name given at creation, because a privacy link carries the name.
 */
async function ownGroup(privacy: boolean) {
  const { net, start } = await groupServices()
  const alice = start()
  await alice.shareAccountKey()
  const { groupId } = privacy
    ? await alice.privacy.createPrivacyGroup(alice.did, 'walks')
    : await alice.normal.createGroup({ ownerDid: alice.did, name: 'walks', memberDids: [] })
  const request = { groupId, selfDid: alice.did, privacy, name: 'walks' }
  return { net, start, alice, groupId, request }
}

it.each([false, true])('issues, ends and renews an invite, privacy=%s', async (privacy) => {
  const { alice, groupId, request } = await ownGroup(privacy)
  const first = await alice.loadGroupInvite(request)
  expect(first).toMatchObject({ ver: 1, isOwner: true, invalid: false, expiry: 0 })

  const until = Date.now() + DAY_MS
  const target = { ...request, ver: 1 }
  // Three saves start without waiting for each other. The first is sent, the second gives way to
  // the third and resolves to undefined, and the third is saved afterwards.
  const saves = [until, until + 1, until + 2].map((end) => alice.saveGroupInviteExpiry(target, end))
  // Started while the saves are still on their way, so it must wait for them and show the last
  // end. The link stays the same, as only the end has changed.
  const loaded = alice.loadGroupInvite(request)
  const [sent, replaced, last] = await Promise.all(saves)
  expect([sent?.expiry, replaced, last?.expiry]).toEqual([until, undefined, until + 2])
  expect(await loaded).toMatchObject({ expiry: until + 2, link: first.link })

  // The last save has moved the revision on, so a change based on the first one's revision must be
  // refused.
  const outdated = alice.saveGroupInviteExpiry(target, 0, sent?.revision)
  await expect(outdated).rejects.toMatchObject({ code: 'ERR_INVITE_CONFLICT' })

  await alice.regenerateGroupInvite(request, 1)
  const renewed = await alice.loadGroupInvite(request)
  expect(renewed).toMatchObject({ ver: 2, invalid: false, expiry: 0 })
  expect(renewed.link).not.toBe(first.link)
  // Version 1 is no longer the present one, so a repeated renewal fails and does not end the new
  // invite.
  await expect(alice.regenerateGroupInvite(request, 1)).rejects.toThrow('VERSION_CHANGED')
  expect(alice.getGroupInviteExpiry(alice.did, groupId, 2)).toBeDefined()
})

it('takes no other change until the store was read again after one that failed', async () => {
  const { net, alice, request } = await ownGroup(false)
  await alice.loadGroupInvite(request)
  const target = { ...request, ver: 1 }
  // The first update is cut off once. The read that follows is slowed down, which leaves time to
  // try another save during it.
  net.faults.on({ path: '/v1/groups/invite/expiry/update', times: 1 }, 'cut')
  const read = net.faults.on({ path: '/v1/groups/invite/expiry/get', times: 1 }, { delay: 50 })

  const first = alice.saveGroupInviteExpiry(target, 1)
  const waiting = alice.saveGroupInviteExpiry(target, 2)
  const outcomes = Promise.allSettled([first, waiting])
  // Waits until the read has begun; an earlier save would test the queue and not the refusal.
  await expect.poll(() => read.hits).toBe(1)
  await expect(alice.saveGroupInviteExpiry(target, 3)).rejects.toThrow('ERR_INVITE_REFRESHING')
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  // Once the read is over, saving works again. The ends 1 to 4 merely tell the saves apart.
  expect(await alice.saveGroupInviteExpiry(target, 4)).toMatchObject({ expiry: 4 })
})

it('gives the link of a privacy group on a device that did not issue it', async () => {
  const { start, alice, groupId, request } = await ownGroup(true)
  // A second device of the same account, not another member.
  const other: Device = start(alice.account)
  await other.shareAccountKey()
  await other.restoreAll()
  const [here, there] = await Promise.all([alice, other].map((it) => it.loadGroupInvite(request)))
  // Compares what the links say, not their text.
  expect(parsePrivacyInvite(there.link)).toEqual(parsePrivacyInvite(here.link))
  expect(parsePrivacyInvite(there.link)).toMatchObject({ gid: groupId, ver: 1, name: 'walks' })
})

it('gives a member the link of a version that was issued meanwhile', async () => {
  const { start, alice, groupId, request } = await ownGroup(false)
  const bob = start()
  await alice.normal.addGroupMembers(groupId, [bob.did])
  // Issues version 1, which the next step replaces by 2 before bob looks.
  await alice.loadGroupInvite(request)
  await alice.regenerateGroupInvite(request, 1)
  // Bob asks under his own DID, so he takes the member's way and gets a link built from id and
  // version.
  const seen = await bob.loadGroupInvite({ ...request, selfDid: bob.did })
  expect(seen).toEqual({
    ver: 2,
    isOwner: false,
    invalid: false,
    expiry: 0,
    link: `quorl://group/${groupId}#2`,
  })
})
