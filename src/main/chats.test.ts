/*
 * Runs whole programs against a local service network and follows texts from one to the other.
 * `aliceAndBob` signs in two of them and lets one say hello; the tests then read conversations as
 * rows of sender, text and status, and change what the network, the window or the clock does.
 * Delivery takes its time, so expectations about the other side are repeated until they hold. The
 * network is new for each test.
 */
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { ChatThreadHandle, ThreadCommand } from '../bridge/index.ts'
import { DEADLINE, type Desk, startDesk } from './testing/headless.ts'

let net: ServiceNetwork

beforeEach(async () => {
  net = await startServiceNetwork({ now: () => Date.now() }) // a test may let time pass
  onTestFinished(net.close)
})

const eventually = (check: () => Promise<void>) => vi.waitFor(check, DEADLINE)

async function listOf({ conversations }: Desk) {
  const answer = await conversations.getSnapshot()
  const list = answer.ok ? answer.value.data.conversations : undefined
  // Throws while the list is still loading, which lets callers wrapped in `waitFor` simply try
  // again.
  if (list?.status !== 'ready') throw new Error('there is no list')
  return list.value
}

async function signedIn() {
  const phone = net.phone.createAccount()
  const desk = await startDesk(net)
  await desk.signIn(phone)
  // Signing in returns before the list is there, and the helpers below need it.
  await vi.waitFor(() => listOf(desk))
  return { desk, did: phone.did }
}

/** What the list shows of the only conversation. */
async function entryOf(desk: Desk) {
  const [entry] = await listOf(desk)
  if (entry) return entry
  throw new Error('there is no conversation')
}

async function openOnly(desk: Desk): Promise<ChatThreadHandle> {
  // The conversation exists on this side only once the peer's first text has arrived, hence the
  // wait.
  const { id } = await vi.waitFor(() => entryOf(desk), DEADLINE)
  return desk.open(id)
}

async function dataOf(thread: ChatThreadHandle) {
  const answer = await thread.getSnapshot()
  if (!answer.ok) throw new Error(answer.error.code)
  return answer.value.data
}

async function linesOf(thread: ChatThreadHandle) {
  const { messages } = await dataOf(thread)
  const rows = messages.status === 'ready' ? messages.value : []
  // A row reads like `['me', 'hello', 'delivered']`. Rows from the peer carry null as their
  // status, and a body other than text shows its kind.
  return rows.map(({ body, fromMe, status }) => [
    fromMe ? 'me' : 'peer',
    body.kind === 'text' ? body.text : body.kind,
    status,
  ])
}

/**
 * Each command gets a number of its own by default. A test that passes an id itself can repeat a
 * request on purpose.
 */
let requests = 0
const command = (thread: ChatThreadHandle, command: ThreadCommand, requestId = `${requests++}`) =>
  thread.execute({ requestId, command })

async function write(thread: ChatThreadHandle, text: string) {
  // The text has to be in the composer before it is submitted; only the answer to the submission
  // is returned.
  await command(thread, { action: 'set-text', text })
  return command(thread, { action: 'submit-composer' })
}

/** Two people who have just said hello to each other, with their conversation on the screen. */
async function aliceAndBob() {
  const [alice, bob] = [await signedIn(), await signedIn()]
  // Only Alice adds the conversation. Bob's appears by itself through her text.
  const id = alice.desk.core().messages.addConversation(bob.did)
  const chat = await alice.desk.open(id)
  await write(chat, 'hello')
  const bobsChat = await openOnly(bob.desk)
  return { alice: { ...alice, chat }, bob: { ...bob, chat: bobsChat } }
}

/**
 * Makes the chat the visible one, which counts its messages as read while the window is in front.
 */
const look = async ({ desk, chat }: { desk: Desk; chat: ChatThreadHandle }) =>
  desk.messages.setVisibleConversation(chat.scope.conversationId, desk.session())

it('exchanges texts until they are read, and has it all again after a restart', async () => {
  const { alice, bob } = await aliceAndBob()
  await eventually(async () =>
    expect(await linesOf(alice.chat)).toEqual([['me', 'hello', 'delivered']]),
  )
  expect(await entryOf(bob.desk)).toMatchObject({ unread: 1, preview: { text: 'hello' } })
  // Bob's look is what later turns Alice's row from `delivered` into `read`.
  await look(bob)
  await write(bob.chat, 'hi')
  await eventually(async () => {
    expect(await linesOf(alice.chat)).toEqual([
      ['me', 'hello', 'read'],
      ['peer', 'hi', null],
    ])
    expect(await linesOf(bob.chat)).toEqual([
      ['peer', 'hello', null],
      ['me', 'hi', 'delivered'],
    ])
  })
  // The device keys that the network holds for both accounts. Equal lists before and after show
  // that a restart goes on with the saved device and registers no further one.
  const devices = () =>
    [alice, bob].map(({ did }) => [...(net.state.accounts.get(did)?.devices.keys() ?? [])])
  const before = devices()

  for (const { desk, chat } of [alice, bob]) {
    // Taken before the stop, since the restarted program has to show exactly the same rows and
    // list entry from its profile.
    const seen = [await linesOf(chat), await entryOf(desk)]
    await desk.stop()
    const again = await startDesk(net, desk.profile)
    const thread = await openOnly(again)
    expect([await linesOf(thread), await entryOf(again)]).toEqual(seen)
  }
  expect(devices()).toEqual(before)
}, 60_000)

it('counts a message as read only once the user can have seen it', async () => {
  const { alice, bob } = await aliceAndBob()
  await look(bob)
  await eventually(async () => expect(await linesOf(alice.chat)).toEqual([['me', 'hello', 'read']]))

  // The chat stays the visible one, but the window is turned away: the text is delivered and stays
  // unread until the window is back.
  bob.desk.window.turn(false)
  await write(alice.chat, 'are you there?')
  await eventually(async () => {
    expect(await entryOf(bob.desk)).toMatchObject({ unread: 1 })
    expect((await linesOf(alice.chat))[1]).toEqual(['me', 'are you there?', 'delivered'])
  })
  bob.desk.window.turn(true)
  expect(await entryOf(bob.desk)).toMatchObject({ unread: 0 })
  await eventually(async () =>
    expect((await linesOf(alice.chat))[1]).toEqual(['me', 'are you there?', 'read']),
  )
}, 60_000)

it('keeps what is written without a relay, and brings it once', async () => {
  const { alice, bob } = await aliceAndBob()
  await eventually(async () =>
    expect(await linesOf(alice.chat)).toEqual([['me', 'hello', 'delivered']]),
  )
  const [relay] = net.relays
  await relay.stop()
  await write(alice.chat, 'from alice')
  await write(bob.chat, 'from bob')
  await relay.restart()
  await eventually(async () => {
    for (const { chat } of [alice, bob]) {
      const lines = await linesOf(chat)
      // Sorted, because either text may come first once the relay is back. Comparing the full list
      // also shows that nothing arrived twice.
      expect(lines.map(([, text]) => text).sort()).toEqual(['from alice', 'from bob', 'hello'])
      expect(lines.map(([, , status]) => status)).not.toContain('sending')
    }
  })
}, 60_000)

it('says so when a text never gets away, and sends it when it is asked to', async () => {
  const { alice, bob } = await aliceAndBob()
  const [relay] = net.relays
  await relay.stop()
  // The clock is faked but still moves along with real time, so that network traffic in between
  // can proceed.
  vi.useFakeTimers({ shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  await write(alice.chat, 'anybody?')
  const status = async () => (await linesOf(alice.chat))[1][2]
  const start = Date.now()
  // Goes forward a second at a time until the program gives up. `Date.now` is faked as well, so
  // the 380 seconds below are simulated ones.
  while ((await status()) === 'sending') await vi.advanceTimersByTimeAsync(1000)
  expect(await status()).toBe('failed')
  expect(Date.now() - start).toBeGreaterThan(380_000)
  // From here on real connections have to come back, so the clock must be real again.
  vi.useRealTimers()

  await relay.restart()
  for (const { desk } of [alice, bob]) {
    desk.window.turn(false)
    desk.window.turn(true) // whoever comes back to the program is connected again at once
  }
  const { messages } = await dataOf(alice.chat)
  // The row of the failed text is the second one, behind `hello`. Its id names the message to send
  // again.
  const [, { id }] = messages.status === 'ready' ? messages.value : []
  await command(alice.chat, { action: 'retry-message', messageId: id })
  await eventually(async () => {
    expect((await linesOf(bob.chat)).map(([, text]) => text)).toEqual(['hello', 'anybody?'])
    expect(await status()).toBe('delivered')
  })
}, 60_000)

// The family is one visible character but eleven UTF-16 units: four people of two units each and
// three joiners. The middle row therefore holds 220,000 units and still passes, as the limit
// counts what a reader sees.
it.each([
  ['blanks', '  \n ', 'ERR_EMPTY_TEXT'],
  ['20,000 characters', '👩‍👩‍👧‍👦'.repeat(20_000), undefined],
  ['one more', '👩‍👩‍👧‍👦'.repeat(20_001), 'ERR_MESSAGE_TOO_LONG'],
])('sends what is a text: %s', async (_, text, code) => {
  const { desk } = await signedIn()
  // No account was created for this peer; the row has to appear without one.
  const chat = await desk.open(desk.core().messages.addConversation(`did:vq:${'b'.repeat(32)}`))
  await command(chat, { action: 'set-text', text })
  const submit = () => command(chat, { action: 'submit-composer' }, 'the same')
  expect(await submit()).toMatchObject(code ? { error: { code } } : { ok: true })
  expect(await linesOf(chat)).toHaveLength(code ? 0 : 1)
  const { composer } = await dataOf(chat)
  // A refused text stays in the composer, so that the user can correct it; an accepted one leaves
  // it empty.
  expect(composer.text).toBe(code ? text : '')
  if (!code) {
    // The composer now holds something new, yet a submission under the same id is answered as
    // before and adds no second row.
    await command(chat, { action: 'set-text', text: 'next' })
    expect(await submit()).toMatchObject({ ok: true })
    expect(await linesOf(chat)).toHaveLength(1)
  }
})
