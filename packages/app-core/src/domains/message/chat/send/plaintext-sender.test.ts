/*
 * Sends texts, receipts and calls from an installation of Alice on a test network, then decodes
 * what she published and lets phones read it. Her ports are plain properties, which a test
 * replaces to stall, fail or change one step before the send that has to meet it. A send ends in
 * one of three ways: with the number of the message, with -1 when nothing was published, or with
 * an error, which carries `sentSeq` if a number was already taken. Sends of one installation share
 * its numbers and sessions, so the order of the calls decides what the later ones get.
 */
import { createHash } from 'node:crypto'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createClient } from '../../../../../../platform-desktop/src/waku/testing/clients.ts'
import { testNetwork } from '../../../../gateways/testing/network.ts'
import { bytesToHex, hasCode, hexToBytes, publishTopic, utf8 } from '../../../../lib/index.ts'
import { decodeBundle, decodeMessage, MSG_TYPE } from '../../../../lib/proto/index.ts'
import { CALL_GROUP_MSG_TYPE, CALL_MSG_TYPE, drHeaderForDevice } from '../wire/index.ts'
import { installation, phoneOf } from './testing/installation.ts'

const { DELIVERED, HELLO, MESSAGE, READ, SYSTEM } = MSG_TYPE

beforeEach(() => {
  const spies = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')]
  for (const spy of spies) spy.mockImplementation(() => {})
  onTestFinished(() => {
    for (const spy of spies) spy.mockRestore()
  })
})

/**
 * Alice is a full installation that can send. Bob is only an account with a phone, and `bobsPhone`
 * reads what comes from Alice, keeping its session from one message to the next, so messages have
 * to be read in the order they were sent.
 */
async function aliceAndBob() {
  const net = await testNetwork()
  const alice = await installation(net)
  const bob = net.phone.createAccount()
  return { net, alice, bob, bobsPhone: phoneOf(bob, alice.account) }
}

/** The sends that wait for an earlier one to the same peer; calling one ends its patience. */
function waitingSends(): () => (() => void)[] {
  // The spy still starts the real timers and only records them. Patience is recognised by its 15
  // seconds, so this has to be called before the sends whose timers it should see.
  const timers = vi.spyOn(globalThis, 'setTimeout')
  onTestFinished(() => timers.mockRestore())
  return () => timers.mock.calls.flatMap(([run, ms]) => (ms === 15_000 ? [run] : []))
}

const seqOf = (payload: Uint8Array) => decodeMessage(payload).messageId?.senderSeq
const typeOf = (payload: Uint8Array) => decodeMessage(payload).messageType
/**
 * The tag of each wrap is the id of the device it is sealed for, so this lists who can open the
 * message.
 */
const devicesOf = (payload: Uint8Array) =>
  decodeBundle(decodeMessage(payload).messageContent).wraps.map(({ tag = utf8('') }) =>
    bytesToHex(tag),
  )

it('reaches the devices of both accounts over the relay, and each can read it', async () => {
  const { net, alice, bob, bobsPhone } = await aliceAndBob()
  // Two separate clients of one relay, so that what the listener gets has really crossed it.
  const [waku, listener] = [0, 1].map(() => createClient({ peer: net.services.relayPeer }))
  const [toBob, toAlice]: Uint8Array[][] = [[], []]
  listener.subscribe(publishTopic(bob.did), (payload) => toBob.push(payload))
  listener.subscribe(publishTopic(alice.account.did), (payload) => toAlice.push(payload))
  await Promise.all([waku.connect(), listener.connect()])
  alice.ports.transport = () => waku

  expect(await alice.send(bob.did, utf8('hello'))).toBe(1)
  expect(await alice.send(bob.did, utf8('are you there?'))).toBe(2)

  // Each text goes to the topic of the peer and to that of the sender, whose other devices need it
  // too: two texts make two payloads on each.
  await vi.waitFor(() => expect([toBob.length, toAlice.length]).toEqual([2, 2]))
  expect(toBob.map(bobsPhone.read)).toEqual(['hello', 'are you there?'])
  const ownPhone = phoneOf(alice.account, alice.account)
  expect(toAlice.map(ownPhone.read)).toEqual(['hello', 'are you there?'])

  const message = decodeMessage(toBob[0])
  expect(message.hlc?.physicalTime).toBe(message.timestamp)
  // Built again with Node's own hash: the content, then the device id, then the number 1 as eight
  // bytes, high byte first.
  const hash = createHash('sha256').update(message.messageContent)
  hash.update(hexToBytes(alice.session.deviceId)).update(hexToBytes('0000000000000001'))
  expect(message.messageHash).toEqual(new Uint8Array(hash.digest()))
})

it('opens the session with every message until each device has answered', async () => {
  const { alice, bob, bobsPhone } = await aliceAndBob()
  const phones = [bobsPhone, phoneOf(alice.account, alice.account)]
  for (const text of ['1', '2', '3', '4']) {
    await alice.send(bob.did, utf8(text))
    for (const phone of phones) expect(phone.read(alice.published.at(-1) ?? utf8(''))).toBe(text)
    // One device without an answer is enough to make the whole message a HELLO. Bob's phone
    // answers after the second text, yet the third is still a HELLO for the sake of Alice's phone;
    // once that has answered too, the fourth is a plain MESSAGE.
    if (text === '2') await phones[0].answer(alice)
    if (text === '3') await phones[1].answer(alice)
  }
  expect(alice.published.map(typeOf)).toEqual([HELLO, HELLO, HELLO, MESSAGE])
  expect(decodeMessage(alice.published[3]).helloParams).toBeUndefined()
})

describe('the order of the calls', () => {
  it('holds although the later message is ready first', async () => {
    const { alice, bob, bobsPhone } = await aliceAndBob()
    const { storeListDevices } = alice.ports
    const late = Promise.withResolvers<void>()
    // Only the first lookup stalls, because the stub puts the real function back before it waits.
    // The second message can thus get ready while the first is held.
    alice.ports.storeListDevices = async (...args) => {
      alice.ports.storeListDevices = storeListDevices
      await late.promise
      return storeListDevices(...args)
    }
    const waiting = waitingSends()

    const sends = ['first', 'second'].map((text) => alice.send(bob.did, utf8(text)))
    // One timer shows that the second message has reached the queue and waits. Letting the first
    // go any earlier would prove nothing about the order.
    await vi.waitFor(() => expect(waiting()).toHaveLength(1))
    late.resolve()

    expect(await Promise.all(sends)).toEqual([1, 2])
    expect(alice.published.map(seqOf)).toEqual([1, 2])
    expect(alice.published.map(bobsPhone.read)).toEqual(['first', 'second'])
  })

  it('holds up nobody for good, and calls not at all', async () => {
    const { alice, bob } = await aliceAndBob()
    // The first publish never settles, so the send that meets it never does either and is not
    // awaited below.
    vi.spyOn(alice.transport, 'publish').mockReturnValueOnce(new Promise(() => {}))
    const waiting = waitingSends()

    void alice.send(bob.did, utf8('hangs'))
    const text = alice.send(bob.did, utf8('text'))
    const call = alice.send(bob.did, utf8('ringing'), { messageType: CALL_MSG_TYPE.RINGING })
    // The hanging text has taken 1. The call does not queue behind it and takes 2, while the
    // second text has no number yet.
    expect(await call).toBe(2)
    expect(alice.published.map(typeOf)).toEqual([CALL_MSG_TYPE.RINGING])

    await vi.waitFor(() => expect(waiting()).toHaveLength(2))
    // When its patience ends the text goes out with 3: numbers follow the order of leaving, not
    // that of the calls.
    for (const goOn of waiting()) goOn()
    expect(await text).toBe(3)
  })
})

describe('a number', () => {
  it('stays with its message when the publish fails, whatever else fails with it', async () => {
    const { net, alice, bob } = await aliceAndBob()
    const lost = new Error('ERR_WAKU_CANCELLED: publish')
    const transport = { state: 'connected', publish: vi.fn().mockRejectedValue(lost) }
    alice.ports.transport = () => transport
    const checked = vi.spyOn(alice.ports, 'requestDeviceCheck')

    const peers = [bob, net.phone.createAccount()]
    const failures = await Promise.all(
      peers.map(({ did }) => alice.send(did, utf8('hello')).catch((error) => error)),
    )
    // Sorted, since the two sends run side by side and either may take its number first. Numbers
    // are counted for the device and not for each peer, hence 1 and 2 rather than 1 twice.
    expect(failures.map(({ sentSeq }) => sentSeq).sort()).toEqual([1, 2])
    expect(failures.map(({ message }) => message)).toEqual([lost.message, lost.message])
    expect(checked.mock.calls).toEqual([['send-failed'], ['send-failed']])

    transport.publish.mockResolvedValue(undefined)
    // The retry brings its old number and takes no new one, so the text after it gets 3.
    expect(await alice.send(bob.did, utf8('hello'), { reuseSeq: 1 })).toBe(1)
    expect(await alice.send(bob.did, utf8('next'))).toBe(3)
  })

  it('is not taken by a message that was deleted while it waited', async () => {
    const { alice, bob } = await aliceAndBob()
    const deleted = alice.send(bob.did, utf8('deleted'), { isWanted: () => false })
    await expect(deleted).rejects.toThrow('ERR_MESSAGE_DELETED')
    // The refused message took no number, or this one would get 2.
    expect(await alice.send(bob.did, utf8('next'))).toBe(1)
  })

  it('is remembered before anything leaves', async () => {
    const { alice, bob } = await aliceAndBob()
    // The check runs inside the send: if something had been published by then, the callback would
    // reject and the send would fail with it.
    const rememberSeq = vi.fn(async () => expect(alice.published).toEqual([]))
    await alice.send(bob.did, utf8('hello'), { rememberSeq })
    expect(rememberSeq).toHaveBeenCalledWith(1)

    rememberSeq.mockRejectedValue(new Error('the database is closed'))
    const send = alice.send(bob.did, utf8('lost'), { rememberSeq })
    // The number 2 was taken before the callback failed, so the error has to carry it, although
    // nothing left.
    await expect(send).rejects.toMatchObject({ message: 'the database is closed', sentSeq: 2 })
    expect(alice.published).toHaveLength(1)
  })

  it('is not taken by an envelope that travels elsewhere', async () => {
    const { alice, bob } = await aliceAndBob()
    const captureEnvelope = vi.fn()
    const options = { captureEnvelope, messageType: CALL_MSG_TYPE.RINGING }
    expect(await alice.send(bob.did, utf8('meet'), options)).toBe(-1)
    const onlyDeviceHex = bob.device.deviceId
    expect(await alice.send(bob.did, utf8('meet'), { ...options, onlyDeviceHex })).toBe(-1)
    // The first envelope is sealed for Bob's phone and Alice's phone, the second for the one
    // device that was asked for.
    expect(captureEnvelope.mock.calls.map(([bytes]) => decodeBundle(bytes).wraps.length)).toEqual([
      2, 1,
    ])
    expect([...alice.storage.kvTexts.keys()]).toEqual([])
    expect(alice.published).toEqual([])
  })
})

describe('a message is sealed', () => {
  it('as a receipt for devices with a session, unless it has to open some', async () => {
    const { net, alice, bob } = await aliceAndBob()
    await alice.send(bob.did, utf8('hello'))
    // Bob's desktop joins after the first message, so Alice has a session with his phone but none
    // with this device. A plain receipt passes it by; one with `forceInit` opens a session and
    // carries the hello for it.
    const desktop = await installation(net, bob)
    const [phoneId, desktopId] = [bob.device.deviceId, desktop.session.deviceId]

    await alice.send(bob.did, utf8(''), { messageType: READ })
    await alice.send(bob.did, utf8(''), { messageType: DELIVERED, forceInit: true })

    const [, read, delivered] = alice.published
    expect([typeOf(read), devicesOf(read)]).toEqual([READ, [phoneId]])
    expect([typeOf(delivered), devicesOf(delivered)]).toEqual([DELIVERED, [phoneId, desktopId]])
    expect(decodeMessage(delivered).helloParams).toBeDefined()
  })

  it('for the own devices too, unless it invites to a meeting', async () => {
    const { alice, bob } = await aliceAndBob()
    const types = [CALL_MSG_TYPE.INVITE_AUDIO, CALL_GROUP_MSG_TYPE.GROUP_INVITE_AUDIO]
    for (const messageType of types) await alice.send(bob.did, utf8(''), { messageType })
    const [bobs, own] = [bob, alice.account].map(({ device }) => device.deviceId)
    // An invitation to a call between two reaches Alice's phone as well, the one to a group call
    // only Bob's.
    expect(alice.published.map(devicesOf)).toEqual([[bobs, own], [bobs]])
  })

  it('for nobody when the peer could not read it, although the own devices could', async () => {
    const { alice, bob } = await aliceAndBob()
    const { getPrekeyBundle } = alice.ports
    // Only Bob's list is empty. Alice's phone could still be sealed for, so the empty secret store
    // shows that not even a session with it was begun.
    alice.ports.getPrekeyBundle = async (did) =>
      did === bob.did ? { accountIkPub: '', devices: [] } : getPrekeyBundle(did)
    expect(await alice.send(bob.did, utf8('hello'))).toBe(-1)
    expect([alice.published.length, alice.storage.secrets.size]).toEqual([0, 0])
  })

  it('for no device that was revoked', async () => {
    const { net, alice, bob } = await aliceAndBob()
    for (const device of net.state.accounts.get(bob.did)?.devices.values() ?? []) {
      device.revoked = true
    }
    // Content fails loudly when every device of the peer is revoked, while a receipt is quietly
    // dropped with -1.
    await expect(alice.send(bob.did, utf8('hello'))).rejects.toThrow('对端无可用设备')
    expect(await alice.send(bob.did, utf8(''), { messageType: READ })).toBe(-1)
  })

  it('for the other devices of the own account, which may be none', async () => {
    const { net, alice } = await aliceAndBob()
    const { did, device } = alice.account
    await alice.send(did, utf8('left a group'), { messageType: SYSTEM })
    // The sending device is left out, which leaves only the phone. Without that too there is
    // nobody to seal for, and the send ends with -1 instead of an error.
    expect(alice.published.map(devicesOf)).toEqual([[device.deviceId]])

    net.state.accounts.get(did)?.devices.delete(device.deviceId)
    expect(await alice.send(did, utf8('left a group'), { messageType: SYSTEM })).toBe(-1)
  })
})

describe('a session', () => {
  it('outlives a secret store that fails for a moment', async () => {
    const { alice, bob, bobsPhone } = await aliceAndBob()
    await alice.send(bob.did, utf8('before'))
    const get = vi.spyOn(alice.storage.secure, 'get')
    get.mockRejectedValueOnce(new Error('ERR_SECURE_STORAGE_READ'))

    // A session that cannot be read must not count as one that does not exist. The send fails
    // instead, and the next one goes on with the session that the phone already knows.
    await expect(alice.send(bob.did, utf8('meanwhile'))).rejects.toThrow(
      'session store unavailable: send prefetch',
    )
    await alice.send(bob.did, utf8('after'))
    expect(alice.published.map(bobsPhone.read)).toEqual(['before', 'after'])
  })

  it('loses no key to messages that cannot leave, however many are written', async () => {
    const { alice, bob, bobsPhone } = await aliceAndBob()
    await alice.send(bob.did, utf8('before'))
    alice.transport.state = 'reconnecting'
    for (let i = 0; i < 3; i++) {
      const error = await alice.send(bob.did, utf8('offline')).catch((error) => error)
      // No `sentSeq`: the connection is checked before a number is taken.
      expect([hasCode(error, 'ERR_WAKU_NOT_CONNECTED'), error.sentSeq]).toEqual([true, undefined])
    }
    alice.transport.state = 'connected'
    await alice.send(bob.did, utf8('after'))
    expect(alice.published.map(bobsPhone.read)).toEqual(['before', 'after'])
    const { messageContent } = decodeMessage(alice.published[1])
    // The first text used key 0 of the chain. Had the three offline attempts been sealed, this
    // would be 4 and not 1.
    expect(drHeaderForDevice(decodeBundle(messageContent), bob.device.deviceId)?.n).toBe(1)
  })

  it('that was given up meanwhile does not make the message pass its device by', async () => {
    const { alice, bob } = await aliceAndBob()
    await alice.send(bob.did, utf8('before'))
    const { withSessionLock } = alice.ports
    // Retires the session just before the sender's first locked section runs, so that what it
    // learned earlier no longer holds. The real lock is put back first, for this section and all
    // later ones.
    alice.ports.withSessionLock = async (section, options) => {
      alice.ports.withSessionLock = withSessionLock
      await alice.sessions.retireSession(bob.did.slice(-32), bob.device.deviceId, 0)
      return withSessionLock(section, options)
    }

    await expect(alice.send(bob.did, utf8('hello'))).rejects.toThrow('session store unavailable')
    await alice.send(bob.did, utf8('hello'))
    // The failed send published nothing, so index 1 is the second try, which has to include Bob's
    // phone again.
    expect(devicesOf(alice.published[1])).toContain(bob.device.deviceId)
  })

  it('is not touched for an account that was left while the message waited', async () => {
    const { alice, bob } = await aliceAndBob()
    const leave = Promise.withResolvers<void>()
    // Holds the lock until `leave` resolves, so the send has to wait while the account changes
    // under it. The account must be checked again once the lock is won, or keys would be written
    // for one that has left.
    void alice.ports.withSessionLock(() => leave.promise)
    const send = alice.send(bob.did, utf8('hello'))
    alice.ports.sameAccount = () => false
    leave.resolve()
    await expect(send).rejects.toThrow('send account changed')
    expect(alice.storage.secrets.size).toBe(0)
  })
})
