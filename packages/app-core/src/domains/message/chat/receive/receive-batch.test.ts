/*
 * Plays conversations between simulated installations and checks what reaches the timeline, the
 * journal, the receipts and the list of missing messages. `send` seals a message and also leaves
 * it in the world's store, `hear` brings a payload live, and `pullPeer` reads the store. Hearing a
 * message that reveals a gap pulls by itself, so a test loses a message simply by not hearing it.
 * A second `start` on the same disk stands for a restart, and `mortal` storage for a process that
 * ends between its writes.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import {
  type Bundle,
  decodeBundle,
  decodeMessage,
  encodeBundle,
  encodeMessage,
  MSG_TYPE,
  type Wrap,
} from '../../../../lib/proto/index.ts'
import { immortal, mortal } from '../../../../storage/testing/life.ts'
import { CALL_MSG_TYPE } from '../wire/index.ts'
import { createOrderGate } from './order-gate.ts'
import { envelopeFromMessage } from './parsed-message.ts'
import { start } from './testing/installation.ts'
import { aliceAndBob, diskOf, quiet } from './testing/scenes.ts'

beforeEach(quiet)

/** What anybody can make of a message that they have seen. */
function withBundle(payload: Uint8Array, change: (bundle: Bundle) => Partial<Bundle>): Uint8Array {
  // Sender, device and number stay as they were, so the altered copy has the same `messageIdOf` as
  // the genuine message and competes for its place.
  const message = decodeMessage(payload)
  const bundle = decodeBundle(message.messageContent)
  const messageContent = encodeBundle({ ...bundle, ...change(bundle) })
  return encodeMessage({ ...message, messageContent })
}

/**
 * `with` copies the body, so the payload that is passed in stays whole and can still be heard
 * afterwards. One flipped bit is enough; an empty body would make `with` throw.
 */
const withBrokenBody = (payload: Uint8Array): Uint8Array =>
  withBundle(payload, ({ body }) => ({ body: body.with(0, body[0] ^ 1) }))

// Each row names the places heard live, the places that the store keeps, and the texts to show. In
// the second row text '2' (place 1) is only in the store, so hearing '3' must fetch it first: the
// timeline reads '1234', not '1342'. In the last two rows nothing can bring '2', and it must not
// hold back '3' and '4'.
it.each([
  ['out of order, and twice', [0, 2, 1, 1, 3], [0, 1, 2, 3], '1234'],
  ['with one that only the store has', [0, 2, 3], [0, 1, 2, 3], '1234'],
  ['with only the last one live', [3], [0, 1, 2, 3], '1234'],
  ['without one that never left', [0, 2, 3], [0, 2, 3], '134'],
  ['with some that no store keeps', [0, 2, 3], [], '134'],
])('shows texts once, as they were written: %s', async (_, heard, stored, shown) => {
  const { world, alice, bob, a, b } = await aliceAndBob()
  const sent: Uint8Array[] = []
  for (const text of '1234') sent.push(await a.send(bob, text))
  // The four sends have filled the store. This has to cut it down before anything is heard,
  // because hearing can already pull.
  world.stored.splice(0, 4, ...stored.map((place) => sent[place]))
  for (const place of heard) await b.hear(sent[place])
  expect(b.log.merged.join('')).toBe(shown)
  // The texts were complete before this pull, so reading the whole store again must add nothing.
  await b.pullPeer(alice)
  expect((await b.shown(alice)).join('')).toBe(shown)
})

it('fetches the last text of a chain when the next chain tells that it is missing', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  await b.hear(await a.send(bob, '1'))
  await a.send(bob, '2')
  // Once Alice has heard an answer, she seals '3' in a new chain. No later number of the old chain
  // can then show that '2' is missing; only what '3' says about the chain before it can.
  await a.hear(await b.send(alice, 'this makes Alice begin a new chain'))
  await b.hear(await a.send(bob, '3'))
  expect(await b.shown(alice)).toEqual(['1', '2', '3'])
})

it('fetches a text that only a receipt has overtaken', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  await b.hear(await a.send(bob, '1'))
  await a.send(bob, '2')
  // A receipt has no row of its own, yet it must reveal the gap before it just as a text would.
  await b.hear(await a.send(bob, '', { messageType: MSG_TYPE.READ }))
  expect(await b.shown(alice)).toEqual(['1', '2'])
})

it('opens a first message on a machine that is too busy to come to it at once', async () => {
  const { bob, a, b } = await aliceAndBob()
  const hello = await a.send(bob, 'hello')
  let now = performance.now()
  // Each reading moves the clock on by a second, so a `pause` from `createPauses` finds its 10 ms
  // used up at every call and gives way each time.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => {
    now += 1000
    return now
  })
  onTestFinished(() => void clock.mockRestore())
  await b.hear(hello)
  expect(b.log.merged).toEqual(['hello'])
})

it('knows again what it has shown, even if it forgot how far it had come', async () => {
  const { world, bob, a, b, bobsDisk } = await aliceAndBob()
  const sent = [await a.send(bob, '1'), await a.send(bob, '2')]
  for (const payload of sent) await b.hear(payload)
  const { kv } = b.storage
  // Only the keys under this prefix go; the rest of the disk stays, and from that the repeats have
  // to be recognised.
  await kv.removeMany(await kv.keysWithPrefix('dr.'))

  const again = await start(world, bobsDisk)
  for (const payload of sent) await again.hear(payload)
  expect([again.log.merged, again.log.missing]).toEqual([[], []])
  const { selfDidHex, selfDevKeys } = a.deps
  const sessions = again.deps.sessions
  // Repeats that no longer open must not pass for a broken session: a bump of the generation would
  // show here as more than 0.
  expect(await sessions.loadSessionGen(selfDidHex, selfDevKeys.deviceId)).toBe(0)
})

it('misses no notice between the devices of an account, even if it forgot that it had come', async () => {
  const { world, alice, alicesAccount, a } = await aliceAndBob()
  const disk = await diskOf(alicesAccount)
  const phone = await start(world, disk)
  const notice = await a.send(alice, 'left a group', { messageType: MSG_TYPE.SYSTEM })
  await phone.hear(notice)
  const { kv } = phone.storage
  await kv.removeMany(await kv.keysWithPrefix('dr.'))

  const again = await start(world, disk)
  await again.hear(notice)
  // A notice between own devices never has a row, so the timeline cannot tell that the first one
  // came. This second one follows it, and the forgotten one must still not be reported as missing.
  await again.hear(await a.send(alice, 'left another', { messageType: MSG_TYPE.SYSTEM }))
  await again.pullPeer(alice)
  expect(again.log.missing).toEqual([])
})

it('lets a call pass the messages that it overtook, and shows both once', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  const texts = [await a.send(bob, '1'), await a.send(bob, '2')]
  const ring = await a.send(bob, 'ring', { messageType: CALL_MSG_TYPE.INVITE_AUDIO })
  const merge = vi.spyOn(b.host, 'mergeDecrypted')
  // Without a pull the two texts stay missing while the call is taken, and can come only through
  // `hear` below.
  b.ingressPorts.pullPeer = async () => {}
  for (const payload of [ring, ring]) await b.hear(payload)
  expect(merge).toHaveBeenCalledOnce()
  for (const payload of texts) await b.hear(payload)
  // One merge for the two copies of the call and one for each text make three.
  expect(merge).toHaveBeenCalledTimes(3)
  expect(await b.shown(alice)).toEqual(['1', '2'])
})

it('hands a call over before the rest of its page is written down, and only once', async () => {
  const { alice, bob, a, b } = await aliceAndBob()
  await b.hear(await a.send(bob, 'hello'))
  // Leaves a gap in front of the call, for which the call must not wait.
  await a.send(bob, 'not on the page')
  const ring = await a.send(bob, 'ring', { messageType: CALL_MSG_TYPE.INVITE_AUDIO })
  const steps: string[] = []
  const merge = vi.spyOn(b.host, 'mergeDecrypted').mockImplementation(async () => {
    steps.push('call')
  })
  const write = b.journal.journalBatch
  // Notes the step and still writes, so the batch runs as usual while the order of the two steps
  // is recorded.
  b.journal.journalBatch = (entries) => {
    steps.push('journal')
    return write(entries)
  }
  const page = [envelopeFromMessage(decodeMessage(ring))]
  const options = { page: { peerDid: alice, reachedEnd: false } }
  const { messages } = await b.receiveBatch(b.deps, page, options)
  // Passes on what the batch returned, as the ingress does. The call was merged during the batch,
  // so the count must stay at 1.
  await b.inbox.mergeGuarded(b.deps, messages)
  expect([steps, merge.mock.calls.length]).toEqual([['call', 'journal'], 1])
})

it('shows on the other devices of an account what one of them sent', async () => {
  const { world, alicesAccount, bob, a } = await aliceAndBob()
  const phone = await start(world, await diskOf(alicesAccount))
  for (const text of '12') await phone.hear(await a.send(bob, text))
  // Alice's phone files the texts under Bob, the other side of the conversation, and confirms
  // nothing, since its own account wrote them.
  expect([await phone.shown(bob), phone.log.receipts]).toEqual([['1', '2'], []])
})

it('keeps two accounts apart that know the same person', async () => {
  const { world, alice, bob, a, bobsDisk } = await aliceAndBob()
  const carol = world.accounts.createAccount('c')
  const gate = createOrderGate()
  // Both accounts run on one gate. If it went by Alice's device alone, what Bob's account knows of
  // that device would also hold for Carol's.
  const b = await start(world, bobsDisk, immortal, gate)
  const c = await start(world, await diskOf(carol), immortal, gate)
  const { selfDidHex, selfDevKeys } = a.deps
  // From a version that knew only the last number of each device.
  await b.deps.sessions.savePeerSeq(selfDidHex, selfDevKeys.deviceId, 10)

  // This number lies below the saved 10, so Bob's account takes the text as seen. Carol's account
  // has no such mark and shows its own.
  await b.hear(await a.send(bob, 'seen long ago'))
  await c.hear(await a.send(carol.did, 'hello'))
  expect([b.log.merged, await c.shown(alice)]).toEqual([[], ['hello']])
})

it('confirms what has arrived, and by device only up to the last', async () => {
  const { bob, a, b } = await aliceAndBob()
  const sent = [await a.send(bob, '1'), await a.send(bob, '2'), await a.send(bob, '3')]
  // When 3 arrives before 2, the confirmation for 3 covers both, so none names 2.
  for (const place of [0, 2, 1]) await b.hear(sent[place])
  const device = a.deps.selfDevKeys.deviceId
  expect(b.log.receipts).toEqual([`${device}:1`, `${device}:3`])
})

it('reads the key of an account again when it does not fit, but not for every message', async () => {
  // Only `performance` is faked: timeouts and promises run for real, or `hear` could not finish.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const { world, alice, bob, a, b } = await aliceAndBob()
  const read = vi.spyOn(world.accounts, 'storeGetAccountIK')
  // The first answer is a key that is not Alice's; later reads give the real one. Texts '1' and
  // '2' fail on that single read, and after a minute '3' causes the second, which also lets the
  // two earlier texts open.
  read.mockResolvedValueOnce({ accountIkPub: 'ab'.repeat(32), valid: true })
  for (const text of '12') await b.hear(await a.send(bob, text))
  expect([b.log.merged, read.mock.calls.length]).toEqual([[], 1])
  vi.advanceTimersByTime(60_000)
  for (const text of '34') await b.hear(await a.send(bob, text))
  expect([b.log.merged, read.mock.calls]).toEqual([[...'1234'], [[alice], [alice]]])
})

describe('a stranger', () => {
  it.each([
    ['on the timeline', true],
    ['in the journal', false],
  ])('who claims a device of somebody else hides none of its messages: %s', async (_, isShown) => {
    const { world, alice, bob, a, b } = await aliceAndBob()
    const mallory = world.accounts.createAccount('c')
    // Mallory's installation uses Alice's device id, so 'first' and 'hello' get the same
    // `messageIdOf`. Whatever keeps messages apart by that name alone would drop one of them.
    const m = await start(world, await diskOf(mallory, a.deps.session.deviceId))

    const merge = vi.spyOn(b.host, 'mergeDecrypted')
    // A merge that fails leaves the messages in the journal, so the equal names meet there instead
    // of on the timeline.
    if (!isShown) merge.mockRejectedValue(new Error('busy'))
    await b.hear(await m.send(bob, 'first'))
    await b.hear(await a.send(bob, 'hello'))
    await b.hear(await m.send(bob, 'second'))
    await b.hear(await a.send(bob, 'are you there?'))
    merge.mockRestore()
    for (const peer of [mallory.did, alice]) await b.pullPeer(peer)
    expect(await b.shown(alice)).toEqual(['hello', 'are you there?'])
    expect(await b.shown(mallory.did)).toEqual(['first', 'second'])
    expect(await b.journal.listByPeer(alice)).toEqual([])
  })

  it.each([
    ['live', false],
    ['from the store', true],
  ])(
    'who writes in the name of somebody else is not heard, who comes %s is',
    async (_, isStored) => {
      const { world, alice, bob, a, b } = await aliceAndBob()
      await b.hear(await a.send(bob, '1'))
      const genuine = [await a.send(bob, '2'), await a.send(bob, '3'), await a.send(bob, '4')]
      const forged = genuine.map(withBrokenBody)
      // With an empty store the forgeries have to be judged alone; otherwise the pull that they
      // cause brings the genuine texts.
      if (!isStored) world.stored.length = 0
      for (const payload of forged.toReversed()) await b.hear(payload)
      if (!isStored) {
        // The single receipt is for '1'. The forgeries leave no receipt, no placeholder, nothing
        // published and no journal entry that could stand in the way of the genuine texts heard
        // next.
        expect([b.log.receipts.length, b.log.missing, b.published]).toEqual([1, [], []])
        expect(await b.journal.listByPeer(alice)).toEqual([])
        for (const payload of genuine) await b.hear(payload)
      }
      expect(b.log.merged).toEqual(['1', '2', '3', '4'])
    },
  )

  it("who claims the receiver's own device takes none of its ids", async () => {
    const { world, bob, b } = await aliceAndBob()
    const mallory = world.accounts.createAccount('c')
    const disk = await diskOf(mallory)
    const { deviceId } = b.deps.session
    // Mallory's first message would carry Bob's own device id and a number that Bob's device has
    // yet to use, and so the id of a text that he will write.
    const m = await start(world, { ...disk, session: { ...disk.session, deviceId } })
    await b.hear(await m.send(bob, 'under the id of your next text'))
    await b.pullPeer(mallory.did)
    expect(b.log.merged).toEqual([])
  })

  it('who fills a page with forgeries does not crowd out the message behind them', async () => {
    const { world, alice, bob, a, b } = await aliceAndBob()
    const genuine = await a.send(bob, 'hello')
    // All twenty copies lie before the genuine message and bear its device and number, so the pull
    // must go on past them and must not count the message as handled.
    world.stored.unshift(...Array.from({ length: 20 }, () => withBrokenBody(genuine)))
    await b.pullPeer(alice)
    expect(b.log.merged).toEqual(['hello'])
  })

  it('who puts a copy in the place of a coming message does not take it for good', async () => {
    const { world, alice, bob, a, b, bobsDisk } = await aliceAndBob()
    const first = await a.send(bob, '1')
    await b.hear(first)
    // The last byte of the number in its chain, which nobody signs.
    const moved = ({ wrap, ...rest }: Wrap) => ({ ...rest, wrap: wrap.with(39, 1) })
    // Text '1' had number 0 in its chain, and the copy claims 1, which belongs to the coming '2'.
    // If the failed attempt were saved, the key for '2' would be used up.
    await b.hear(withBundle(first, ({ wraps }) => ({ wraps: wraps.map(moved) })))

    // The restart makes the test depend on the session as it was stored, not as it was left in
    // memory.
    const again = await start(world, bobsDisk)
    await again.hear(await a.send(bob, '2'))
    expect(await again.shown(alice)).toEqual(['1', '2'])
  })

  it('who sends a copy with another key in it does not take the place of the message', async () => {
    const { bob, a, b } = await aliceAndBob()
    const genuine = await a.send(bob, 'hello')
    const broken = ({ wrap, ...rest }: Wrap) => ({ ...rest, wrap: wrap.with(60, wrap[60] ^ 1) })
    await b.hear(withBundle(genuine, ({ wraps }) => ({ wraps: wraps.map(broken) })))
    // The broken copy came first under the same id; its failure must not mark that id as done.
    await b.hear(genuine)
    expect(b.log.merged).toEqual(['hello'])
  })
})

describe('a process that dies before any of its writes', () => {
  type Scene = Awaited<ReturnType<typeof aliceAndBob>>

  async function talk({ alice, bob, a, b }: Scene): Promise<void> {
    await b.hear(await a.send(bob, 'hello'))
    await a.hear(await b.send(alice, 'hi'))
  }

  it.each([
    [
      'the first message of all',
      false,
      (b: Scene['b'], _: string, sent: Uint8Array) => b.hear(sent),
    ],
    ['a later one', true, (b: Scene['b'], _: string, sent: Uint8Array) => b.hear(sent)],
    ['a page from the store', true, (b: Scene['b'], alice: string) => b.pullPeer(alice)],
  ])('loses, doubles and renews nothing: %s', async (_, isKnown, receive) => {
    const deaths = []
    // Each round builds a new scene and lets the storage survive one write more than the round
    // before, so every point between two writes is tried.
    for (let writes = 0; ; writes++) {
      const scene = await aliceAndBob()
      const { world, alice, bob, a, bobsDisk } = scene
      if (isKnown) await talk(scene)
      const before = isKnown ? ['hello'] : []
      const sent = await a.send(bob, 'are you there?')

      const { life, death } = mortal(writes)
      const dying = await start(world, bobsDisk, life)
      const end = await Promise.race([death, receive(dying, alice, sent)])
      // The receiving itself yields undefined, so this means that it finished before the storage
      // died, and no later point is left to try.
      if (end === undefined) break
      deaths.push(end)

      const b = await start(world, bobsDisk)
      await b.pullPeer(alice)
      expect(await b.shown(alice)).toEqual([...before, 'are you there?'])
      const answer = await b.send(alice, 'yes')
      // An ordinary message shows that Bob still has the session that Alice's text used or opened.
      // Had it been lost, he would have to begin a new one.
      expect(decodeMessage(answer).messageType).toBe(MSG_TYPE.MESSAGE)
      await a.hear(answer)
      await b.hear(await a.send(bob, 'good'))
      expect([a.log.merged.at(-1), b.log.merged.at(-1)]).toEqual(['yes', 'good'])
      expect(b.log.missing).toEqual([])
    }
    // Guards against a loop that ends at once and so proves nothing.
    expect(deaths.length).toBeGreaterThan(4)
  })

  it.each([
    ['the first of all', false],
    ['in the place of one that the peer has given up', true],
  ])(
    'seals with no key twice, if it writes before it receives a session: %s',
    async (_, isKnown) => {
      for (let writes = 0; ; writes++) {
        const scene = await aliceAndBob()
        const { world, alice, bob, a, bobsDisk } = scene
        if (isKnown) await talk(scene)
        const { selfDidHex, session } = scene.b.deps
        // Alice gives up her session with Bob, so her next text opens a new one, which Bob may
        // have stored only in part when he stops.
        await a.deps.sessions.retireSession(selfDidHex, session.deviceId, Date.now())
        const sent = await a.send(bob, 'are you there?')
        const { life, death } = mortal(writes)
        const dying = await start(world, bobsDisk, life)
        if ((await Promise.race([death, dying.hear(sent)])) === undefined) break

        const b = await start(world, bobsDisk)
        // Bob writes before he pulls, so the stored session may move on by a key. If the pull then
        // put back an older copy, 'yes' would be sealed with the key of 'back', and Alice could
        // not open it.
        await a.hear(await b.send(alice, 'back'))
        await b.pullPeer(alice)
        await a.hear(await b.send(alice, 'yes'))
        await b.hear(await a.send(bob, 'good'))
        expect([a.log.merged.slice(-2), b.log.merged.at(-1)]).toEqual([['back', 'yes'], 'good'])
      }
    },
  )
})
