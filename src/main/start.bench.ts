import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type BenchRow, median } from '../../tools/bench/compare.ts'
import { memoryOf } from '../../tools/bench/memory.ts'
import { drivePage, paintedAt } from '../../tools/desktop/drive-page.ts'
import { createDesktop } from './testing/desktop.ts'

const ROUNDS = 7
/** Until what runs once after a start has run. */
const REST_MS = 5000

const ENGINE = '/usr/lib/chromium/chromium'
const ENGINE_SWITCHES = ['--no-first-run', '--remote-debugging-port=0']

interface Started {
  /** From the start to the first paint, in milliseconds. */
  readonly painted: number
  readonly pids: readonly number[]
  end(): Promise<unknown>
}

/** The whole program, beside what it cannot do without: the engine with a page, and Node. */
export default async function start(): Promise<BenchRow[]> {
  const closers: (() => void)[] = []
  const desktop = await createDesktop((close) => closers.unshift(close))
  const idle = join(desktop.home, 'idle')
  mkdirSync(idle)
  writeFileSync(join(idle, 'main.mjs'), 'setInterval(() => {}, 1e6)')

  async function program(): Promise<Started> {
    const start = Date.now()
    const { pid, page: drive, quit } = desktop.start(['--no-tray'])
    const page = await drive()
    await page.waitForSelector('text=Quorl')
    return { painted: (await paintedAt(page)) - start, pids: [pid], end: quit }
  }

  async function bare(): Promise<Started> {
    const profile = join(desktop.home, 'bare')
    const start = Date.now()
    const args = [
      `--user-data-dir=${profile}`,
      ...ENGINE_SWITCHES,
      '--app=data:text/html,<p>page</p>',
    ]
    const engine = desktop.run(ENGINE, { args })
    const painted = (await paintedAt(await drivePage(profile))) - start
    const children = [engine, desktop.launch(idle)]
    return {
      painted,
      pids: children.map(({ pid = 0 }) => pid),
      end: () =>
        Promise.all(
          children.map((child) => {
            child.kill()
            return once(child, 'exit')
          }),
        ),
    }
  }

  const sides = [program, bare]
  const times: number[][] = [[], []]
  // The first start of each fills the caches.
  for (let round = 0; round <= ROUNDS; round++) {
    for (const [side, open] of sides.entries()) {
      const { painted, end } = await open()
      if (round > 0) times[side].push(painted)
      await end()
    }
  }
  // Both at once, so that what they share with each other counts half for each.
  const running = [await program(), await bare()]
  await wait(REST_MS)
  const memory = running.map(({ pids }) => pids.reduce((mib, pid) => mib + memoryOf(pid), 0))
  await Promise.all(running.map(({ end }) => end()))
  for (const close of closers) close()

  return [
    {
      measured: 'program: start to the first paint, beside the bare engine',
      noticed: 'how soon the login page is there',
      figure: median(times[0]),
      floor: median(times[1]),
      target: 1.5,
    },
    {
      measured: 'program: memory at rest, beside the empty engine and Node',
      noticed: 'what is left for other programs',
      figure: memory[0],
      floor: memory[1],
      unit: 'MiB',
      target: 1.25,
    },
  ]
}
