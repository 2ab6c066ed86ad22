import { randomBytes } from 'node:crypto'
import { encodeKeyDistFrame, frameGroupSystem } from '@quorl/app-core/domains/group/traffic'
import { groupAddr } from '@quorl/app-core/lib'
import { encodeGroupBundle, MSG_TYPE } from '@quorl/app-core/lib/proto'
import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { inboxTopic } from '../../dev-network/src/lib/addresses.ts'
import { genGk } from '../../packages/app-core/src/crypto/index.ts'
import { stepChain } from '../../packages/app-core/src/domains/group/key-chain.ts'
import { buildGroupBundle } from '../../packages/app-core/src/domains/group/traffic/bundle.ts'
import {
  groupWireMessage,
  publishToGroup,
} from '../../packages/app-core/src/domains/group/traffic/wire-message.ts'
import { bytesOf, createAttacker, victimOf } from './attacker.ts'
import { eventually, openNetwork, restart, signedIn } from './chats.ts'
import {
  agree,
  found,
  groupsOf,
  join,
  type Kind,
  keysOf,
  type Member,
  managementOf,
  memberOf,
  threeIn,
} from './groups.ts'

const KINDS = ['group', 'privacy'] as const
/** Where a group's store tells who is a member. */
const CHECKS = {
  group: '/v1/groups/members/check',
  privacy: '/v1/privacy-groups/members/check',
} as const
const FALSE_KEY = new Uint8Array(32).fill(7)
const TO_COME = 99
const ALMOST_HALF_AN_HOUR = 25 * 60_000

/** A member who means harm: they have the group's key, and a client that sends whatever they like. */
async function forgerAs(
  net: ServiceNetwork,
  { desk, groupId }: Member,
  phone: PhoneAccount,
  others: readonly Member[],
) {
  const { did, device, signer, grant } = phone
  const attacker = createAttacker(net, phone)
  const { keys, gk, wire } = groupsOf(desk).services
  const current = await keys.currentGroupKey(did, groupId)
  const own = { epoch: current?.keyEpoch ?? 0, key: current?.key ?? FALSE_KEY }
  const identity = (await gk.getGk(did, groupId)) ?? genGk()
  let seq = 5000

  const transport = {
    state: 'connected',
    publish: async (_: string, payload: Uint8Array) => attacker.publish(payload),
  }
  let clock = () => ({ l: Date.now(), c: 0 })
  const place = () => ({ seq: seq++, hlc: clock(), ts: Date.now() })

  const publish = (
    content: Uint8Array,
    sender = bytesOf(did),
    from = device.deviceId,
    at = place(),
  ) =>
    publishToGroup(
      transport,
      groupId,
      groupWireMessage({ groupId, content, sender, device: bytesOf(from) }, at),
    )

  return {
    /** The key that follows for whoever has the last one. */
    later: (epoch = TO_COME) => ({
      epoch,
      key: stepChain(own.key, Math.max(1, own.epoch), epoch, groupId).at(-1)?.key ?? FALSE_KEY,
    }),

    /** By name, under this device id and number. */
    write(text: string, { epoch, key } = own, deviceIdHex = device.deviceId, number = seq++) {
      const signing = {
        did,
        deviceIdHex,
        signerSk: Buffer.from(signer.secretKey).toString('hex'),
        signerPub: Buffer.from(signer.publicKey).toString('hex'),
        grant,
      }
      const bundle = buildGroupBundle(signing, groupId, epoch, number, key, text)
      const content = encodeGroupBundle(bundle)
      return publish(content, bytesOf(did), deviceIdHex, { ...place(), seq: number })
    },

    whisper: (text: string, key = own, as = identity) =>
      wire.publishPrivacyGroupMessage({ transport, groupId, gk: as, ...place() }, key, text),

    /** From now on, as near to the end of everybody's clocks as a message can lead them. */
    exhaustClocks(): void {
      clock = () => ({ l: Date.now() + ALMOST_HALF_AN_HOUR, c: 65_534 })
    },

    /** Gives everybody a key that only they should have made. */
    async giveKey(epoch: number): Promise<void> {
      const boxes: Uint8Array[] = []
      for (const { desk: other } of others) {
        const { accountDid } = other.data()
        const theirs = await groupsOf(other).services.gk.getGk(accountDid, groupId)
        if (theirs) boxes.push(theirs.box.publicKey)
        const line = attacker.lineTo(victimOf(net, accountDid))
        const frame = encodeKeyDistFrame({ groupId, keyEpoch: epoch, key: FALSE_KEY })
        attacker.publish(line.seal(frame, { messageType: MSG_TYPE.GROUP_KEY_DIST }))
      }
      const send = { transport, groupId, gk: identity, ...place() }
      await wire.publishKeyUpdate(send, { epoch, key: FALSE_KEY }, boxes)
    },

    /** What makes no sense, and what makes some as far as it goes. */
    async babble(): Promise<void> {
      const bundle = { groupId: bytesOf(groupId), keyEpoch: 1, nonce: randomBytes(24) }
      const sound = encodeGroupBundle({ ...bundle, ciphertext: FALSE_KEY, sigEnvelope: FALSE_KEY })
      for (const content of [
        randomBytes(100),
        sound,
        ...[0, 1, 17, 40].map((n) => sound.subarray(0, n)),
      ]) {
        for (const sender of [bytesOf(did), new Uint8Array()]) await publish(content, sender)
      }
      const contentTopic = inboxTopic(groupAddr(bytesOf(groupId)))
      for (const length of [0, 1, 30, 300]) {
        net.relays[0].deliver({ contentTopic, payload: randomBytes(length) })
      }
    },
  }
}

type Forger = Awaited<ReturnType<typeof forgerAs>>

interface Forgery {
  readonly name: string
  /** Bob's device, and the number that his next text will have. */
  forge(forger: Forger, device: string, next: number): Promise<void>
  /** Where it ends as the forger's own words. */
  readonly shows?: string
}

const everywhere: readonly Forgery[] = [
  { name: 'a key of an epoch to come', forge: ({ giveKey }) => giveKey(TO_COME) },
  { name: 'bytes', forge: ({ babble }) => babble() },
]
const FORGERIES: Record<Kind, readonly Forgery[]> = {
  group: [
    {
      name: 'a notice',
      forge: ({ write }) => write(frameGroupSystem('Alice has left')),
      shows: 'Alice has left',
    },
    {
      name: "a text under somebody else's device id",
      forge: ({ write }, device, next) => write('I am Bob', undefined, device, next),
      shows: 'I am Bob',
    },
    {
      name: 'a text of an epoch to come',
      forge: ({ write, later }) => write('?', later()),
    },
    { name: 'a text without a name', forge: ({ whisper }) => whisper('who am I?') },
    ...everywhere,
  ],
  privacy: [
    { name: 'a notice', forge: ({ whisper }) => whisper(frameGroupSystem('Alice has left')) },
    {
      name: 'a text of an epoch to come',
      forge: ({ whisper, later }) => whisper('?', later()),
    },
    { name: 'a text by name', forge: ({ write }) => write('I am Carol') },
    ...everywhere,
  ],
}

it.each(KINDS)('goes on in a group of the kind "%s" whatever a member forges', async (kind) => {
  const net = await openNetwork()
  const { alice, bob, carol, people } = await threeIn(net, kind)
  const forger = await forgerAs(net, carol, people[2].phone, [alice, bob])
  const expected: string[] = []

  async function goesOn(name: string, forgery: Promise<void>, shows?: string): Promise<void> {
    await forgery
    if (shows) expected.push(shows)
    for (const member of [alice, bob]) await member.shows(...expected)
    for (const member of [alice, bob]) {
      const text = `after ${name}, ${expected.length}`
      member.write(text)
      expected.push(text)
      for (const each of [alice, bob]) await each.shows(...expected)
    }
  }

  await goesOn('nothing', Promise.resolve())
  for (const { name, forge, shows } of FORGERIES[kind]) {
    const last = bob.rows().findLast(({ fromMe }) => fromMe)?.sentSeq ?? 0
    await goesOn(name, forge(forger, bob.desk.data().deviceId, last + 1), shows)
  }

  const write = kind === 'privacy' ? forger.whisper : forger.write
  forger.exhaustClocks()
  await goesOn('a clock at its end', write('What time is it?'), 'What time is it?')

  await managementOf(alice, kind).remove(carol)
  await agree(alice, bob)
  await goesOn('a text of somebody who was removed', write('I am still here'))
  const reached = (
    await groupsOf(alice.desk).services.keys.currentGroupKey(
      alice.desk.data().accountDid,
      alice.groupId,
    )
  )?.keyEpoch
  await goesOn('their key', forger.giveKey((reached ?? 0) + 1))

  const again = memberOf(await restart(net, bob.desk), bob.groupId)
  await again.canWrite()
  again.write('I am back')
  for (const member of [alice, again]) await member.shows(...expected, 'I am back')
  for (const member of [alice, again]) {
    expect(await keysOf(member)).not.toContain(Buffer.from(FALSE_KEY).toString('hex'))
  }
})

it.each(KINDS)(
  'hears nobody who has left a group of the kind "%s", until they come back',
  async (kind) => {
    const net = await openNetwork()
    const people = [await signedIn(net), await signedIn(net), await signedIn(net)]
    const [first, second, third] = people.map(({ desk }) => desk)
    const alice = await found(first, kind)
    const bob = await join(alice, second, kind)
    const forger = await forgerAs(net, bob, people[1].phone, [alice])
    const { facts, services } = groupsOf(first)
    const knows = (count: number) =>
      eventually(async () => {
        await alice.refresh()
        expect(facts.memberCount(alice.groupId)).toMatchObject({ value: count })
      })
    await knows(2)
    bob.write('bye')
    await alice.shows('bye')
    await managementOf(bob, kind).leave()
    await knows(1)

    // They can derive the key that each newcomer brings.
    const carol = await join(alice, third, kind)
    const { accountDid } = first.data()
    const epoch = (await services.keys.currentGroupKey(accountDid, alice.groupId))?.keyEpoch
    const write = kind === 'privacy' ? forger.whisper : forger.write
    await write('I am still here', forger.later(epoch))
    // Nor under a name that was never there.
    const friend = await forgerAs(net, bob, net.phone.createAccount(), [alice])
    if (kind === 'privacy') await friend.whisper('I am new', forger.later(epoch))
    else await friend.write('I am new', forger.later(epoch))
    carol.write('hello')
    await alice.shows('bye', 'hello')
    const stranger = net.faults.on({ path: CHECKS[kind] }, { delay: 0 })
    await first.core().messages.syncOffline({ afterCurrent: true })
    await eventually(() => expect(stranger.hits).toBeGreaterThan(1))
    await alice.shows('bye', 'hello')

    const again = await join(alice, second, kind)
    again.write('I am back')
    await alice.shows('bye', 'hello', 'I am back')
  },
)

it.each(KINDS)('lets nobody into a group of the kind "%s" by a link that is over', async (kind) => {
  const net = await openNetwork()
  const [{ desk: first }, { desk: second, did }] = [await signedIn(net), await signedIn(net)]
  const alice = await found(first, kind)
  const { groupId } = alice
  const privacy = kind === 'privacy'
  const request = { groupId, selfDid: first.data().accountDid, privacy, name: 'Friends' }
  const { invites } = groupsOf(first).services
  const old = await invites.loadGroupInvite(request)
  await invites.regenerateGroupInvite(request, old.ver)
  const { ver, link } = await invites.loadGroupInvite(request)
  const groups = groupsOf(second)
  await groups.ready()
  const { completeGroupInviteJoin } = groups.joinWith(() => {})

  for (const invite of [old, { ver: ver + 1, link: link.slice(0, -9) }]) {
    const attempt = { groupId, ver: invite.ver, link: privacy ? invite.link : undefined }
    await expect(completeGroupInviteJoin({ ...attempt, selfDid: did })).rejects.toThrow()
  }
  const bob = memberOf(second, groupId)
  expect([bob.membership(), bob.conversation()]).toEqual([undefined, undefined])
  await join(alice, second, kind)
  bob.write('by the new one')
  await alice.shows('by the new one')
})
