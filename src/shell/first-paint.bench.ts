import type { BenchRow } from '../../tools/bench/compare.ts'
import { createDesktop } from './testing/desktop.ts'
import { type Started, startBareEngine, timeStarts } from './testing/starts.ts'

export default async function firstPaint(): Promise<BenchRow[]> {
  const closers: (() => void)[] = []
  const desktop = await createDesktop((close) => closers.unshift(close))

  async function startProgram(): Promise<Started> {
    const { run, page, child, exited } = await desktop.start()
    await run(({ open }) => open('<p>page</p>').then(({ window }) => window.show()))
    const quit = () => {
      child.kill('SIGTERM')
      return exited
    }
    return { pid: child.pid ?? 0, page, quit }
  }

  const [figure, floor] = await timeStarts(
    { start: startProgram },
    { start: () => startBareEngine(desktop) },
  )
  for (const close of closers) close()

  return [
    {
      measured: 'shell: start to the first paint of a line of text, beside the bare engine',
      noticed: 'the start',
      figure,
      floor,
      target: 1.3,
    },
  ]
}
