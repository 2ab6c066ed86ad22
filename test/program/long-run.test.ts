import { setTimeout as wait } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import type { Desk, Running } from './desk.ts'
import type { Line } from './screen.ts'
import { aliceAndBob } from './two-people.ts'

/** The long form: `QUORL_LONG_RUN_MINUTES=60 npm test -- long-run`. */
const DURATION_MS = Number(process.env.QUORL_LONG_RUN_MINUTES ?? 2) * 60_000

/** A text that was entered this shortly before a kill may be gone, or come back as failed. */
const UNSAVED_MS = 1_000

const SETTLING = { timeout: 120_000, interval: 500 }

const upTo = (most: number): number => Math.floor(Math.random() * most)

function createWriter(name: string, desk: Desk, first: Running) {
  let running = first
  const written: { text: string; at: number; isCertain: boolean }[] = []

  async function start(): Promise<void> {
    running = await desk.start()
    await running.openChat()
  }

  /** Without what has failed, which counts as never written. */
  const lines = async () => (await running.lines()).filter(([, state]) => state !== 'failed')

  return {
    written,
    lines,
    memory: () => running.memoryInUse(),

    async write(): Promise<void> {
      const text = `${name} ${written.length}`
      await running.write(text)
      written.push({ text, at: performance.now(), isCertain: true })
    },

    async killAndStart(): Promise<void> {
      const since = performance.now() - UNSAVED_MS
      await running.kill()
      for (const entry of written) entry.isCertain &&= entry.at < since
      await start()
    },

    /** All that its database holds. */
    async historyAfterRestart(): Promise<Line[]> {
      expect(await running.program.quit()).toBe(0)
      await start()
      await running.scrollBackTo('hello', SETTLING.timeout)
      return lines()
    },
  }
}

it('ends with equal histories, whatever was killed on the way', {
  timeout: DURATION_MS + 600_000,
}, async () => {
  const people = await aliceAndBob(onTestFinished)
  await Promise.all([people.alice.openChat(), people.bob.openChat()])
  const alice = createWriter('alice', people.alice.desk, people.alice)
  const bob = createWriter('bob', people.bob.desk, people.bob)
  const [relay] = people.net.relays
  const start = performance.now()
  const progress = () => (performance.now() - start) / DURATION_MS
  const struck = { kills: 0, outages: 0 }

  /** A kill comes right behind a text, while that is on its way. */
  async function talk(writer: typeof alice, killedUntil: number): Promise<void> {
    let nextKill = performance.now() + (upTo(DURATION_MS * killedUntil * 0.5) % 30_000)
    while (progress() < 1) {
      for (let burst = 1 + upTo(3); burst > 0; burst--) await writer.write()
      if (performance.now() > nextKill && progress() < killedUntil) {
        await wait(upTo(60))
        await writer.killAndStart()
        struck.kills++
        nextKill = performance.now() + upTo(60_000)
      }
      await wait(upTo(4_000))
    }
  }

  async function disturbRelay(): Promise<void> {
    await wait(upTo(30_000))
    while (progress() < 0.9) {
      await relay.stop()
      await wait(upTo(10_000))
      await relay.restart()
      struck.outages++
      await wait(Math.min(upTo(90_000), (1 - progress()) * DURATION_MS))
    }
  }

  // Bob's program lives through the second half, so that a leak has time to show.
  const memoryAtFirst = wait(DURATION_MS * 0.7).then(bob.memory)
  await Promise.all([talk(alice, 1), talk(bob, 0.5), disturbRelay()])
  const memory = { first: await memoryAtFirst, last: await bob.memory() }

  const open = async () =>
    [...(await alice.lines()), ...(await bob.lines())].filter(
      ([text, state]) => text !== 'hello' && state !== 'theirs' && state !== 'read',
    )
  // A last word takes along whatever still waits, and its receipt covers all before it.
  await Promise.all([alice.write(), bob.write()])
  await expect.poll(open, SETTLING).toEqual([])

  const histories = await Promise.all([alice.historyAfterRestart(), bob.historyAfterRestart()])
  const [atAlice, atBob] = histories.map((lines) => lines.map(([text]) => text))
  console.info({ texts: atAlice.length, ...struck, memory })
  expect(Math.min(struck.kills, struck.outages)).toBeGreaterThan(0)
  for (const { written } of [alice, bob]) {
    const all = new Set(written.map(({ text }) => text))
    const [shown, shownToBob] = [atAlice, atBob].map((texts) => texts.filter((t) => all.has(t)))
    const due = written.filter(({ text, isCertain }) => isCertain || shown.includes(text))
    expect(shown).toEqual(due.map(({ text }) => text))
    expect(shownToBob).toEqual(shown)
  }
  // Where texts of the two have crossed, each sees the own one where it was written.
  expect(atBob.toSorted()).toEqual(atAlice.toSorted())
  expect(memory.last).toBeLessThan(memory.first * 1.25)
})
