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

/** Messages are kept in the rows of the database, in sessions and in counters. */
const isOfMessages = (what: string): boolean => /^(rows|publish|dr\.|chat\.)/.test(what)

/** A process that is told how many writes it has left once it is up. */
async function doomed(net: ServiceNetwork, { desk }: Messenger) {
  let fate: Life = immortal
  const life: Life = {
    read: (make) => fate.read(make),
    write: (what, make) => (isOfMessages(what) ? fate.write(what, make) : fate.read(make)),
  }
  const messenger = await boot(install(net, { ...desk, life }))
  return {
    messenger,
    doom(writes: number): Promise<string> {
      const { life: next, death } = mortal(writes)
      fate = next
      return death
    },
  }
}

const isAtRest = (messenger: Messenger) =>
  eventually(async () => expect(await messenger.waiting()).toBe(0))

/**
 * Lets the process die before each of its writes in turn, always in the middle of the same work, and
 * start again. Answers the kinds of these writes.
 */
async function dieEverywhere(
  net: ServiceNetwork,
  first: Messenger,
  work: (messenger: Messenger, turn: number) => Promise<unknown>,
  check: (messenger: Messenger) => Promise<unknown>,
): Promise<string> {
  const deaths: string[] = []
  let last = first
  await last.close()
  for (let writes = 0, isOver = false; !isOver; writes++) {
    const { messenger, doom } = await doomed(net, last)
    const death = doom(writes)
    const end = work(messenger, writes).then(() => 'the end')
    const killedBefore = await Promise.race([death, end])
    isOver = killedBefore === 'the end'
    deaths.push(killedBefore.split('.v1.')[0])
    await messenger.kill()
    last = await comeBack(net, messenger)
    await check(last)
    await last.close()
  }
  return deaths.join(' ')
}

it('has each text once and in the same session, wherever the receiving process dies', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  const texts = ['hello']

  const deaths = await dieEverywhere(
    net,
    bob,
    async (dying, turn) => {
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
  // Journal, session, progress; then the cursor, and the rows of the timeline.
  expect(deaths).toMatch(/rows .*dr\.session .*dr\.chainn .*chat\.cursor .*rows/)
  expect(handshakes(net)).toBe(1)
}, 120_000)

it('has each text once and in the same session, wherever the sending process dies', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])

  const deaths = await dieEverywhere(
    net,
    alice,
    async (dying, turn) => {
      await dying.start()
      await dying.write(bob.did, `${turn}`)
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
  // The text, session, number, the number on the text; and before the answer is written down.
  expect(deaths).toMatch(/rows .*dr\.session .*chat\.seq .*rows .*publish .*rows/)
  expect(handshakes(net)).toBe(1)
}, 120_000)
