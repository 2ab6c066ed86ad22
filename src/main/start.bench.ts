import { once } from 'node:events'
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

interface Start {
  readonly ms: number
  readonly mib: number
}

/** The whole program, and what nobody can do without: the engine with an empty page, and Node. */
export default async function start(): Promise<BenchRow[]> {
  const closers: (() => void)[] = []
  const desktop = await createDesktop((close) => closers.unshift(close))

  async function program(rest: number): Promise<Start> {
    const start = Date.now()
    const running = desktop.start(['--no-tray'])
    const page = await running.page()
    await page.waitForSelector('text=Quorl')
    const ms = (await paintedAt(page)) - start
    await wait(rest)
    const mib = memoryOf(running.pid)
    await running.quit()
    return { ms, mib }
  }

  async function bare(rest: number): Promise<Start> {
    const profile = join(desktop.home, 'bare')
    const start = Date.now()
    const engine = desktop.run(ENGINE, {
      args: [
        `--user-data-dir=${profile}`,
        '--remote-debugging-port=0',
        '--no-first-run',
        '--app=data:text/html,<p>page</p>',
      ],
    })
    const ms = (await paintedAt(await drivePage(profile))) - start
    const node = desktop.run(process.execPath, { args: ['-e', 'setInterval(() => {}, 1e6)'] })
    await wait(rest)
    const mib = memoryOf(engine.pid ?? 0) + memoryOf(node.pid ?? 0)
    for (const child of [engine, node]) {
      child.kill()
      await once(child, 'exit')
    }
    return { ms, mib }
  }

  const [figures, floors]: [Start[], Start[]] = [[], []]
  // The first start of each fills the caches.
  for (let round = 0; round <= ROUNDS; round++) {
    const rest = round === ROUNDS ? REST_MS : 0
    figures.push(await program(rest))
    floors.push(await bare(rest))
  }
  for (const close of closers) close()
  const painted = (starts: readonly Start[]) => median(starts.slice(1).map(({ ms }) => ms))

  return [
    {
      measured: 'program: start to the first paint, beside the bare engine',
      noticed: 'how soon the login page is there',
      figure: painted(figures),
      floor: painted(floors),
      target: 1.5,
    },
    {
      measured: 'program: memory at rest, beside the empty engine and Node',
      noticed: 'what is left for other programs',
      figure: figures[ROUNDS].mib,
      floor: floors[ROUNDS].mib,
      unit: 'MiB',
      target: 1.25,
    },
  ]
}
