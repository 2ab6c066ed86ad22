import { once } from 'node:events'
import { join } from 'node:path'
import { type BenchRow, median } from '../../tools/bench/compare.ts'
import { drivePage, paintedAt } from '../../tools/desktop/drive-page.ts'
import { ENGINE } from './engine/index.ts'
import { createDesktop } from './testing/desktop.ts'

const ROUNDS = 7
const PAGE = '<p>page</p>'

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
    const start = Date.now()
    const engine = desktop.run(ENGINE, {
      args: [
        `--user-data-dir=${profile}`,
        '--remote-debugging-port=0',
        '--no-first-run',
        `--app=data:text/html,${PAGE}`,
      ],
    })
    const painted = await paintedAt(await drivePage(profile))
    engine.kill()
    await once(engine, 'exit')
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
