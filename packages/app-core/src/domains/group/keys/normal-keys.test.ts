import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { newGroupKey } from '../../../crypto/index.ts'
import { asList, asRecord, bytesToHex, didKey, hexToBytes } from '../../../lib/index.ts'
import { MSG_TYPE } from '../../../lib/proto/index.ts'
import { mortal } from '../../../storage/testing/life.ts'
import { quiet as silence } from '../../message/chat/receive/testing/scenes.ts'
import { stepChain } from '../key-chain.ts'
import { decodeKeyDistFrame, encodeKeyDistFrame, encodeKeyReqFrame } from '../traffic/index.ts'
import { type Device, groupPeople, partMoments, reachesIn } from './testing/members.ts'

beforeEach(silence)

const BUSY = { timeout: 20_000 }

const newGroupId = () => crypto.randomUUID().replaceAll('-', '')

/** The owner has made a group with these people, and each of them has its key. */
async function makeGroup(owner: Device, ...members: Pick<Device, 'did'>[]): Promise<string> {
  const groupId = newGroupId()
  const dids = members.map(({ did }) => did)
  const group = { groupId, ownerDid: owner.did, name: 'walks', memberCap: 500 }
  await owner.createGroup({ ...group, initialMemberDids: dids })
  await owner.putGroupKey(owner.did, groupId, 0, newGroupKey())
  owner.upsertMyGroup({ groupId, role: 'owner', joinedAt: 0 })
  await owner.distributeGroupKey(groupId, dids)
  return groupId
}

async function remove(owner: Device, groupId: string, did: string): Promise<void> {
  await owner.noteMemberRemoval(groupId, did)
  const { updatedEpoch } = await owner.updateMembership(groupId, did, 'remove')
  await owner.rotateGroupKeyAfterKick(groupId, updatedEpoch, did)
}

async function add(owner: Device, groupId: string, ...dids: string[]): Promise<void> {
  await owner.oweGroupKeys(groupId, dids)
  const members: Parameters<Device['admitMembers']>[1][number][] = []
  for (const did of dids) {
    const { updatedEpoch } = await owner.updateMembership(groupId, did, 'add', 'member')
    const known = { active: true, joinedEpoch: updatedEpoch, source: 'owner-add' }
    members.push({ did, known })
  }
  await owner.admitMembers(groupId, members)
}

const newest = async (device: Device, groupId: string): Promise<string | undefined> =>
  Object.values(await device.keysOf(groupId)).at(-1)

const reaches = reachesIn('normal')

it('shuts out whoever was removed, also as the first change, and lets the next one in', async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol, dave] = [start(), start(), start(), start()]
  const groupId = await makeGroup(alice, bob, carol)
  await quiet()
  expect(await newest(bob, groupId)).toBe(await newest(alice, groupId))

  await remove(alice, groupId, bob.did)
  await add(alice, groupId, dave.did)
  await quiet()

  expect(await reaches(bob, groupId, alice)).toBe(false)
  expect(await newest(dave, groupId)).toBe(await newest(alice, groupId))
  expect(await reaches(carol, groupId, alice)).toBe(true)
})

it('keeps a new key from whoever was removed, though the store still lists them', async () => {
  const { net, start, quiet } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const groupId = await makeGroup(alice, bob, carol)
  await quiet()
  for (const what of ['list', 'get']) {
    const path = `/v1/groups/members/${what}`
    let known: Record<string, unknown> | undefined
    net.faults.on({ path }, { reply: (reply) => (known ??= reply) })
  }
  await alice.listMembers(groupId)
  await alice.getMembership(groupId, bob.did)

  await remove(alice, groupId, bob.did)
  await alice.onGroupKeyReq(hexToBytes(didKey(bob.did)), encodeKeyReqFrame(groupId))
  await quiet()
  const haveNewest = () => Promise.all([bob, carol].map((each) => reaches(each, groupId, alice)))
  expect(await haveNewest()).toEqual([false, true])
  await add(alice, groupId, bob.did)
  await quiet()
  expect(await haveNewest()).toEqual([true, true])
})

it.each([
  ['at once', 0, 'joinedEpoch'],
  ['after a while, where the store names no epochs', 601_000, ''],
])('gives a new key to whoever another own device has let in again, %s', async (_, wait, field) => {
  const { net, start, quiet, clock } = await groupPeople()
  const [alice, bob, carol, dave] = [start(), start(), start(), start()]
  const second = start(alice.account, undefined, undefined, 'ee'.repeat(16))
  const groupId = await makeGroup(alice, bob, carol, dave)
  await quiet()
  const reply = ({ members, ...more }: Record<string, unknown>) => ({
    ...more,
    members: asList(members).map((member) => ({
      ...asRecord(member),
      joinedEpoch: asRecord(member)[field],
    })),
  })
  net.faults.on({ path: '/v1/groups/members/list' }, { reply })
  await remove(alice, groupId, bob.did)
  await quiet()
  await add(second, groupId, bob.did)
  await quiet()

  clock.ahead += wait
  await remove(alice, groupId, carol.did)
  await quiet()
  expect(await newest(bob, groupId)).toBe(await newest(alice, groupId))
})

it.each(['before', 'after'] as const)(
  'gives the others a new key although the owner dies %s any write of a removal',
  async (side) => {
    const { start, quiet } = await groupPeople()
    const [first, bob, carol] = [start(), start(), start()]
    first.leaveNetwork()
    let hasEnded = false
    for (let writes = 0; !hasEnded; writes++) {
      const before = start(first.account, first.disk)
      const groupId = await makeGroup(before, bob, carol)
      before.leaveNetwork()
      const { life, death } = mortal(writes, side)
      const dying = start(first.account, first.disk, life)
      dying.upsertMyGroup({ groupId, role: 'owner', joinedAt: 0 })
      const removal = remove(dying, groupId, bob.did).then(() => 'done')
      const end = await Promise.race([death, removal])
      hasEnded = end === 'done'
      dying.leaveNetwork()

      const alice = start(first.account, first.disk)
      alice.upsertMyGroup({ groupId, role: 'owner', joinedAt: 0 })
      await alice.recoverMissingGroupKey(groupId)
      await quiet()
      const { isMember } = await alice.checkGroupMember(groupId, bob.did)
      expect([end, await reaches(bob, groupId, alice)]).toEqual([end, isMember])
      expect([end, await reaches(carol, groupId, alice)]).toEqual([end, true])
      alice.leaveNetwork()
    }
  },
)

it('gives many their keys while the store of one is silent, and a removal waits for all', async () => {
  const { net, start, silentUntil, sent } = await groupPeople()
  const alice = start()
  const [bob, silent, ...others] = Array.from({ length: 20 }, () => net.phone.createAccount())
  const groupId = await makeGroup(alice, bob, silent, ...others)
  const answer = Promise.withResolvers<void>()
  silentUntil.set(didKey(silent.did), answer.promise)
  const before = sent.length
  const given = () => sent.slice(before).map(({ to }) => didKey(to))

  let hasEnded = false
  const removal = remove(alice, groupId, bob.did).then(() => {
    hasEnded = true
  })
  const quick = [alice, ...others].map(({ did }) => didKey(did)).sort()
  await vi.waitFor(() => expect(given().sort()).toEqual(quick), BUSY)
  expect(hasEnded).toBe(false)
  answer.resolve()
  await removal
  expect(given().at(-1)).toBe(didKey(silent.did))
})

it('gives their keys to several who are let in at once', async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, ...newcomers] = Array.from({ length: 5 }, () => start())
  const groupId = await makeGroup(alice, bob)
  await add(alice, groupId, ...newcomers.map(({ did }) => did))
  await quiet()
  for (const device of [bob, ...newcomers]) {
    expect(await reaches(device, groupId, alice)).toBe(true)
  }
})

it('gives a key to whoever comes after somebody who never got one', async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol, dave] = [start(), start(), start(), start()]
  const groupId = await makeGroup(alice, bob)
  // Carol was let in, and gone before anybody could give her a key. The first time, that was key 1.
  for (let time = 0; time < 2; time++) {
    await alice.updateMembership(groupId, carol.did, 'add', 'member')
    await carol.leaveGroup(groupId, carol.did)
  }

  await add(alice, groupId, dave.did)
  await quiet()

  expect(await newest(dave, groupId)).toBeDefined()
  expect(await newest(dave, groupId)).toBe(await newest(alice, groupId))
  expect(await reaches(bob, groupId, alice)).toBe(true)
})

const soon = () => vi.advanceTimersByTime(5_000)
const atNextSync = (alice: Device, groupId: string) => alice.recoverMissingGroupKey(groupId)

it.each([
  ['was there from the beginning', 'soon', soon],
  ['was there from the beginning', 'at the next sync', atNextSync],
  ['was added', 'soon', soon],
  ['was added without a device', 'soon', soon],
])('sends to whoever %s what did not get through, %s and only once', async (came, _, pass) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { start, quiet, unreachable, withoutDevices, sent } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const away = came.endsWith('without a device') ? withoutDevices : unreachable
  away.add(didKey(bob.did))
  const isAdded = came.startsWith('was added')
  const groupId = await makeGroup(alice, carol, ...(isAdded ? [] : [bob]))
  if (isAdded) await add(alice, groupId, bob.did)
  await quiet()
  expect(bob.getMyGroup(groupId)).toBeUndefined()

  away.clear()
  await pass(alice, groupId)
  await vi.waitFor(() => expect(bob.getMyGroup(groupId)).toMatchObject({ role: 'member' }), BUSY)
  await quiet()
  expect(await newest(bob, groupId)).toBe(await newest(alice, groupId))

  const before = sent.length
  await alice.recoverMissingGroupKey(groupId)
  expect(sent.length).toBe(before)
})

it.each<[string, (alice: Device, bob: Device) => Promise<string>]>([
  ['begins the group with them', (alice, bob) => makeGroup(alice, bob)],
  [
    'lets them in',
    async (alice, bob) => {
      const groupId = await makeGroup(alice)
      await add(alice, groupId, bob.did)
      return groupId
    },
  ],
])('still owes its key to somebody who got none when the owner %s', async (_, letIn) => {
  const { start, quiet, withoutPrekeys } = await groupPeople()
  const [alice, bob] = [start(), start()]
  withoutPrekeys.add(didKey(bob.did))
  const groupId = await letIn(alice, bob)
  withoutPrekeys.clear()

  await alice.recoverMissingGroupKey(groupId)
  await quiet()
  expect(await newest(bob, groupId)).toBe(await newest(alice, groupId))
})

interface Sent {
  readonly keyEpoch: number
  readonly length?: number
}

type People = Record<'alice' | 'bob' | 'carol', Device>

it.each<[string, (people: People, groupId: string) => Sent | Promise<Sent>, epochs: string[]]>([
  ['that is missing here', () => ({ keyEpoch: 0 }), ['0']],
  ['of an epoch that the group has not reached', () => ({ keyEpoch: 7 }), []],
  ['that is too short', () => ({ keyEpoch: 0, length: 31 }), []],
  [
    'who was removed',
    async ({ alice, bob }, groupId) => {
      await alice.updateMembership(groupId, bob.did, 'remove')
      return { keyEpoch: 1 }
    },
    [],
  ],
  [
    'of a normal group for a privacy group',
    ({ carol }, groupId) => {
      carol.privacyConversations.add(groupId)
      return { keyEpoch: 0 }
    },
    [],
  ],
  [
    'that comes after the account has left',
    async ({ carol }, groupId) => {
      await carol.leaveGroup(groupId, carol.did)
      return { keyEpoch: 0 }
    },
    [],
  ],
])('takes a key from a member, or not: one %s', async (_, prepare, epochs) => {
  const { start, quiet, unreachable } = await groupPeople()
  const people = { alice: start(), bob: start(), carol: start() }
  const { alice, bob, carol } = people
  unreachable.add(didKey(carol.did))
  const groupId = await makeGroup(alice, bob, carol)
  await quiet()
  unreachable.clear()

  const { keyEpoch, length = 32 } = await prepare(people, groupId)
  const frame = encodeKeyDistFrame({ groupId, keyEpoch, key: new Uint8Array(length).fill(7) })
  await bob.sendPlaintext(carol.did, frame, { messageType: MSG_TYPE.GROUP_KEY_DIST })
  await quiet()
  expect(Object.keys(await carol.keysOf(groupId))).toEqual(epochs)
  expect(carol.getMyGroup(groupId) !== undefined).toBe(epochs.length > 0)
})

it("takes the owner's key in place of what a member made of it, and so do those who write", async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const groupId = await makeGroup(alice, bob, carol)
  await quiet()
  await alice.rekeyGroup(groupId, 0)

  // Bob was faster than the owner, and somebody has written with what follows from his key.
  const key = new Uint8Array(32).fill(7)
  const { updatedEpoch } = await alice.updateMembership(groupId, start().did, 'add', 'member')
  await carol.putGroupKeys(carol.did, groupId, [
    { epoch: updatedEpoch, key },
    ...stepChain(key, updatedEpoch, updatedEpoch + 1, groupId),
  ])
  expect(Object.keys(await carol.keysOf(groupId))).toHaveLength(3)

  await alice.putGroupKey(alice.did, groupId, updatedEpoch, newGroupKey())
  await alice.distributeGroupKey(groupId, [carol.did])
  await quiet()
  expect(await carol.keysOf(groupId)).toEqual(await alice.keysOf(groupId))
  expect(carol.flushOutboxForGroup).toHaveBeenCalledTimes(2)
})

it('agrees on one key although two devices of the owner remove somebody at once', async () => {
  const { start, quiet, sent } = await groupPeople()
  partMoments()
  const [alice, bob, carol] = [start(), start(), start()]
  const second = start(alice.account, undefined, undefined, 'ee'.repeat(16))
  const groupId = await makeGroup(alice, bob, carol)
  await quiet()
  await alice.rekeyGroup(groupId, 0)
  await Promise.all([remove(alice, groupId, bob.did), remove(second, groupId, bob.did)])
  await vi.waitFor(async () => {
    await quiet()
    const key = await newest(alice, groupId)
    expect([await newest(second, groupId), await newest(carol, groupId)]).toEqual([key, key])
  })
  expect(await reaches(bob, groupId, alice)).toBe(false)

  // Somebody may have written with any that went out.
  const given = sent
    .filter(({ messageType }) => messageType === MSG_TYPE.GROUP_KEY_DIST)
    .map(({ body }) => decodeKeyDistFrame(body))
    .map(({ keyEpoch, key }) => [keyEpoch, bytesToHex(key)] as const)
  expect(new Set(given.map(String)).size).toBe(new Map(given).size)
})

it('leaves the key of another own device as it is when somebody is removed once more', async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol, dave] = [start(), start(), start(), start()]
  const second = start(alice.account, undefined, undefined, 'ee'.repeat(16))
  const groupId = await makeGroup(alice, bob, carol, dave)
  await remove(alice, groupId, bob.did)
  await quiet()
  // The second device has not heard of this one yet, and the first may have written with it.
  const { updatedEpoch } = await alice.updateMembership(groupId, carol.did, 'remove')
  await alice.putGroupKey(alice.did, groupId, updatedEpoch, newGroupKey())
  const { [updatedEpoch]: made } = await alice.keysOf(groupId)

  await remove(second, groupId, bob.did)
  await alice.distributeGroupKey(groupId, [dave.did])
  await quiet()

  expect((await alice.keysOf(groupId))[updatedEpoch]).toBe(made)
  expect(await newest(dave, groupId)).toBe(await newest(second, groupId))
  expect(await reaches(bob, groupId, alice)).toBe(false)
})

it('answers members who ask, tells the group of each stay once, and tells strangers nothing', async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol, eve] = [start(), start(), start(), start()]
  const groupId = await makeGroup(alice, bob)
  await quiet()
  await alice.updateMembership(groupId, carol.did, 'add', 'member')
  for (const device of [carol, eve, carol]) {
    device.upsertMyGroup({ groupId, role: 'member', joinedAt: 0 })
    await device.onGroupJoined(groupId, alice.did)
    await quiet()
  }
  expect(await newest(carol, groupId)).toBe(await newest(alice, groupId))
  expect(await eve.keysOf(groupId)).toEqual({})
  const notice = `${carol.account.did.slice(7, 10)} 通过邀请链接加入群组`
  await vi.waitFor(() => expect(alice.notices).toEqual([notice]))

  await carol.leaveGroup(groupId, carol.did)
  await alice.updateMembership(groupId, carol.did, 'add', 'member')
  await carol.onGroupJoined(groupId, alice.did)
  await quiet()
  await vi.waitFor(() => expect(alice.notices).toEqual([notice, notice]))
})

it.each<[string, (did: string) => string, number]>([
  ['a short name', (did) => `\u2068${didKey(did).slice(0, 3)}\u2069 通过邀请链接加入群组`, 0],
  ['a name that only the user has for them', (did) => `friend ${didKey(did)} 加入了群组`, 0],
  ['no word of them', () => '群主添加了 Dave、Erin', 1],
])(
  'tells of the first newcomer what another own device has not told, also after a restart: %s',
  async (_, told, notices) => {
    const { start, quiet } = await groupPeople()
    const [alice, bob, carol] = [start(), start(), start()]
    const groupId = await makeGroup(alice, bob)
    const { updatedEpoch } = await alice.updateMembership(groupId, carol.did, 'add', 'member')
    alice.noteOwnNotice(groupId, told(carol.did), 0)
    const isNoted = () => alice.hasAnnouncedJoin(alice.did, groupId, carol.did, updatedEpoch)
    await vi.waitFor(async () => expect(await isNoted()).toBe(notices === 0))
    alice.leaveNetwork()

    const again = start(alice.account, alice.disk)
    again.upsertMyGroup({ groupId, role: 'owner', joinedAt: 0 })
    carol.upsertMyGroup({ groupId, role: 'member', joinedAt: 0 })
    await carol.onGroupJoined(groupId, alice.did)
    await quiet()
    await vi.waitFor(() => expect(again.notices).toHaveLength(notices))
  },
)

it.each([1, 2])(
  'reads with a newer key that members give, and writes with it if two say the same: %d',
  async (givers) => {
    const { start, quiet, unreachable } = await groupPeople()
    const [alice, bob, carol, dave, erin] = Array.from({ length: 5 }, () => start())
    const members = [dave, erin].slice(0, givers)
    const groupId = await makeGroup(alice, bob, carol, ...members)
    await quiet()
    // The owner goes before everybody has the key that follows a removal.
    unreachable.add(didKey(carol.did))
    await remove(alice, groupId, bob.did)
    await quiet()
    alice.leaveNetwork()
    unreachable.clear()

    const before = await newest(carol, groupId)
    const [{ epoch, key }] = (await dave.readGroupKeys(dave.did, groupId)).slice(-1)
    await carol.recoverMissingGroupKey(groupId, epoch)
    await quiet()
    expect(await carol.lentGroupKeys(carol.did, groupId, epoch)).toEqual(givers > 1 ? [] : [key])
    expect(await newest(carol, groupId)).toBe(givers > 1 ? bytesToHex(key) : before)
  },
)

it('takes keys from members again after it was removed unheard and has come back', async () => {
  const { start, quiet } = await groupPeople()
  const [alice, bob, carol] = [start(), start(), start()]
  const groupId = await makeGroup(alice, bob, carol)
  await quiet()
  await remove(alice, groupId, carol.did)
  await quiet()
  await alice.updateMembership(groupId, carol.did, 'add', 'member')
  alice.leaveNetwork()
  await carol.onGroupJoined(groupId, alice.did)
  await quiet()
  expect(await newest(carol, groupId)).toBe(await newest(bob, groupId))
})

it.each([
  ['a member', [0, 60, 180, 420], []],
  // Before that, another own device or a member may still bring what was there.
  ['the owner', [0, 60, 180], [300]],
])('asks ever more rarely for a key that %s lacks', async (who, askedAfter, madeAfter) => {
  const { start, sent, clock } = await groupPeople()
  const [alice, bob] = [start(), start()]
  const groupId = await makeGroup(alice, bob)
  const lost = who === 'a member' ? bob : alice
  for (const device of [alice, bob]) device.leaveNetwork()
  const device = start(lost.account)
  const role = lost === alice ? 'owner' : 'member'
  device.upsertMyGroup({ groupId, role, joinedAt: 0 })

  const asked: number[] = []
  const made: number[] = []
  for (let after = 0; after <= 600 && made.length === 0; after += 30) {
    const before = sent.length
    await device.recoverMissingGroupKey(groupId)
    if (await newest(device, groupId)) made.push(after)
    else if (sent.length > before) asked.push(after)
    clock.ahead += 30_000
  }
  expect([asked, made]).toEqual([askedAfter, madeAfter])
})

it('makes a new key for an owner who has lost all, but not for one whose keys cannot be read', async () => {
  const { start, quiet, clock } = await groupPeople()
  const [first, bob] = [start(), start()]
  const groupId = await makeGroup(first, bob)
  await quiet()
  bob.leaveNetwork()
  first.leaveNetwork()

  async function comeBack(secrets: Map<string, string>) {
    const disk = { preferences: new Map<string, string>(), secrets }
    const alice = start(first.account, disk)
    alice.upsertMyGroup({ groupId, role: 'owner', joinedAt: 0 })
    for (let round = 0; round < 3; round++) {
      await alice.recoverMissingGroupKey(groupId).catch(() => {})
      clock.ahead += 200_000
    }
    return { alice, disk }
  }
  const [name = ''] = [...first.disk.secrets.keys()].filter((key) => key.startsWith('groupkeys.'))
  const damaged = await comeBack(new Map([[name, '{"0":']]))
  expect(damaged.disk.secrets.get(name)).toBe('{"0":')
  const { alice } = await comeBack(new Map())
  expect(Object.keys(await alice.keysOf(groupId))).toEqual(['2'])
})

it('asks the store once about the copies of a key that come to the other own devices', async () => {
  const { start, quiet } = await groupPeople()
  const alice = start()
  const second = start(alice.account, undefined, undefined, 'ee'.repeat(16))
  const groupId = await makeGroup(alice, start(), start(), start())
  await quiet()
  expect(second.getMyGroup(groupId)).toMatchObject({ role: 'owner' })
  expect(await newest(second, groupId)).toBe(await newest(alice, groupId))
  const before = second.getGroup.mock.calls.length
  await alice.distributeGroupKey(groupId, [alice.did], true)
  await quiet()
  expect(second.getGroup.mock.calls.length).toBe(before)
})
