import type { Fault } from '@quorl/dev-network'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { genGk, newGroupKey } from '../../../crypto/index.ts'
import { bytesToHex, hexToBytes } from '../../../lib/index.ts'
import { decodeKeyUpdate, MSG_TYPE } from '../../../lib/proto/index.ts'
import { mortal } from '../../../storage/testing/life.ts'
import { quiet as silence } from '../../message/chat/receive/testing/scenes.ts'
import type { PrivacyGroupIdentity } from '../membership.ts'
import { type Device, groupPeople, partMoments, reachesIn } from './testing/members.ts'

beforeEach(silence)

/** The account is in the group as `gk`, and knows it by its owner's key. */
async function settleIn(
  device: Device,
  groupId: string,
  gk: PrivacyGroupIdentity,
  ownerAnon: string,
): Promise<void> {
  await device.putGk(device.did, groupId, gk)
  await device.putGroupOwnerAnon(device.did, groupId, ownerAnon)
  const role = bytesToHex(gk.sign.publicKey) === ownerAnon ? 'owner' : 'member'
  device.upsertMyGroup({ groupId, role, joinedAt: 0 })
}

async function makeGroup(owner: Device) {
  const groupId = crypto.randomUUID().replaceAll('-', '')
  const ownerGk = genGk()
  const ownerAnon = bytesToHex(ownerGk.sign.publicKey)
  await owner.createPrivacyGroup({ groupId, ownerGk, name: 'walks', memberCap: 500 })
  await settleIn(owner, groupId, ownerGk, ownerAnon)
  await owner.putGroupKey(owner.did, groupId, 1, newGroupKey())
  await owner.markPrivacyKeyStep(groupId, 1)
  const invite = owner.makeInviteToken(ownerGk, groupId, 1, 0)

  return {
    groupId,
    ownerGk,
    ownerAnon,
    /** Without asking for the key. */
    async join(device: Device): Promise<PrivacyGroupIdentity> {
      const gk = genGk()
      await device.registerAnonMember(groupId, gk, invite)
      await settleIn(device, groupId, gk, ownerAnon)
      return gk
    },
  }
}

/** What the owner's device does about keys at each sync. */
async function sync(owner: Device, groupId: string): Promise<void> {
  await owner.distributePrivacyGroupKey(groupId)
}

const reaches = reachesIn('privacy')

it('has everybody write what whoever came last can read', async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const { groupId, join } = await makeGroup(alice)
  for (const newcomer of [bob, carol]) {
    await join(newcomer)
    await sync(alice, groupId)
    await quiet()
  }
  const newestOf = async (device: Device) =>
    (await device.readGroupKeys(device.did, groupId)).at(-1)
  expect(await newestOf(bob)).toEqual(await newestOf(carol))
})

it('follows whoever came right after, and was there before the own key was', async () => {
  const { start, quiet, heard } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const { groupId, join } = await makeGroup(alice)
  bob.leaveNetwork()
  for (const newcomer of [bob, carol]) {
    await join(newcomer)
    await sync(alice, groupId)
    await quiet()
  }
  for (const update of heard) await bob.claimPrivacyKeyUpdate(update, false)
  expect((await bob.readGroupKeys(bob.did, groupId)).at(-1)).toEqual(
    (await carol.readGroupKeys(carol.did, groupId)).at(-1),
  )
})

it('does not take a newcomer for served because another one was', async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol, dave] = [start(), start(), start(), start()]
  const { groupId, join } = await makeGroup(alice)
  await join(bob)
  await sync(alice, groupId)
  await quiet()
  const { sign } = await join(carol)
  await join(dave)
  await bob.distributePrivacyGroupKey(groupId, bytesToHex(sign.publicKey))
  await quiet()

  await sync(alice, groupId)
  await quiet()
  expect(Object.keys(await dave.keysOf(groupId))).toHaveLength(1)
})

it.each(['before', 'after'] as const)(
  'gives a new key to those who stay although the owner dies %s any write of a removal',
  async (side) => {
    const { start, quiet } = await groupPeople()
    const [first, bob, carol] = [start(), start(), start()]
    first.leaveNetwork()
    let hasEnded = false
    for (let writes = 0; !hasEnded; writes++) {
      const before = start(first.account, first.disk)
      const group = await makeGroup(before)
      const { groupId, ownerGk, ownerAnon } = group
      const target = (await group.join(bob)).sign.publicKey
      await group.join(carol)
      await sync(before, groupId)
      await quiet()
      expect([await reaches(bob, groupId, before), await reaches(carol, groupId, before)]).toEqual([
        true,
        true,
      ])
      before.leaveNetwork()

      const { life, death } = mortal(writes, side)
      const dying = start(first.account, first.disk, life)
      dying.upsertMyGroup({ groupId, role: 'owner', joinedAt: 0 })
      const removal = dying.kickAndRotatePrivacyGroup(groupId, bytesToHex(target))
      const end = await Promise.race([death, removal.then(() => 'done')])
      hasEnded = end === 'done'
      dying.leaveNetwork()

      const alice = start(first.account, first.disk)
      await settleIn(alice, groupId, ownerGk, ownerAnon)
      await sync(alice, groupId)
      await quiet()
      const { exists } = await alice.checkPrivacyMember(groupId, target)
      expect([end, await reaches(bob, groupId, alice)]).toEqual([end, exists])
      expect([end, await reaches(carol, groupId, alice)]).toEqual([end, true])
      alice.leaveNetwork()
    }
  },
)

type Faults = Awaited<ReturnType<typeof groupPeople>>['net']['faults']

it.each<[string, (faults: Faults, path: string, look: () => unknown) => Fault | Promise<Fault>]>([
  [
    'nobody heard that it had come through',
    (faults, path) => faults.on({ path }, 'cut-after-applying'),
  ],
  [
    'the store was away right after it',
    (faults, path) => {
      faults.on({ path, times: 1 }, { delay: 0 })
      return faults.on({ path }, 'cut')
    },
  ],
  [
    'nobody heard of it, and the store still listed them at first',
    async (faults, path, look) => {
      let known: Record<string, unknown> | undefined
      const reply = (now: Record<string, unknown>) => (known ??= now)
      faults.on({ path: '/v1/privacy-groups/roster', times: 2 }, { reply })
      await look()
      return faults.on({ path }, 'cut-after-applying')
    },
  ],
])('gives a new key to those who stay after a removal although %s', async (_, fail) => {
  const { start, quiet, net } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const { groupId, ownerGk, join } = await makeGroup(alice)
  const target = bytesToHex((await join(bob)).sign.publicKey)
  await join(carol)
  await sync(alice, groupId)
  await quiet()
  const path = '/v1/privacy-groups/members/update'
  const fault = await fail(net.faults, path, () => alice.getPrivacyRoster(groupId, ownerGk))
  const removal = alice.kickAndRotatePrivacyGroup(groupId, target)
  await expect(removal.finally(fault.lift)).rejects.toThrow()
  const haveNewest = () => Promise.all([bob, carol].map((each) => reaches(each, groupId, alice)))
  await vi.waitFor(async () => expect(await haveNewest()).toEqual([false, true]), 30_000)
})

it.each([
  ['still lists them', { delay: 0 }],
  ['still lists them, and its answer was lost', 'cut-after-applying'],
] as const)('keeps a new key from whoever was removed, though the store %s', async (_, mishap) => {
  const { start, quiet, net } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const { groupId, ownerGk, join } = await makeGroup(alice)
  const target = bytesToHex((await join(bob)).sign.publicKey)
  await join(carol)
  await sync(alice, groupId)
  await quiet()
  let known: Record<string, unknown> | undefined
  const path = '/v1/privacy-groups/roster'
  net.faults.on({ path }, { reply: (reply) => (known ??= reply) })
  await alice.getPrivacyRoster(groupId, ownerGk)

  const fault = net.faults.on({ path: '/v1/privacy-groups/members/update' }, mishap)
  await Promise.allSettled([alice.kickAndRotatePrivacyGroup(groupId, target)])
  fault.lift()
  await alice.awaitSafeKey(groupId, 'privacy')
  await alice.distributePrivacyGroupKey(groupId, target)
  await quiet()
  const haveNewest = await Promise.all([bob, carol].map((each) => reaches(each, groupId, alice)))
  expect(haveNewest).toEqual([false, true])
})

it('gives a key to whoever comes after somebody who never got one', async () => {
  const { start, quiet, heard } = await groupPeople()
  const [alice, bob, carol, dave] = [start(), start(), start(), start()]
  const { groupId, join } = await makeGroup(alice)
  await join(bob)
  await sync(alice, groupId)
  await carol.leavePrivacyGroup(groupId, await join(carol))
  await join(dave)

  await sync(alice, groupId)
  await quiet()
  expect(Object.values(await dave.keysOf(groupId))).toHaveLength(1)
  for (const member of [bob, dave]) expect(await reaches(member, groupId, alice)).toBe(true)

  const before = heard.length
  await sync(alice, groupId)
  expect(heard.length).toBe(before)
})

it("gives another device of the owner's every key", async () => {
  const { start } = await groupPeople()
  const alice = start()
  const { groupId, ownerGk, ownerAnon } = await makeGroup(alice)
  await alice.putGroupKey(alice.did, groupId, 2, newGroupKey())
  const second = start(alice.account, undefined, undefined, 'ee'.repeat(16))
  await settleIn(second, groupId, ownerGk, ownerAnon)
  await second.sendPrivacyKeyReq(groupId)
  const all = await alice.keysOf(groupId)
  await vi.waitFor(async () => expect(await second.keysOf(groupId)).toEqual(all), 30_000)
})

type Group = Awaited<ReturnType<typeof makeGroup>>

interface Seal {
  readonly epoch: number
  readonly length?: number
}

it.each<[string, (alice: Device, group: Group, bob: string) => Seal | Promise<Seal>, string[]]>([
  [
    'that the group has reached',
    async (alice, { groupId, ownerGk }) => {
      await alice.rekeyPrivacyGroup(groupId, 3, ownerGk)
      return { epoch: 4 }
    },
    ['4'],
  ],
  ['that the group has not reached', () => ({ epoch: 9 }), []],
  ['from before the time of the one who gets it', () => ({ epoch: 2 }), []],
  ['that is too short', () => ({ epoch: 3, length: 31 }), []],
  [
    'by somebody who was removed',
    async (alice, { groupId, ownerGk }, bob) => {
      await alice.removePrivacyMember(groupId, hexToBytes(bob), ownerGk)
      return { epoch: 4 }
    },
    [],
  ],
])('takes the key that a member seals, or not: one %s', async (_, prepare, epochs) => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const group = await makeGroup(alice)
  const { groupId } = group
  const gk = await group.join(bob)
  const { box } = await group.join(carol)
  await carol.getPrivacyRoster(groupId, (await carol.loadGk(carol.did, groupId)) ?? gk)

  const { epoch, length = 32 } = await prepare(alice, group, bytesToHex(gk.sign.publicKey))
  const send = { transport: bob.transport(), gk, groupId, seq: 1, hlc: { l: 1, c: 0 }, ts: 1 }
  const key = new Uint8Array(length).fill(7)
  await bob.wire.publishKeyUpdate(send, { epoch, key }, [box.publicKey])
  await quiet()
  expect(Object.keys(await carol.keysOf(groupId))).toEqual(epochs)
})

it('answers whoever asks for a key again and again only now and then', async () => {
  const { start, quiet, heard, clock } = await groupPeople()
  const [alice, bob] = [start(), start()]
  const { groupId, join } = await makeGroup(alice)
  await join(bob)
  const answers = []
  for (const wait of [0, 0, 20_000, 0]) {
    clock.ahead += wait
    await bob.sendPrivacyKeyReq(groupId)
    await quiet()
    await alice.distributePrivacyGroupKey(groupId)
    answers.push(
      heard.filter(({ messageType }) => messageType === MSG_TYPE.PRIVACY_KEY_UPDATE).length,
    )
  }
  expect(answers).toEqual([1, 1, 2, 2])
})

it('has a member answer for an owner who is away, also where the clock was ahead at the last key', async () => {
  const { start, quiet, clock } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const { groupId, join } = await makeGroup(alice)
  await join(bob)
  clock.ahead = 3_600_000
  await sync(alice, groupId)
  await quiet()
  clock.ahead = 0
  await join(carol)
  alice.leaveNetwork()
  await carol.sendPrivacyKeyReq(groupId)
  await vi.waitFor(() => expect(carol.keysOf(groupId)).resolves.not.toEqual({}), 30_000)
})

it.each([
  ['nobody', 'them'],
  ['a stranger', 'whoever has asked'],
  ['a member', 'somebody else'],
])(
  'has one member answer for an owner who is away, while %s sends false keys to %s',
  async (forger, named) => {
    const { start, quiet, heard } = await groupPeople()
    const [alice, bob, carol] = [start(), start(), start()]
    const { groupId, join } = await makeGroup(alice)
    const bobs = await join(bob)
    await join(carol)
    await sync(alice, groupId)
    await quiet()
    alice.leaveNetwork()
    let turns = 0
    const chance = vi.spyOn(Math, 'random').mockImplementation(() => (turns++ % 2) / 2)
    onTestFinished(() => chance.mockRestore())

    /** Until they have a key. Answers how often somebody has given them one by now. */
    async function ask(newcomer: Device): Promise<() => number> {
      const own = (await join(newcomer)).box.publicKey
      const gk = forger === 'a member' ? bobs : genGk()
      const to = named === 'somebody else' ? bobs.box.publicKey : own
      const send = { transport: bob.transport(), gk, groupId, seq: 1, hlc: { l: 1, c: 0 }, ts: 1 }
      const forge = () => bob.wire.publishKeyUpdate(send, { epoch: 99, key: newGroupKey() }, [to])
      const forging = forger === 'nobody' ? undefined : setInterval(forge, 100)
      await newcomer.sendPrivacyKeyReq(groupId)
      await vi
        .waitFor(() => expect(newcomer.keysOf(groupId)).resolves.not.toEqual({}), 10_000)
        .finally(() => clearInterval(forging))
      return () =>
        heard
          .filter(({ messageType }) => messageType === MSG_TYPE.PRIVACY_KEY_UPDATE)
          .map(({ messageContent }) => decodeKeyUpdate(messageContent))
          .filter(({ keyEpoch, entries }) => keyEpoch < 99 && `${entries[0]?.boxPub}` === `${own}`)
          .length
    }
    const answersToFirst = await ask(start())
    for (const next of [start(), start()]) await ask(next) // by then, all have had their turn
    expect(answersToFirst()).toBe(1)
  },
  30_000,
)

/** Alice's group, with Bob and Carol in it, and the keys given out. */
async function allInOneGroup() {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const { groupId, ownerGk, join } = await makeGroup(alice)
  for (const device of [bob, carol]) await join(device)
  await sync(alice, groupId)
  await quiet()
  return { alice, bob, carol, groupId, ownerGk, quiet }
}

it('only reads with a newer key that a member gives', async () => {
  const { alice, bob, carol, groupId, ownerGk } = await allInOneGroup()
  const before = await carol.keysOf(groupId)
  // She was away for longer than the store keeps what the owner has sealed to her.
  const { updatedEpoch: epoch } = await alice.rekeyPrivacyGroup(groupId, 3, ownerGk)
  const key = newGroupKey()
  await bob.putGroupKey(bob.did, groupId, epoch, key)
  alice.leaveNetwork()
  await carol.sendPrivacyKeyReq(groupId)
  const lent = () => carol.lentGroupKeys(carol.did, groupId, epoch)
  await vi.waitFor(async () => expect(await lent()).toEqual([key]), 30_000)
  expect(await carol.keysOf(groupId)).toEqual(before)
})

it('keeps its keys from whoever makes a normal group of the same id', async () => {
  const { start, quiet, sent } = await groupPeople()
  const [alice, eve] = [start(), start()]
  const { groupId } = await makeGroup(alice)
  const group = { groupId, ownerDid: eve.did, name: 'walks', memberCap: 500 }
  await eve.createGroup({ ...group, initialMemberDids: [eve.did, alice.did] })
  await eve.onGroupJoined(groupId, alice.did)
  await quiet()
  expect(sent.map(({ from }) => from)).toEqual([eve.did])
})

it("takes the owner's key in place of what a member made of it", async () => {
  const { alice, carol, groupId, ownerGk, quiet } = await allInOneGroup()
  const { updatedEpoch: epoch } = await alice.rekeyPrivacyGroup(groupId, 3, ownerGk)
  await carol.putGroupKey(carol.did, groupId, epoch, newGroupKey())
  await alice.putGroupKey(alice.did, groupId, epoch, newGroupKey())
  await alice.distributePrivacyGroupKey(groupId, undefined, true)
  await quiet()
  expect((await carol.keysOf(groupId))[epoch]).toBe((await alice.keysOf(groupId))[epoch])
})

it('agrees on one key although two devices of the owner remove somebody at once', async () => {
  const { start, quiet, heard } = await groupPeople()
  partMoments()
  const [alice, bob, carol] = [start(), start(), start()]
  const second = start(alice.account, undefined, undefined, 'ee'.repeat(16))
  const { groupId, ownerGk, ownerAnon, join } = await makeGroup(alice)
  await settleIn(second, groupId, ownerGk, ownerAnon)
  const target = bytesToHex((await join(bob)).sign.publicKey)
  const { box } = await join(carol)
  await sync(alice, groupId)
  await quiet()
  await Promise.all([alice, second].map((each) => each.kickAndRotatePrivacyGroup(groupId, target)))
  await quiet()
  const newest = await Promise.all(
    [alice, second, carol].map(async (each) => Object.values(await each.keysOf(groupId)).at(-1)),
  )
  expect(new Set(newest).size).toBe(1)
  expect(await reaches(bob, groupId, alice)).toBe(false)

  // Somebody may have written with any that went out.
  const given = heard
    .filter(({ messageType }) => messageType === MSG_TYPE.PRIVACY_KEY_UPDATE)
    .map((update) => carol.wire.claimKeyUpdate(update, box, ownerGk.sign.publicKey))
    .flatMap((claim) =>
      claim.status === 'ok' ? [[claim.keyEpoch, bytesToHex(claim.key)] as const] : [],
    )
  expect(new Set(given.map(String)).size).toBe(new Map(given).size)
})

it('leaves the key of another own device as it is when somebody is removed once more', async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol, dave] = [start(), start(), start(), start()]
  const second = start(alice.account, undefined, undefined, 'ee'.repeat(16))
  const { groupId, ownerGk, ownerAnon, join } = await makeGroup(alice)
  await settleIn(second, groupId, ownerGk, ownerAnon)
  const [gone, next] = [await join(bob), await join(carol)]
  await join(dave)
  await sync(alice, groupId)
  await alice.kickAndRotatePrivacyGroup(groupId, bytesToHex(gone.sign.publicKey))
  await quiet()
  // The second device has not heard of this one yet, and the first may have written with it.
  const { updatedEpoch } = await alice.removePrivacyMember(groupId, next.sign.publicKey, ownerGk)
  await alice.putGroupKey(alice.did, groupId, updatedEpoch, newGroupKey())

  await second.kickAndRotatePrivacyGroup(groupId, bytesToHex(gone.sign.publicKey))
  await quiet()

  expect(await second.keysOf(groupId)).not.toHaveProperty(`${updatedEpoch}`)
  expect(Object.values(await dave.keysOf(groupId)).at(-1)).toBe(
    Object.values(await second.keysOf(groupId)).at(-1),
  )
  expect(await reaches(bob, groupId, second)).toBe(false)
})

it('asks about each epoch that does not open only until the store has confirmed the member', async () => {
  const { start, net } = await groupPeople()
  const [alice, bob] = [start(), start()]
  const { groupId, join } = await makeGroup(alice)
  await join(bob)
  const checks = net.faults.on({ path: '/v1/privacy-groups/members/check' }, { delay: 0 })
  for (const epoch of [5, 5, 5, 6]) await bob.detectPrivacyKickedOnce(groupId, epoch)
  expect(checks.hits).toBe(2)
})

it('drops an identity only when the store says that its member is gone', async () => {
  const { start, net } = await groupPeople()
  const [alice, bob] = [start(), start()]
  const { groupId, ownerGk, join } = await makeGroup(alice)
  const { sign } = await join(bob)
  const isIn = async (device: Device) =>
    (await device.readGkState(device.did, groupId)) === 'present' &&
    device.getMyGroup(groupId) !== undefined

  await alice.removePrivacyMember(groupId, sign.publicKey, ownerGk)
  const known = net.state.privacyGroups.get(groupId)
  net.state.privacyGroups.delete(groupId)
  await bob.detectPrivacyKickedOnce(groupId, 5)
  await bob.checkPrivacyMembership(bob.self)
  expect(await isIn(bob)).toBe(true)

  if (known) net.state.privacyGroups.set(groupId, known)
  await alice.checkPrivacyMembership(alice.self)
  await bob.checkPrivacyMembership(bob.self)
  expect([await isIn(alice), await isIn(bob)]).toEqual([true, false])
})
