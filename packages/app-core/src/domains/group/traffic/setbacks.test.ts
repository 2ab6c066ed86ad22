import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { genGk } from '../../../crypto/index.ts'
import { bytesToHex, didKey, hexToBytes } from '../../../lib/index.ts'
import { encodeGroupBundle } from '../../../lib/proto/index.ts'
import { quiet as silence } from '../../message/chat/receive/testing/scenes.ts'
import { groupSenderOf } from '../engine.ts'
import { stepChain } from '../key-chain.ts'
import { PERMANENT_UNTIL } from '../membership.ts'
import { buildGroupBundle } from './bundle.ts'
import { createGroupLeavings } from './leavings.ts'
import { createRound, UNANSWERED } from './round.ts'
import { KINDS } from './testing/kinds.ts'
import { groupPeople, newDisk } from './testing/people.ts'
import { frameGroupSystem, frameMeetingRecord } from './text-frames.ts'
import { addressOf, groupWireMessage, publishToGroup } from './wire-message.ts'

beforeEach(silence)

type Device = Awaited<ReturnType<Awaited<ReturnType<typeof groupPeople>>['start']>>

const keyOf = (byte: number) => new Uint8Array(32).fill(byte)

async function aliceAndBob() {
  const people = await groupPeople()
  const disk = newDisk()
  const alice = await people.start(undefined, disk)
  const bob = await people.start()
  return { ...people, disk, alice, bob, groupId: await people.makeGroup(alice, bob) }
}

/** Sends the first message of a device that may be somebody else's. */
async function sendAs(from: Device, groupId: string, text: string, device: string): Promise<void> {
  const key = (await from.currentGroupKey(from.did, groupId))?.key ?? new Uint8Array()
  const transport = from.transport()
  if (!transport) throw new Error('offline')
  const sender = { ...groupSenderOf(from.self), deviceIdHex: device }
  const bundle = buildGroupBundle(sender, groupId, 0, 1, key, text)
  const wire = {
    groupId,
    content: encodeGroupBundle(bundle),
    sender: hexToBytes(didKey(from.did)),
    device: hexToBytes(device),
  }
  const ts = from.serverTimeNow()
  await publishToGroup(
    transport,
    groupId,
    groupWireMessage(wire, { seq: 1, hlc: { l: ts, c: 0 }, ts }),
  )
}

describe('what was received', () => {
  it.each(KINDS)('in a $kind group stays as it was changed, and stays deleted', async (kind) => {
    const { make, say, edit } = kind
    const people = await groupPeople()
    const { start, quiet } = people
    const disk = newDisk()
    const alice = await start(undefined, disk)
    const bob = await start()
    const groupId = await make(people, alice, bob)
    const { deviceHex, seq } = await say(bob, groupId, 'helo')
    await edit(bob, groupId, `${deviceHex}:${seq}`, 'hello')
    for (let i = 0; i < 35; i++) await say(bob, groupId, `${i}`)
    await quiet()

    await alice.end()
    const again = await start(alice.account, disk)
    again.upsertMyGroup({ groupId, role: 'owner', joinedAt: 0 })
    await again.pullGroup(groupId)
    const convId = again.conversationIdForGroup(groupId) ?? ''
    await again.loadOlderMessages(convId)
    expect(again.texts(groupId).slice(0, 3)).toEqual(['hello', '0', '1'])
    expect(again.texts(groupId)).toHaveLength(36)

    await say(bob, groupId, 'oops')
    await quiet()
    const row = again.state.snapshot()[0].messages.at(-1)
    again.state.replace(convId, (chat) => ({ ...chat, messages: chat.messages.slice(0, -1) }))
    again.persistDelMsg(row?.id ?? '')
    await again.pullGroup(groupId)
    expect(again.texts(groupId)).not.toContain('oops')
  })

  it('is pulled again until it is on the disk, and its author known', async () => {
    const { net, alice, bob, groupId, disk } = await aliceAndBob()
    const cursors = () => [...alice.kvTexts.keys()].filter((name) => name.startsWith('chat.cursor'))
    alice.goOffline()
    await bob.sendGroup(groupId, 'hello')
    const silent = net.faults.on({ path: '/v1/users/account-ik' }, 'cut')
    await alice.pullGroup(groupId)
    expect([alice.texts(groupId), silent.hits > 0]).toEqual([[], true])
    silent.lift()
    disk.isFull = true
    await expect(alice.pullGroup(groupId)).rejects.toMatchObject({
      code: 'ERR_GROUP_PULL_UNWRITTEN',
    })
    expect([alice.texts(groupId), cursors().filter((name) => !name.includes('keyscan'))]).toEqual([
      ['hello'],
      [],
    ])
    disk.isFull = false
    await alice.pullGroup(groupId)
    expect([alice.texts(groupId), cursors().length > 0]).toEqual([['hello'], true])
  })

  it('is asked for again by itself where its store has failed', async () => {
    const { net, alice, bob, groupId } = await aliceAndBob()
    alice.goOffline()
    await bob.sendGroup(groupId, 'hello')
    const outage = net.faults.on({ path: '/v1/messages' }, { status: 503, code: 'ERR_BUSY' })
    await alice.pullGroups()
    expect([alice.texts(groupId), outage.hits > 0]).toEqual([[], true])
    outage.lift()
    await vi.waitFor(() => expect(alice.texts(groupId)).toEqual(['hello']), 30_000)
  })
})

describe('a member who was removed', () => {
  it('is heard no more once the device has a newer key', async () => {
    const { alice, bob, groupId, clock, quiet, makeGroup, start } = await aliceAndBob()
    const { updatedEpoch } = await alice.updateMembership(groupId, bob.did, 'remove')
    clock.ahead += 1000
    await bob.sendGroup(groupId, 'before you know')
    await quiet()
    clock.ahead += 1000
    await alice.putGroupKey(alice.did, groupId, updatedEpoch, keyOf(9))
    clock.ahead += 1000
    await bob.sendGroup(groupId, 'after')
    await quiet()
    await alice.pullGroup(groupId)
    expect(alice.texts(groupId)).toEqual(['before you know'])

    // Who only has not got the new key yet is still a member.
    const carol = await start()
    const other = await makeGroup(alice, carol)
    await alice.putGroupKey(alice.did, other, 2, keyOf(9))
    clock.ahead += 1000
    await carol.sendGroup(other, 'still here')
    await quiet()
    expect(alice.texts(other)).toEqual(['still here'])
  })
})

it('has soon read all for a member who was removed, and never gets the next key', async () => {
  const { alice, bob, groupId } = await aliceAndBob()
  bob.goOffline()
  await alice.sendGroup(groupId, 'last')
  const { updatedEpoch } = await alice.updateMembership(groupId, bob.did, 'remove')
  await alice.putGroupKey(alice.did, groupId, updatedEpoch, keyOf(9))
  await alice.sendGroup(groupId, 'not for you')
  await bob.pullGroup(groupId)

  const lookAgain = vi.fn()
  expect(bob.isRead(groupId, lookAgain)).toBe(false)
  await vi.waitFor(() => expect(lookAgain).toHaveBeenCalled(), 20_000)
  expect([bob.isRead(groupId, lookAgain), bob.texts(groupId)]).toEqual([true, ['last']])
})

it.each(KINDS)('brings back no chat of a $kind group that was just left', async (kind) => {
  const people = await groupPeople()
  const [alice, bob] = [await people.start(), await people.start()]
  const groupId = await kind.make(people, alice, bob)
  vi.spyOn(bob.ports.timeline, 'wasDeleted').mockImplementation(async () => {
    bob.removeMyGroup(groupId)
    bob.state.conversations = []
    return false
  })
  await kind.say(alice, groupId, 'too late')
  await people.quiet()
  expect(bob.state.snapshot()).toEqual([])
})

it('waits but once, and not for long, to learn whether a writer has left', async () => {
  const { ports } = await (await groupPeople()).start()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { isFromGone } = createGroupLeavings(ports)
  const standing = vi.fn(() => new Promise<never>(() => {}))
  const hear = () =>
    isFromGone({ ...createRound(ports, 'a1'.repeat(16), 'privacy'), standing }, 'b1', 1)

  const first = hear()
  await vi.waitFor(() => expect(standing).toHaveBeenCalled())
  await vi.advanceTimersByTimeAsync(5_000)
  expect([await first, await hear()]).toEqual([false, false])
})

it('drops nothing by the one answer that a long page has for all texts of a newcomer', async () => {
  const { ports } = await (await groupPeople()).start()
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const { isFromGone } = createGroupLeavings(ports)
  const record = async () => ({ owner: 'a1', keyEpoch: 1, muteAllUntil: 0 })
  const standing = async () => 'unknown' as const
  const lookUp = () => ({ ...createRound(ports, 'a1'.repeat(16), 'normal'), record, standing })

  const page = lookUp()
  for (const text of [1, 2]) {
    await expect(isFromGone(page, 'b1', text)).rejects.toMatchObject({ code: UNANSWERED })
    vi.advanceTimersByTime(60_000)
  }
  expect(await isFromGone(lookUp(), 'b1', 1)).toBe(true)
})

/** Answers the epoch that needs a new key now. */
async function remove(owner: Device, groupId: string, member: Device): Promise<number> {
  const [ownerGk, gk] = await Promise.all(
    [owner, member].map((each) => each.getGk(each.did, groupId)),
  )
  if (ownerGk && gk) {
    return (await owner.removePrivacyMember(groupId, gk.sign.publicKey, ownerGk)).updatedEpoch
  }
  await owner.rekeyGroup(groupId, 0) // the first two epochs of a normal group share a key
  return (await owner.updateMembership(groupId, member.did, 'remove')).updatedEpoch
}

it.each(KINDS)(
  'in a $kind group, nobody brings a key that is not theirs',
  async ({ make, say }) => {
    const people = await groupPeople()
    const [alice, bob] = [await people.start(), await people.start()]
    const groupId = await make(people, alice, bob)
    const held = await alice.heldGroupKeys(alice.did, groupId)
    const { epoch, key } = held[held.length - 1]

    /** With the key that follows for whoever has the last one. */
    async function sayUnder(later: number): Promise<void> {
      await bob.clearGroupKeyRing(bob.did, groupId)
      await bob.putGroupKeys(bob.did, groupId, stepChain(key, Math.max(1, epoch), later, groupId))
      await say(bob, groupId, 'hello')
      await people.quiet()
    }
    await sayUnder(epoch + 9)
    expect(await alice.heldGroupKeys(alice.did, groupId)).toEqual(held)
    await sayUnder(await remove(alice, groupId, bob))
    expect(await alice.heldGroupKeys(alice.did, groupId)).toEqual(held)
  },
)

it('reaches a key of a privacy group from an earlier one, though the owner has made a later one', async () => {
  const { alice, bob, makePrivacyGroup } = await aliceAndBob()
  const groupId = await makePrivacyGroup(alice, bob)
  const gk = (await alice.getGk(alice.did, groupId)) ?? genGk()
  const newest = (await bob.heldGroupKeys(bob.did, groupId)).at(-1) ?? { epoch: 0, key: keyOf(0) }
  alice.goOffline()
  // As when somebody joins.
  const { updatedEpoch: joined } = await alice.rekeyPrivacyGroup(groupId, newest.epoch, gk)
  const steps = stepChain(newest.key, newest.epoch, joined, groupId)
  await bob.putGroupKeys(bob.did, groupId, steps)
  await bob.sendPrivacyGroup(groupId, 'hello')

  const { updatedEpoch } = await alice.rekeyPrivacyGroup(groupId, joined, gk)
  await alice.putGroupKey(alice.did, groupId, updatedEpoch, keyOf(9))
  await alice.comeBack()
  await alice.pullGroup(groupId)
  expect(alice.texts(groupId)).toEqual(['hello'])
})

it('answers who has asked for a key unless the store has an answer from after that', async () => {
  const { start, quiet, makePrivacyGroup } = await groupPeople()
  const [alice, bob, carol, dave] = [await start(), await start(), await start(), await start()]
  const groupId = await makePrivacyGroup(alice, bob, carol, dave)
  const place = [carol.did, bytesToHex(addressOf(groupId))] as const
  const cursor = (await carol.loadCursor(...place)) ?? {}
  carol.goOffline()
  const answers = vi.spyOn(alice.ports.wire, 'publishKeyUpdate')
  for (const [at, member] of [bob, dave].entries()) {
    await member.sendPrivacyKeyReq(groupId)
    await vi.waitFor(() => expect(answers).toHaveBeenCalledTimes(at + 1))
  }
  await quiet()
  for (const gone of [alice, bob]) gone.goOffline()
  await dave.sendPrivacyKeyReq(groupId)

  let turns = 0 // whoever has asked later is answered later
  const chance = vi.spyOn(Math, 'random').mockImplementation(() => Math.min(turns++ / 10, 1))
  onTestFinished(() => chance.mockRestore())
  const given = vi.spyOn(carol.ports.wire, 'publishKeyUpdate')
  await carol.comeBack()
  await carol.saveCursor(...place, cursor)
  await carol.pullGroup(groupId) // as for a key that opens what was passed
  const { publicKey } = (await dave.getGk(dave.did, groupId))?.box ?? {}
  const to = () => given.mock.calls.map(([, , boxPubs]) => boxPubs)
  await vi.waitFor(() => expect(to()).toContainEqual([publicKey]), 10_000)
  expect(to()).toEqual([[publicKey]])
})

describe('a mute', () => {
  it('holds for what is written after a member knows of it, and while it lasts', async () => {
    const { alice, bob, groupId, clock, quiet } = await aliceAndBob()
    const until = clock.now + 3_600_000
    const look = async () => alice.setGroupMembers(groupId, await alice.listMembers(groupId))
    alice.goOffline()
    await bob.sendGroup(groupId, 'before')
    clock.ahead += 1000
    await alice.setGroupMute(groupId, bob.did, until)
    await look()
    clock.ahead += 1000
    await bob.sendGroup(groupId, 'muted')
    await alice.comeBack()
    expect(alice.texts(groupId)).toEqual(['before'])

    await alice.setGroupMute(groupId, bob.did, 0)
    await bob.sendGroup(groupId, 'lifted, which alice has not read yet')
    await quiet()
    expect(alice.texts(groupId)).toHaveLength(2)
  })
})

describe('an endless mute by an older program', () => {
  it('holds for those who hear it, and not for what was written while they were away', async () => {
    const { alice, bob, groupId, clock, quiet } = await aliceAndBob()
    async function mute(until: number): Promise<void> {
      clock.ahead += 1000
      await alice.setGroupMute(groupId, bob.did, until)
      alice.setGroupMembers(groupId, await alice.listMembers(groupId))
      clock.ahead += 1000
    }
    await mute(PERMANENT_UNTIL)
    await bob.sendGroup(groupId, 'muted')
    await quiet()
    alice.goOffline()
    await alice.setGroupMute(groupId, bob.did, 0)
    await bob.sendGroup(groupId, 'allowed')
    await mute(PERMANENT_UNTIL)
    await alice.comeBack()
    expect(alice.texts(groupId)).toEqual(['allowed'])
  })
})

describe('a forgery', () => {
  it.each([
    ['a notice', frameGroupSystem('Alice left'), 'Alice left'],
    [
      "somebody else's meeting",
      frameMeetingRecord({
        kind: 'ended',
        hostDid: 'did:vq:ab',
        durationSec: 1,
        participants: 2,
      }),
      '群会议已结束 · ab',
    ],
  ])('shows whose words they are: %s', async (_, framed, text) => {
    const { alice, bob, groupId, quiet } = await aliceAndBob()
    await bob.sendGroup(groupId, framed)
    await quiet()
    const [row] = alice.state.snapshot()[0].messages
    expect(row).toMatchObject({ text, senderDid: bob.did })
    expect([row.system, row.meeting]).toEqual([undefined, undefined])
  })

  it('under the device id of another member hides nothing of theirs', async () => {
    const { alice, bob, quiet, start, makeGroup } = await aliceAndBob()
    const carol = await start()
    const groupId = await makeGroup(alice, bob, carol)
    await sendAs(carol, groupId, 'forged', bob.self.deviceId)
    await quiet()
    await bob.sendGroup(groupId, 'real')
    await bob.sendGroupEditWire(groupId, `${bob.self.deviceId}:1`, 'really')
    await quiet()
    await alice.pullGroup(groupId)
    expect(alice.texts(groupId)).toEqual(['forged', 'really'])
  })

  it('as the other kind of group changes nothing', async () => {
    const { alice, bob, groupId, quiet, makePrivacyGroup } = await aliceAndBob()
    const current = await bob.currentGroupKey(bob.did, groupId)
    const transport = bob.transport()
    const place = { seq: 1, hlc: { l: bob.serverTimeNow(), c: 0 }, ts: bob.serverTimeNow() }
    const key = { epoch: 0, key: current?.key ?? keyOf(0) }
    const anonymous = { transport, gk: genGk(), groupId, ...place }
    await bob.wire.publishPrivacyGroupMessage(anonymous, key, 'anonymous')
    await bob.sendGroup(groupId, 'hello')
    await quiet()
    await alice.pullGroup(groupId)
    expect(alice.texts(groupId)).toEqual(['hello'])
    expect(alice.state.snapshot()[0].kind).toBe('group')

    const quietGroup = await makePrivacyGroup(alice, bob)
    await bob.sendGroup(quietGroup, 'by name')
    await bob.sendPrivacyGroup(quietGroup, 'hello')
    await quiet()
    await alice.pullGroup(quietGroup)
    expect(alice.texts(quietGroup)).toEqual(['hello'])
  })

  it.each([
    ['of an epoch that does not exist', 99],
    ['by a stranger', undefined],
  ])('%s neither stops anybody from writing nor holds up the pull', async (_, madeUp) => {
    const { alice, bob, makePrivacyGroup, quiet } = await aliceAndBob()
    const groupId = await makePrivacyGroup(alice, bob)
    const ts = bob.serverTimeNow()
    const forgery = { transport: bob.transport(), groupId, seq: 1, hlc: { l: ts, c: 0 }, ts }
    const ownerGk = (await alice.getGk(alice.did, groupId)) ?? genGk()
    const { keyEpoch } = await alice.checkPrivacyMember(groupId, ownerGk.sign.publicKey)
    const { updatedEpoch } = await alice.rekeyPrivacyGroup(groupId, keyEpoch, ownerGk)
    const epoch = madeUp ?? updatedEpoch
    const gk = (madeUp && (await bob.getGk(bob.did, groupId))) || genGk()
    await bob.wire.publishPrivacyGroupMessage({ ...forgery, gk }, { epoch, key: keyOf(5) }, 'x')
    await quiet()
    await alice.pullGroup(groupId)
    expect(alice.isGroupRecovering(groupId)).toBe(false)
    const stored = [...alice.kvTexts].filter(([name]) => name.includes('keyscan'))
    expect(stored.filter(([, scan]) => scan !== '{}')).toEqual([])
  })
})

it('gives no number twice after the disk was put back from a copy', async () => {
  const { alice, bob, groupId, disk, start, quiet, makePrivacyGroup } = await aliceAndBob()
  const quietGroup = await makePrivacyGroup(alice, bob)
  const copy = new Map(disk.files.preferences)
  for (let i = 1; i <= 3; i++) {
    await alice.sendGroup(groupId, `${i}`)
    await alice.sendPrivacyGroup(quietGroup, `${i}`)
  }
  await quiet()
  await alice.end()
  disk.files.preferences.clear()
  for (const [name, text] of copy) disk.files.preferences.set(name, text)

  const again = await start(alice.account, disk)
  for (const id of [groupId, quietGroup]) {
    again.upsertMyGroup({ groupId: id, role: 'owner', joinedAt: 0 })
    await again.pullGroup(id)
  }
  expect((await again.sendGroup(groupId, '4')).seq).toBe(4)
  const gk = await again.getGk(again.did, quietGroup)
  const sent = await again.sendPrivacyGroup(quietGroup, '4')
  expect(sent.deviceHex).toBe(bytesToHex(gk?.sign.publicKey ?? new Uint8Array()))
  expect(sent.seq).toBeGreaterThan(3)
})

it.each(KINDS)(
  'takes no number in a $kind group for an edit whose account has gone',
  async (kind) => {
    const people = await groupPeople()
    const [alice, bob] = [await people.start(), await people.start()]
    const groupId = await kind.make(people, alice, bob)
    const { deviceHex, seq } = await kind.say(bob, groupId, 'helo')
    const numbers = () => [...bob.kvTexts].filter(([name]) => name.startsWith('chat.seq'))
    const before = numbers()

    const edited = kind.edit(bob, groupId, `${deviceHex}:${seq}`, 'hello')
    bob.ports.engine.sameAccount = () => false // while it waits
    await expect(edited).rejects.toThrow()
    expect(numbers()).toEqual(before)
  },
)
