/*
 * Checks what a desktop program shows, and for whom it seals its answers, when messages carry
 * somebody else's name or the store gives altered device lists. The tests either rewrap something
 * that a person really signed under a new header, or change what the store holds and replies.
 * Several then publish a marker text from a fresh account and wait until it is listed, so that a
 * missing text means refused and not merely late. What Mallory can read or was sent afterwards
 * shows whether a session was set up with her.
 */
import { asList, asRecord } from '@quorl/app-core/lib'
import type { ServiceNetwork } from '@quorl/dev-network'
import { describe, expect, it } from 'vitest'
import { revokeAccount } from '../../packages/app-core/src/domains/identity/device/testing/listed-devices.ts'
import { createEngineStorage } from '../../src/main/account/pipeline/engine-storage.ts'
import { type Attacker, bytesOf, createAttacker, type Victim, victimOf } from './attacker.ts'
import {
  aliceAndBob,
  chatWith,
  eventually,
  listOf,
  openNetwork,
  openOnly,
  type Person,
  signedIn,
} from './chats.ts'
import { startDesk } from './desk.ts'

/** Mallory needs no more of somebody than one message that they have written to her. */
async function writtenTo(mallory: Attacker, { desk }: Person) {
  // Writing to Mallory makes the person's own device sign something for her, which the tests can
  // then put under another header.
  const chat = await chatWith(desk, mallory.did)
  await chat.write('for Mallory')
  return eventually(mallory.received)
}

/** Completes when everything that was published before has been dealt with. */
async function settled(net: ServiceNetwork, victim: Victim, { desk }: Pick<Person, 'desk'>) {
  // The marker comes from an account made for this call, so it lands in a chat of its own and
  // leaves the texts under test as they are. It must be published last, since its arrival stands
  // for everything before it.
  const other = createAttacker(net)
  other.publish(other.lineTo(victim).seal('the end'))
  await eventually(async () => {
    const previews = (await listOf(desk)).map(({ preview }) => preview?.text)
    expect(previews).toContain('the end')
  })
}

async function waitingAt({ desk }: Person, peerDid: string): Promise<number | undefined> {
  const { database, serverTimeNow } = desk.data()
  // Opens a second journal on the same database. If there is none the answer is undefined, which
  // cannot pass for the 0 that a test waits for.
  const journal = createEngineStorage(database, serverTimeNow).openJournal()
  return (await journal?.listByPeer(peerDid))?.length
}

/**
 * Keeps three fields of each device and drops the rest of the record, the bundle with its
 * certificate included.
 */
const withoutCertificates = ({ devices }: Record<string, unknown>) => ({
  devices: asList(devices)
    .map(asRecord)
    .map(({ deviceId, signerPub, revoked }) => ({ deviceId, signerPub, revoked })),
})

describe('a handshake in the name of another device', () => {
  // Each row names the person whose device is claimed, which of the devices it is, and whether the
  // store leaves the certificates out.
  it.each([
    ["the peer's device", 'alice', 'desktop'],
    ["the peer's device, at a store whose rosters hold no certificates", 'alice', 'desktop', true],
    ["the peer's phone", 'alice', 'phone'],
    ['a device that the peer never had', 'alice', 'made up'],
    ['the own phone', 'bob', 'phone'],
  ] as const)('shows nothing and learns nothing: %s', async (_, who, which, isBare?: true) => {
    const { net, ...people } = await aliceAndBob()
    const { alice, bob } = people
    if (isBare) net.faults.on({ path: '/v1/devices' }, { reply: withoutCertificates })
    const named = people[who]
    const mallory = createAttacker(net)
    const signed = await writtenTo(mallory, named)
    const deviceId = {
      desktop: victimOf(net, named.did).deviceId,
      phone: named.phone.device.deviceId,
      'made up': 'ab'.repeat(16),
    }[which]
    const line = mallory.lineTo(victimOf(net, bob.did))

    // The envelope goes to Bob's device in each row. When Bob himself is the one named, Alice is
    // put as the receiver, so that it looks like a copy of a text he sent from his phone.
    mallory.publish(
      line.rewrap(signed, {
        sender: bytesOf(named.did),
        receiver: bytesOf((named === bob ? alice : bob).did),
        messageId: { senderDeviceId: bytesOf(deviceId), senderSeq: 1000 },
      }),
    )
    await settled(net, victimOf(net, bob.did), bob)
    // Had the handshake been accepted, this text could be sealed in the session that Mallory
    // opened. It must be past `sending` before she counts what she can read, or a zero might just
    // mean too early.
    await bob.chat.write('for Alice alone')
    await eventually(async () => expect((await bob.chat.statuses()).at(-1)).not.toBe('sending'))

    expect(line.readable(deviceId)).toBe(0)
    expect(await bob.chat.texts()).toEqual(['hello', 'for Alice alone'])
    // Alice must still get the text: ignoring the false handshake may not cost the true session.
    await eventually(async () =>
      expect(await alice.chat.texts()).toEqual(['hello', 'for Alice alone']),
    )
  })

  it('waits while the devices cannot be read, and so does a true one', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const [mallory, carol] = [createAttacker(net), createAttacker(net)]
    const signed = await writtenTo(mallory, alice)
    const victim = victimOf(net, bob.did)
    // While this stands, the program cannot look up whose device signed a message, so the false
    // one and the true one have to be treated alike.
    const fault = net.faults.on({ path: '/v1/devices' }, { status: 500, code: 'ERR_INTERNAL' })
    const waiting = () => Promise.all([alice, carol].map(({ did }) => waitingAt(bob, did)))

    mallory.publish(mallory.lineTo(victim).rewrap(signed, { sender: bytesOf(alice.did) }))
    carol.publish(carol.lineTo(victim).seal('from Carol'))
    // One message each for Alice's name and for Carol. Waiting for this before the fault is lifted
    // proves that both were kept, neither shown nor thrown away.
    await eventually(async () => expect(await waiting()).toEqual([1, 1]))
    fault.lift()
    const withCarol = await chatWith(bob.desk, carol.did)
    for (const chat of [bob.chat, withCarol]) await chat.look()

    await eventually(async () => {
      // A pull may still have shared a read that failed, which leaves the message to the next one.
      await bob.desk.core().messages.pullPeerNow(alice.did)
      // An empty journal does not tell whether a message was shown or dropped. The texts below do:
      // nothing new from Alice, and Carol's text in its place.
      expect(await waiting()).toEqual([0, 0])
    })
    expect([await bob.chat.texts(), await withCarol.texts()]).toEqual([['hello'], ['from Carol']])
  })
})

it('hears nothing of an account that has been revoked', async () => {
  const net = await openNetwork()
  const bob = await signedIn(net)
  const victim = victimOf(net, bob.did)
  const thief = createAttacker(net)
  revokeAccount(net, thief)
  thief.publish(thief.lineTo(victim).seal('with a stolen device'))
  await settled(net, victim, bob)
  // The whole list is compared, so the revoked account may not even leave an empty chat behind.
  expect((await listOf(bob.desk)).map(({ preview }) => preview?.text)).toEqual(['the end'])
})

describe('a device that the store no longer lists', () => {
  it('has its last texts shown, and gets nothing if its id is listed again', async () => {
    const net = await openNetwork()
    const bob = await signedIn(net)
    const carol = createAttacker(net)
    const devices = net.state.accounts.get(carol.did)?.devices
    // The record is kept so that the very same device can be listed again later on.
    const listed = devices?.get(carol.deviceId)
    if (!devices || !listed) throw new Error('there is no device')
    const line = carol.lineTo(victimOf(net, bob.did))
    // Taken off the list before the texts go out, so they come from a device that the store does
    // not name at that time.
    devices.delete(carol.deviceId)

    for (const text of ['one', 'two']) carol.publish(line.seal(text))
    const chat = await openOnly(bob.desk)
    await eventually(async () => expect(await chat.texts()).toEqual(['one', 'two']))
    // Listed again before Bob answers: this is the moment at which his program could take the
    // device up as a receiver. The count at the end must still be 0.
    devices.set(carol.deviceId, listed)
    await chat.write('an answer')
    await eventually(async () => expect((await chat.statuses()).at(-1)).toBe('sent'))

    expect(line.readable(carol.deviceId)).toBe(0)
  })
})

describe('a device that the store lists as revoked', () => {
  const madeUp = 'ab'.repeat(16)

  // The last row gives no id, and the test then falls back to the device's own.
  it.each<[string, id?: string, isBare?: true]>([
    ['a made-up id', madeUp],
    ['a made-up id, at a store whose rosters hold no certificates', madeUp, true],
    ["the device's own id"],
  ])('has its last texts shown, but none that others pass on under %s', async (_, id, isBare) => {
    const net = await openNetwork()
    const bob = await signedIn(net)
    const [carol, mallory] = [createAttacker(net), createAttacker(net)]
    if (isBare) net.faults.on({ path: '/v1/devices' }, { reply: withoutCertificates })
    carol.publish(carol.lineTo(victimOf(net, mallory.did)).seal('for Mallory'))
    const signed = mallory.received()
    const device = net.state.accounts.get(carol.did)?.devices.get(carol.deviceId)
    // Changes the store's own record in place, after Mallory has got Carol's text and before she
    // passes it on.
    Object.assign(device ?? {}, { revoked: true })

    const victim = victimOf(net, bob.did)
    const messageId = { senderDeviceId: bytesOf(id ?? carol.deviceId), senderSeq: 1000 }
    const header = { sender: bytesOf(carol.did), messageId }
    mallory.publish(mallory.lineTo(victim).rewrap(signed, header))
    carol.publish(carol.lineTo(victim).seal('for Bob'))
    await settled(net, victim, bob)

    // Other people's texts do not wait for hers, which takes a question to the store.
    const chat = await chatWith(bob.desk, carol.did)
    // The text passed on was published before Carol's own, so if it had been let in it would stand
    // in this list as well.
    await eventually(async () => expect(await chat.texts()).toEqual(['for Bob']))
  })
})

describe("a store that lists somebody else's device for an account", () => {
  it.each(['alice', 'bob'] as const)(
    'gets nothing sealed for it, nor heard from it: %s',
    async (who) => {
      const { net, ...people } = await aliceAndBob()
      const { alice, bob } = people
      const { did } = people[who]
      const victim = victimOf(net, bob.did)
      const mallory = createAttacker(net)
      const signed = await writtenTo(mallory, people[who])
      const device = net.state.accounts.get(mallory.did)?.devices.get(mallory.deviceId)
      if (!device) throw new Error('there is no device')
      // Mallory's own certificate with nothing but the account changed. It now names the right
      // person, yet nothing has been signed anew to match.
      const devicecert = {
        ...asRecord(device.bundle.devicecert),
        did: Buffer.from(bytesOf(did)).toString('base64'),
      }
      const planted = { ...device, bundle: { ...device.bundle, devicecert } }
      net.state.accounts.get(did)?.devices.set(mallory.deviceId, planted)
      const header = { sender: bytesOf(did), receiver: bytesOf((who === 'bob' ? alice : bob).did) }
      // Mallory has already been sent `for Mallory`, so the later check is against this count and
      // not against zero.
      const before = mallory.sealedFor(mallory.deviceId).length

      mallory.publish(mallory.lineTo(victim).rewrap(signed, header))
      // The first attempt carries what the person really signed; this one is signed by Mallory
      // herself, whose device the store now lists under that person.
      mallory.publish(mallory.lineTo(victim).seal('signed by Mallory', header))
      await settled(net, victim, bob)
      await bob.chat.write('for Alice alone')
      await eventually(async () => expect(await alice.chat.texts()).toContain('for Alice alone'))

      // An unchanged count means that Bob's answer was not sealed for the planted device, though
      // the list named it.
      expect(mallory.sealedFor(mallory.deviceId)).toHaveLength(before)
      expect(await bob.chat.texts()).toEqual(['hello', 'for Alice alone'])
    },
  )
})

describe('a grant from somebody who has seen the code', () => {
  it('lets the program into no account whose key has not signed it', async () => {
    const net = await openNetwork()
    const [alice, mallory] = [net.phone.createAccount(), net.phone.createAccount()]
    const desk = await startDesk(net)

    // `did` comes after the spread: the grant names Alice's account but is made with Mallory's
    // keys.
    await expect(desk.signIn({ ...mallory, did: alice.did })).rejects.toThrow('failed')

    expect(desk.session().account).toBeNull()
    // The one device is the one that the account had from the start, so nothing was published for
    // the desk.
    expect(net.state.accounts.get(alice.did)?.devices.size).toBe(1)
  })
})
