/*
 * Ends a messenger's process at one write after another, or cuts its connection or its disk space,
 * and checks that both sides of the chat still agree after a restart. `doomed` starts a process
 * with a limited number of writes, and `dieEverywhere` raises that number round by round until the
 * work gets through. Each round goes on from the disk that the last one left, so texts and
 * sessions pile up and a loss in one round shows in the later ones.
 */
import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it, vi } from 'vitest'
import { immortal, type Life, mortal } from '../../packages/app-core/src/storage/testing/life.ts'
import {
  aliceAndBob,
  areAll,
  arrive,
  boot,
  comeBack,
  eventually,
  fillDisk,
  handshakes,
  type Messenger,
} from './conversation.ts'
import { createMachine } from './machine.ts'

/**
 * A process that can be told how many writes of one kind it has left. No message passes before its
 * `start`.
 */
async function doomed(net: ServiceNetwork, { disk }: Messenger, kind: string, writes: number) {
  const { life: end, death } = mortal(writes)
  let fate: Life = immortal
  // `fate` is looked up at each call, so `doom` takes effect in a process that is already running.
  // Writes of other kinds go through `read` and do not use up the count.
  const life: Life = {
    read: (make) => fate.read(make),
    write: (what, make) => (what.startsWith(kind) ? fate.write(what, make) : fate.read(make)),
  }
  function doom(): void {
    fate = end
  }
  // Until `start` is called the messages are held back, which lets a test set the count going
  // before the first one comes in.
  const { promise: firstScreen, resolve: start } = Promise.withResolvers<void>()
  const messenger = await boot(net, createMachine({ disk, life }), { firstScreen })
  return { death, messenger, dying: { ...messenger, doom, start } }
}

type Dying = Awaited<ReturnType<typeof doomed>>['dying']

const isAtRest = (messenger: Messenger) =>
  eventually(async () => expect(await messenger.waiting()).toBe(0))

/**
 * Lets the process die before each of its writes in turn, always in the middle of the same work, and
 * start again. Each kind of write is counted by itself: how often the rows are looked at varies.
 */
async function dieEverywhere(
  net: ServiceNetwork,
  first: Messenger,
  kinds: readonly string[],
  work: (dying: Dying, turn: string) => Promise<unknown>,
  check: (messenger: Messenger) => Promise<unknown>,
): Promise<void> {
  let last = first
  await last.stop()
  for (const kind of kinds) {
    // If the work makes two writes of a kind, the rounds with 0 and 1 end in death and the round
    // with 2 gets through, which ends the loop.
    for (let writes = 0, hasDied = true; hasDied; writes++) {
      const { messenger, dying, death } = await doomed(net, last, kind, writes)
      const end = work(dying, `${kind} ${writes}`)
      // When death wins, the work may be left hanging or fail later; the race has already taken
      // charge of its rejection. If the work fails first, the test fails.
      hasDied = await Promise.race([death.then(() => true), end.then(() => false)])
      // With no writes left the process has to die. Otherwise the work makes no write of this
      // kind, and the round would prove nothing.
      expect(hasDied || writes > 0, `dies before ${kind}`).toBe(true)
      await messenger.kill()
      last = await comeBack(net, messenger)
      await check(last)
      // Stopped before the next round, which opens the same disk again.
      await last.stop()
    }
  }
}

it('has each text once and in the same session, wherever the receiving process dies', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  const texts = ['hello']

  await dieEverywhere(
    net,
    bob,
    ['rows', 'dr.session', 'dr.chainn', 'dr.peerseq', 'chat.cursor'],
    async (dying, turn) => {
      // The count begins before the messages do, so the taking in of the very first one is
      // covered. The two texts carry the name of the round, and one that is lost or doubled can be
      // told apart.
      dying.doom()
      for (const text of [`${turn}a`, `${turn}b`]) {
        alice.write(bob.did, text)
        texts.push(text)
      }
      dying.start()
      await arrive(dying, alice, texts)
      await isAtRest(dying)
    },
    async (back) => {
      await arrive(back, alice, texts)
      await isAtRest(back)
    },
  )
  // One handshake for all the rounds: each restart went on with the stored session and did not
  // open a new one.
  expect(handshakes(net)).toBe(1)
}, 300_000)

it('never shows what was refused, though the process dies as it comes', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  const texts = ['hello']
  const block = () => net.state.accounts.get(bob.did)?.blocks.set(alice.did, Date.now())
  block()

  await dieEverywhere(
    net,
    bob,
    ['dr.chainn'],
    async (dying) => {
      // The kind counted here is the one that the refused text must cause; `dieEverywhere` fails
      // if it does not occur.
      dying.doom()
      alice.write(bob.did, 'refused')
      dying.start()
      await dying.caughtUp()
      await isAtRest(dying)
    },
    async (back) => {
      // The block is lifted while Bob's program is down, so the next start is the first to see the
      // store without it. If the refused text had merely been put aside, it would now turn up
      // beside `sorry`.
      await back.stop()
      net.state.accounts.get(bob.did)?.blocks.clear()
      const open = await comeBack(net, back)
      texts.push('sorry')
      alice.write(bob.did, 'sorry')
      await arrive(open, alice, texts)
      await open.caughtUp()
      await isAtRest(open)
      // Looks a second time after everything has come to rest, for a refused text that arrives
      // later than `sorry`.
      await arrive(open, alice, texts)
      // `dieEverywhere` knows `back` and not this second program, which therefore has to be
      // stopped here. The block is then set again for the next round.
      await open.stop()
      block()
    },
  )
}, 300_000)

it('has each text once and in the same session, wherever the sending process dies', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])

  await dieEverywhere(
    net,
    alice,
    ['rows', 'dr.session', 'chat.seq', 'publish'],
    async (dying, turn) => {
      dying.start()
      await dying.caughtUp()
      // Doomed after it has caught up, so the count covers the sending and not the start.
      dying.doom()
      dying.write(bob.did, turn)
      await isAtRest(dying)
    },
    async (back) => {
      await back.retryNow()
      await isAtRest(back)
      // Death may strike before the text is stored or leave it marked as failed. What Bob must
      // have is therefore read from Alice's own rows and not from a fixed list.
      const written = await back.written(bob.did)
      const sent = written.filter(({ status }) => status !== 'failed')
      await arrive(
        bob,
        alice,
        sent.map(({ text }) => text),
      )
    },
  )
  expect(handshakes(net)).toBe(1)
}, 300_000)

it('shows a message as everybody else does, wherever the process dies that changes it', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  const shownBy = ({ messages }: Messenger) => {
    const [{ id, messages: rows }] = messages.snapshot()
    const [{ id: rowId, text, reactions = {} }] = rows
    return { id, rowId, text, emojis: Object.values(reactions).flat() }
  }

  await dieEverywhere(
    net,
    alice,
    ['rows', 'publish'],
    async (dying, turn) => {
      dying.start()
      await dying.caughtUp()
      const { id, rowId, emojis } = shownBy(dying)
      dying.doom()
      await dying.data.actions.edit(id, rowId, turn)
      // Adds the reaction if there is none and takes it back if there is one, so each round makes
      // a change whatever the one before has left.
      await dying.data.actions.react(id, rowId, '👍', emojis.length === 0)
      await dying.data.messages.flushWrites()
    },
    (back) =>
      eventually(async () => {
        const { text, emojis } = shownBy(back)
        // Either outcome of the cut-off work is accepted, so long as Bob shows the same text and
        // reactions.
        expect(shownBy(bob)).toMatchObject({ text, emojis })
      }),
  )
}, 300_000)

it('makes an edit again that the end of the process has cut off, once the relay takes it', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  const [{ id, messages }] = alice.messages.snapshot()
  const silence = net.faults.on({ push: true, account: alice.did }, 'silent')
  alice.data.actions.edit(id, messages[0].id, 'good morning').catch(() => {})
  // One hit means that the edit has gone out and is unanswered, which is the state in which the
  // process must be killed.
  await eventually(async () => expect(silence.hits).toBe(1))
  await alice.kill()
  silence.lift()

  // In place before the restart, so that the first new attempt fails too. Once a hit has been
  // seen, the edit depends on a later attempt.
  const outage = net.faults.on({ push: true, account: alice.did }, 'cut')
  const back = await comeBack(net, alice)
  await eventually(async () => expect(outage.hits).toBeGreaterThan(0))
  outage.lift()
  const shown = () => [back, bob].map((each) => each.messages.snapshot()[0].messages[0].text)
  // It looks again every 20 s.
  await vi.waitFor(() => expect(shown()).toEqual(['good morning', 'good morning']), {
    timeout: 60_000,
  })
}, 120_000)

it('takes a reaction back for good that a full disk had refused', async () => {
  const { net, alice, bob } = await aliceAndBob()
  alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  const [{ id, messages }] = alice.messages.snapshot()
  const react = async (isAdded: boolean) => {
    await alice.data.actions.react(id, messages[0].id, '👍', isAdded)
    await alice.data.messages.flushWrites()
  }
  const { makeRoom } = await fillDisk(alice.data, 'message')
  await react(true)
  await makeRoom()
  // The removal comes once there is room again, though the reaction itself met a full disk. The
  // restart then shows what was really stored.
  await react(false)
  await alice.stop()

  const back = await comeBack(net, alice)
  // A later text as a marker: once Bob has it, what was sent about the reaction before it should
  // have reached him too.
  back.write(bob.did, 'that was all')
  await arrive(bob, alice, ['hello', 'that was all'])
  const reactions = [back, bob].map((each) => each.messages.snapshot()[0].messages[0].reactions)
  expect(reactions).toEqual([undefined, undefined])
})
