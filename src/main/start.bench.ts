/*
 * Measures how long the program takes to start and how much memory it holds at rest, each beside a
 * floor taken from the bare engine. Both are measured signed out and again with a large account,
 * in the same home, so the order of the steps matters. Each pair of figure and floor becomes a row
 * with its target.
 */
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startServiceNetwork } from '@quorl/dev-network'
import type { Page } from 'playwright-core'
import { openDesk, signIn } from '../../test/program/desk.ts'
import { fillAccount } from '../../test/program/profile.ts'
import type { BenchRow } from '../../tools/bench/compare.ts'
import { memoryOf } from '../../tools/bench/memory.ts'
import { type Started, startBareEngine, timeStarts } from '../shell/testing/starts.ts'

/** Until what runs once after a start has run, and its garbage is collected. */
const REST_MS = 30_000

/** Notes the frame that first shows a conversation. */
const MARK_LIST = `
;new MutationObserver((_, observer) => {
  if (!document.querySelector('.conversation-row')) return
  observer.disconnect()
  requestAnimationFrame(() => setTimeout(() => performance.mark('list')))
}).observe(document, { childList: true, subtree: true })`

/**
 * Gives the mark as time since the epoch, since a mark alone counts from the page's own beginning.
 * An origin of 1,700,000,000,000 and a mark at 850 give 1,700,000,000,850, which can be set
 * against a start noted in another process.
 */
async function listedAt(page: Page): Promise<number> {
  await page.waitForFunction(() => performance.getEntriesByName('list').length > 0)
  return page.evaluate(
    () => performance.timeOrigin + performance.getEntriesByName('list')[0].startTime,
  )
}

async function restingMemory({ pid, page, quit }: Started): Promise<number> {
  await wait(REST_MS)
  const memory = memoryOf(pid)
  await page() // which uses up its port, so that the next start isn't taken for it
  await quit()
  return memory
}

/** The whole program, beside what it cannot do without: the engine with a page, and Node. */
export default async function start(): Promise<BenchRow[]> {
  // Filled from the front, so what was opened last is closed first.
  const closers: (() => unknown)[] = []
  const net = await startServiceNetwork()
  const desk = await openDesk(net, (close) => closers.unshift(close))
  const { desktop } = desk
  // Must be in place before the first start. The semicolon at its head keeps it apart from the
  // last statement of the page's script. The timeout inside the animation frame puts the mark
  // after that frame's drawing work, since frame callbacks run before the paint.
  appendFileSync(join(desktop.folder, 'page.js'), MARK_LIST)
  const idle = join(desktop.home, 'idle')
  mkdirSync(idle)
  // The timer does nothing but keep Node alive, so that its memory can be read.
  writeFileSync(join(idle, 'main.mjs'), 'setInterval(() => {}, 1e6)')

  const services = { QUORL_SERVICES_FILE: join(desktop.home, 'services.json') }
  const program = { start: (): Started => desktop.start([], services) }
  const bare = { start: () => startBareEngine(desktop) }

  /** One after the other: side by side, each would be charged only half of the engine's code. */
  async function memoryAtRest(): Promise<Pick<BenchRow, 'figure' | 'floor' | 'unit' | 'target'>> {
    const figure = await restingMemory(program.start())
    const node = desktop.launch(idle)
    // The left side is awaited first, so Node has rested just as long by the time it is read. With
    // 200 MiB for the engine and 40 for Node, the floor is 240.
    const floor = (await restingMemory(bare.start())) + memoryOf(node.pid ?? 0)
    node.kill()
    return { figure, floor, unit: 'MiB', target: 1.25 }
  }

  // Has to come before the sign-in below, which changes the home that all later starts use.
  const [signedOut, firstFloor] = await timeStarts(program, bare)
  const signedOutMemory = await memoryAtRest()

  const account = net.phone.createAccount()
  const first = await desk.start()
  await signIn(net, account, first.page)
  await first.page.getByRole('textbox', { name: '搜索' }).waitFor()
  // The program is gone before its profile is filled from outside, so the two don't write to it at
  // once.
  await first.program.quit()
  await fillAccount(desktop, account.did)
  // The first two series start the same program: one takes the default moment, the other waits
  // until the list is drawn. Both are set against the one new floor.
  const [painted, listed, floor] = await timeStarts(
    program,
    { ...program, drawnAt: listedAt },
    bare,
  )
  const largeMemory = await memoryAtRest()

  // The network goes last, after everything that was opened against it.
  for (const close of [...closers, net.close]) await close()

  const large = '200 conversations and 200,000 messages'
  return [
    {
      measured: 'program: start to the first paint, beside the bare engine',
      noticed: 'the start',
      figure: signedOut,
      floor: firstFloor,
      target: 1.5,
    },
    {
      measured: `program: the same with ${large}`,
      noticed: 'the start',
      figure: painted,
      floor,
      target: 1.5,
    },
    {
      measured: 'program: start until these conversations are drawn, beside the bare engine',
      noticed: 'the start',
      figure: listed,
      floor,
      target: 1.5,
    },
    {
      measured: 'program: memory at rest, beside the empty engine and Node',
      noticed: 'memory',
      ...signedOutMemory,
    },
    {
      measured: `program: the same with ${large}, connected`,
      noticed: 'memory',
      ...largeMemory,
    },
  ]
}
