import { randomUUID } from 'node:crypto'
import { frameMedia } from '@quorl/app-core/domains/message'
import { asList, asRecord, bytesToB64, utf8 } from '@quorl/app-core/lib'
import { ratchetEncrypt } from '@quorl/crypto-app-sdk'
import type { PushAction, RequestAction, ServiceNetwork } from '@quorl/dev-network'
import { expect, it, onTestFinished } from 'vitest'
import {
  deserializeSession,
  serializeSession,
} from '../../packages/app-core/src/domains/message/chat/session/stored-session.ts'
import {
  afterLostSessions,
  aliceAndBob,
  areAll,
  arrive,
  boot,
  comeBack,
  eventually,
  fillDisk,
  handshakes,
  inStores,
  join,
  type Messenger,
  network,
} from './conversation.ts'
import { copyDisk, createClock, createMachine } from './machine.ts'

const DAY = 24 * 3_600_000

async function tell(writer: Messenger, reader: Messenger): Promise<void> {
  const text = randomUUID()
  writer.write(reader.did, text)
  await eventually(async () =>
    expect(await reader.received(writer.did)).toContainEqual({ text, status: null }),
  )
}

/** Texts go both ways again, whatever became of those before. */
const talk = (alice: Messenger, bob: Messenger) => Promise.all([tell(alice, bob), tell(bob, alice)])

/** Answers what moves this clock of the whole machine ahead. */
function movable(clock: { now(): number }): (ms: number) => void {
  const { now } = clock
  let ahead = 0
  clock.now = () => now.call(clock) + ahead
  onTestFinished(() => void Object.assign(clock, { now }))
  return (ms) => {
    ahead += ms
  }
}

/** Two texts that do not open, and the new session that the reader begins for them unasked. */
async function writeInVain(net: ServiceNetwork, writer: Messenger, reader: Messenger, nth: number) {
  for (const text of ['in vain', 'in vain too']) writer.write(reader.did, text)
  await eventually(async () => expect(handshakes(net)).toBe(nth))
  await writer.caughtUp()
  const received = await reader.received(writer.did)
  expect(received.map(({ text }) => text)).not.toContain('in vain')
}

it('brings all texts of a week away, and the reactions in between when they are shown', async () => {
  const pass = movable(Date)
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, '0')
  await areAll(alice, bob, 'delivered', ['0'])
  await bob.stop()
  const first = `${alice.deviceId}:1`
  const convId = alice.messages.addConversation(bob.did)
  const texts = Array.from({ length: 130 }, (_, i) => `${i}`)
  for (const text of texts.slice(1)) {
    alice.write(bob.did, text)
    if (Number(text) % 9 !== 0) continue
    await eventually(async () => expect(await alice.waiting()).toBe(0))
    await alice.data.actions.react(convId, first, '👍', true)
    pass(DAY / 2)
  }

  const back = await comeBack(net, bob)
  await arrive(back, alice, texts)
  const reactions = () => back.stored('SELECT reactions FROM message WHERE id = ?', first)
  expect(await reactions()).toEqual([{ reactions: null }])
  const shown = back.messages.addConversation(alice.did)
  await back.data.actions.reconcile(shown, [first], { cancelled: false })
  await eventually(async () =>
    expect(await reactions()).toEqual([{ reactions: JSON.stringify({ [alice.did]: ['👍'] }) }]),
  )
  await talk(alice, back)
  expect(handshakes(net)).toBe(1)
}, 600_000)

it('reads what the stores still have after many weeks away, and what comes then', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  await Promise.all([alice.stop(), bob.stop()])
  const { secrets } = alice.disk
  for (const [key, text] of [...secrets].filter(([key]) => key.startsWith('dr.session.'))) {
    const session = deserializeSession(text)
    for (let i = 0; i < 5000; i++) ratchetEncrypt(session, utf8('a text that is forgotten'))
    secrets.set(key, serializeSession(session))
  }

  const writer = await comeBack(net, alice)
  const texts = ['hello', 'where are you', 'answer me']
  for (const text of texts.slice(1)) writer.write(bob.did, text)
  await eventually(async () => expect(await writer.waiting()).toBe(0))
  const back = await comeBack(net, bob)
  await arrive(back, writer, texts)
  await talk(writer, back)
  expect(handshakes(net)).toBe(1)
})

it('finds together when both write first at the same moment', async () => {
  const { net, alice, bob } = await aliceAndBob()
  net.faults.on({ deliver: true, account: bob.did, times: 1 }, 'behind')
  alice.write(bob.did, 'a')
  await areAll(alice, bob, 'sent', ['a'])
  bob.write(alice.did, 'b')
  await areAll(bob, alice, 'sent', ['b'])
  expect(handshakes(net)).toBe(2)
  await arrive(bob, alice, ['a'])
  await arrive(alice, bob, ['b'])
  await talk(alice, bob)
  expect(handshakes(net)).toBe(2)
})

it('loses only the first two texts each way to a profile that is put back from an old copy', async () => {
  const pass = movable(Date)
  const { net, alice, bob } = await aliceAndBob()
  await talk(alice, bob)
  await alice.stop()
  const copy = copyDisk(alice.disk)
  const later = await comeBack(net, alice)
  for (let exchange = 0; exchange < 10; exchange++) await talk(later, bob)
  await later.stop()

  const back = await comeBack(net, { disk: copy })
  const before = handshakes(net)
  for (const text of ['in vain', 'in vain too']) {
    back.write(bob.did, text)
    bob.write(back.did, text)
  }
  await eventually(async () => expect(handshakes(net)).toBeGreaterThan(before))
  await Promise.all([back.caughtUp(), bob.caughtUp()])
  for (let exchange = 0; exchange < 3; exchange++) await talk(back, bob)

  pass(60_000)
  for (const [writer, reader] of [
    [back, bob],
    [bob, back],
  ]) {
    await reader.caughtUp()
    reader.messages.markRead(reader.messages.addConversation(writer.did))
    await eventually(async () => {
      const [lost, lostToo, ...others] = (await writer.written(reader.did)).slice(-5)
      expect([lost.status, lostToo.status]).toEqual(['delivered', 'delivered'])
      expect(others.map(({ status }) => status)).toEqual(['read', 'read', 'read'])
      const shown = (await reader.received(writer.did)).slice(-5).map(({ text }) => text)
      expect(shown).toEqual(['?', '?', ...others.map(({ text }) => text)])
    })
  }
}, 300_000)

it('starts a new session with somebody who has lost theirs', async () => {
  const { net, alice, bob } = await afterLostSessions()
  await writeInVain(net, alice, bob, 2)
  await tell(alice, bob)
  await tell(bob, alice)
})

/** The store answers the next request for prekeys with this one-time prekey. */
const offerOneTimePrekey = (net: ServiceNetwork, oneTimePrekey: unknown) =>
  net.faults.on(
    { path: '/v1/users/prekey-bundle', times: 1 },
    {
      reply: ({ devices, ...reply }) => ({
        ...reply,
        devices: asList(devices).map((device) => ({ ...asRecord(device), oneTimePrekey })),
      }),
    },
  )

it('does without a one-time prekey when the store has none left', async () => {
  const { net, alice, bob } = await aliceAndBob()
  offerOneTimePrekey(net, undefined)
  await tell(alice, bob)
  expect(inStores(net)[0].helloParams).toEqual({ ik: expect.any(String), spk: expect.any(String) })
  await tell(bob, alice)
})

it.each(['smaller', 'larger'])(
  'loses only the first two texts to a one-time prekey that is used up, of whose DID is the %s',
  async (which) => {
    const { net, alice, bob } = await aliceAndBob()
    const [smaller, larger] = alice.did < bob.did ? [alice, bob] : [bob, alice]
    const [writer, reader] = which === 'smaller' ? [smaller, larger] : [larger, smaller]
    const fault = offerOneTimePrekey(net, { pub: bytesToB64(new Uint8Array(32).fill(9)) })

    await writeInVain(net, writer, reader, 2)
    expect(fault.hits).toBe(1)
    await tell(writer, reader)
    await tell(reader, writer)
  },
)

it.each([31 * 60_000, -31 * 60_000, 8 * 3_600_000, -8 * 3_600_000])(
  'does not mind a clock that is set by %i ms, before any answer corrects it',
  async (clockOffMs) => {
    const net = await network()
    const clock = createClock()
    const [alice, bob] = [await join(net, undefined, { clock }), await join(net)]
    await talk(alice, bob)
    clock.move(clockOffMs)
    await talk(alice, bob)
    await talk(alice, bob)
    const isOff = ({ timestamp, serverTimestamp }: Record<string, unknown>) =>
      Math.abs(Number(timestamp) - Number(serverTimestamp) - clockOffMs) < 30_000
    expect(inStores(net).some(isOff)).toBe(true)
    await alice.stop()
    await talk(await comeBack(net, alice), bob)
  },
)

it('loses no text that arrives while the disk is full, although the program ends', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'before')
  await areAll(alice, bob, 'delivered', ['before'])
  await fillDisk(bob.data, 'message')
  alice.write(bob.did, 'hello')
  await eventually(async () =>
    expect(bob.messages.snapshot()[0].messages.at(-1)?.text).toBe('hello'),
  )
  await bob.messages.syncOffline({ afterCurrent: true })
  await bob.stop()

  await arrive(await comeBack(net, bob), alice, ['before', 'hello'])
})

it('goes on without a device that was revoked', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const laptop = await join(net, bob.account)
  alice.write(bob.did, 'for both')
  for (const device of [bob, laptop]) await arrive(device, alice, ['for both'])

  const device = net.state.accounts.get(bob.did)?.devices.get(laptop.deviceId)
  Object.assign(device ?? {}, { revoked: true })
  await talk(alice, bob)
  await laptop.caughtUp()
  await arrive(laptop, alice, ['for both'])
})

it.each<[string, RequestAction]>([
  ['a failure', { status: 500, code: 'ERR_SERVER' }],
  ["the page of a hotel's network", { body: '<html>' }],
])('opens and confirms nothing until it knows who is blocked, after %s', async (_, action) => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'before')
  await areAll(alice, bob, 'delivered', ['before'])
  await bob.stop()
  alice.write(bob.did, 'while away')
  const fault = net.faults.on({ path: '/v1/blocks/list' }, action)
  const back = await boot(net, createMachine({ disk: bob.disk }))
  alice.write(bob.did, 'live')
  await eventually(async () => expect(await alice.waiting()).toBe(0))
  await eventually(async () => expect(fault.hits).toBeGreaterThan(1))

  await arrive(back, alice, ['before'])
  expect(await back.waiting()).toBe(0)
  const written = await alice.written(bob.did)
  expect(written.map(({ status }) => status)).toEqual(['delivered', 'sent', 'sent'])

  fault.lift()
  await back.caughtUp()
  await arrive(back, alice, ['before', 'while away', 'live'])
  await areAll(alice, bob, 'delivered', ['before', 'while away', 'live'])
})

/** Each begins an outage. Answers who writes during it, and what ends it. */
type Outage = (net: ServiceNetwork, alice: Messenger) => Promise<[Messenger, () => unknown]>

it.each<[string, Outage]>([
  [
    'the relay',
    async ({ relays: [relay] }, alice) => {
      await relay.stop()
      return [alice, relay.restart]
    },
  ],
  [
    'the store',
    async ({ faults }, alice) => {
      const { lift } = faults.on({ path: '/v1/users/prekey-bundle' }, 'cut')
      return [alice, lift]
    },
  ],
  [
    'the store, for which its proxy answers',
    async ({ faults }, alice) => {
      const badGateway = { status: 502, body: '<html>' }
      return [alice, faults.on({ path: '/v1/users/prekey-bundle' }, badGateway).lift]
    },
  ],
  [
    'the store, which was away already when the program began',
    async (net, { stop, disk }) => {
      await stop()
      const { lift } = net.faults.on({ path: '/v1/privacy/get' }, 'cut')
      return [await boot(net, createMachine({ disk })), lift]
    },
  ],
])('sends all that waits within seconds of an outage of %s', async (_, begin) => {
  const { net, alice, bob } = await aliceAndBob()
  const [writer, end] = await begin(net, alice)
  const texts = Array.from({ length: 60 }, (_, nth) => `text ${nth}`)
  for (const text of texts) writer.write(bob.did, text)
  const untried = 'SELECT id FROM outbox WHERE retry = 0'
  await eventually(async () => expect(await writer.stored(untried)).toEqual([]))
  await writer.stored('UPDATE outbox SET next_at = next_at + 300000')

  await end()
  await Promise.all([writer.caughtUp(), bob.caughtUp()])
  await arrive(bob, writer, texts)
})

it.each<[string, PushAction]>([
  ['had not arrived', { code: 'ERR_CALL_NOT_ALLOWED' }],
  ['had arrived although its writer did not hear so', 'cut-after-applying'],
])(
  'tells of a picture that is sent again after a later text that it was read: it %s',
  async (_, action) => {
    const { net, alice, bob } = await aliceAndBob()
    alice.write(bob.did, 'hello')
    await areAll(alice, bob, 'delivered', ['hello'])
    await bob.stop()
    const fault = net.faults.on({ push: true, account: alice.did, times: 1 }, action)
    const ref = { ck: 'a', nonce: 'b', sha256: 'c', size: 1 }
    alice.write(bob.did, frameMedia({ ref, mediaType: 'image', mime: 'image/jpeg' }))
    const statuses = async () => (await alice.written(bob.did)).map(({ status }) => status)
    await eventually(async () => expect(await statuses()).toEqual(['delivered', 'failed']))
    expect(fault.hits).toBe(1)
    alice.write(bob.did, 'later')

    const reader = await comeBack(net, bob)
    const chat = reader.messages.addConversation(alice.did)
    reader.messages.markRead(chat)
    await eventually(async () => expect(await statuses()).toEqual(['read', 'failed', 'read']))
    const [{ id, messages }] = alice.messages.snapshot()
    await alice.messages.resend(id, messages[1].id)
    await eventually(async () => expect(await reader.received(alice.did)).toHaveLength(3))
    reader.messages.markRead(chat)
    await eventually(async () => expect(await statuses()).toEqual(['read', 'read', 'read']))
  },
)
