import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { type BenchRow, median } from '../../tools/bench/compare.ts'
import { ENGINE } from './engine/index.ts'
import { createDesktop } from './testing/desktop.ts'

const ROUNDS = 7
const PAGE = '<p>page</p>'

/** By the page's own clock, which counts from the same time as ours. */
const paintedAt = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const paints = () => performance.getEntriesByType('paint')
    while (paints().length === 0) await new Promise((resolve) => setTimeout(resolve, 10))
    return performance.timeOrigin + paints()[0].startTime
  })

export default async function firstPaint(): Promise<BenchRow[]> {
  const closers: (() => void)[] = []
  const desktop = await createDesktop((close) => closers.unshift(close))

  async function program(): Promise<number> {
    const start = Date.now()
    const { run, page, child, exited } = await desktop.start()
    await run(({ open }, body) => open(body).then(({ window }) => window.show()), PAGE)
    const painted = await paintedAt(await page())
    child.kill('SIGTERM')
    await exited
    return painted - start
  }

  async function bareEngine(): Promise<number> {
    const profile = join(desktop.home, 'bare')
    const port = join(profile, 'DevToolsActivePort')
    const start = Date.now()
    const engine = desktop.run(ENGINE, {
      args: [
        `--user-data-dir=${profile}`,
        '--remote-debugging-port=0',
        '--no-first-run',
        `--app=data:text/html,${PAGE}`,
      ],
    })
    while (!existsSync(port)) await wait(10)
    const address = `http://127.0.0.1:${readFileSync(port, 'utf8').split('\n')[0]}`
    const browser = await chromium.connectOverCDP(address)
    const painted = await paintedAt(browser.contexts()[0].pages()[0])
    engine.kill()
    await once(engine, 'exit')
    rmSync(port)
    return painted - start
  }

  const times: [program: number, bare: number][] = []
  // The first start of each fills the caches.
  for (let round = 0; round <= ROUNDS; round++) times.push([await program(), await bareEngine()])
  for (const close of closers) close()
  const [figure, floor] = [0, 1].map((side) => median(times.slice(1).map((pair) => pair[side])))

  return [
    {
      measured: 'program start to first paint of a page, beside the bare engine',
      noticed: 'how soon the window is there',
      figure,
      floor,
      target: 1.3,
    },
  ]
}
