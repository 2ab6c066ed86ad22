import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import {
  aliceAndBob,
  areAll,
  arrive,
  boot,
  comeBack,
  eventually,
  handshakes,
} from './conversation.ts'
import { immortal, install, type Life, mortal } from './index.ts'
import type { Messenger } from './messenger.ts'

/** A process that can be told how many writes of one kind it has left. */
async function doomed(net: ServiceNetwork, { desk }: Messenger, kind: string, writes: number) {
  const end = mortal(writes)
  let fate: Life = immortal
  const life: Life = {
    read: (make) => fate.read(make),
    write: (what, make) => (what.startsWith(kind) ? fate.write(what, make) : fate.read(make)),
  }
  function doom(): void {
    fate = end.life
  }
  return { ...end, doom, messenger: await boot(install(net, { ...desk, life })) }
}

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
  work: (messenger: Messenger, doom: () => void, turn: string) => Promise<unknown>,
  check: (messenger: Messenger) => Promise<unknown>,
): Promise<void> {
  let last = first
  await last.close()
  for (const kind of kinds) {
    for (let writes = 0, hasDied = true; hasDied; writes++) {
      const { messenger, doom, death, kill } = await doomed(net, last, kind, writes)
      const end = work(messenger, doom, `${kind} ${writes}`)
      hasDied = await Promise.race([death.then(() => true), end.then(() => false)])
      expect(hasDied || writes > 0, `dies before ${kind}`).toBe(true)
      kill()
      await messenger.kill()
      last = await comeBack(net, messenger)
      await check(last)
      await last.close()
    }
  }
}

it('has each text once and in the same session, wherever the receiving process dies', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  const texts = ['hello']

  await dieEverywhere(
    net,
    bob,
    ['rows', 'dr.session', 'dr.chainn', 'dr.peerseq', 'chat.cursor'],
    async (dying, doom, turn) => {
      doom()
      for (const text of [`${turn}a`, `${turn}b`]) {
        await alice.write(bob.did, text)
        texts.push(text)
      }
      await dying.start()
      await arrive(dying, alice, texts)
      await isAtRest(dying)
    },
    async (back) => {
      await arrive(back, alice, texts)
      await isAtRest(back)
    },
  )
  expect(handshakes(net)).toBe(1)
}, 120_000)

it('has each text once and in the same session, wherever the sending process dies', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])

  await dieEverywhere(
    net,
    alice,
    ['rows', 'dr.session', 'chat.seq', 'publish'],
    async (dying, doom, turn) => {
      await dying.start()
      await dying.caughtUp()
      doom()
      await dying.write(bob.did, turn)
      await isAtRest(dying)
    },
    async (back) => {
      await isAtRest(back)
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
}, 120_000)
