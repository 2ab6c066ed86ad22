import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, it } from 'vitest'
import { aliceAndBob, areAll, arrive, boot, comeBack, eventually } from './conversation.ts'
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

const hellos = ({ state }: ServiceNetwork): number =>
  [...state.logs.values()]
    .flatMap(({ rows }) => rows)
    .filter(({ json }) => json.messageType === 'MESSAGE_TYPE_HELLO').length

const isAtRest = (messenger: Messenger) =>
  eventually(async () => expect(await messenger.waiting()).toBe(0))

/**
 * Lets the process die before each of its writes in turn, always in the middle of the same work, and
 * start again.
 */
async function dieEverywhere(
  net: ServiceNetwork,
  first: Messenger,
  work: (messenger: Messenger, turn: number) => Promise<unknown>,
  check: (messenger: Messenger) => Promise<unknown>,
): Promise<void> {
  let last = first
  await last.close()
  for (let writes = 0, isOver = false; !isOver; writes++) {
    const { messenger, doom } = await doomed(net, last)
    const death = doom(writes)
    const end = work(messenger, writes).then(() => 'the end')
    const killedBefore = await Promise.race([death, end])
    isOver = killedBefore === 'the end'
    await messenger.kill()
    last = await comeBack(net, messenger)
    await check(last)
    await last.close()
  }
}

it('has each text once and in the same session, wherever the receiving process dies', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  const handshakes = hellos(net)
  const texts = ['hello']

  await dieEverywhere(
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
  expect(hellos(net)).toBe(handshakes)
}, 120_000)

it('has each text once and in the same session, wherever the sending process dies', async () => {
  const { net, alice, bob } = await aliceAndBob()
  await alice.write(bob.did, 'hello')
  await areAll(alice, bob, 'delivered', ['hello'])
  const handshakes = hellos(net)

  await dieEverywhere(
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
  expect(hellos(net)).toBe(handshakes)
}, 120_000)
