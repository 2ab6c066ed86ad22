import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { median } from '../../../tools/bench/compare.ts'
import { drivePage, paintedAt } from '../../../tools/desktop/drive-page.ts'
import type { Launcher } from '../../../tools/desktop/launch.ts'
import { ENGINE, QUIET } from '../engine/launch.ts'

const ROUNDS = 7
/** Driving a page slows its start, so it is left alone this long and then asked when it drew. */
const UNDISTURBED_MS = 2000

/** Something with a window that has just been started. */
export interface Started {
  readonly pid: number
  page(): Promise<Page>
  quit(): Promise<unknown>
}

export interface Start {
  start(): Started | Promise<Started>
  /** When it was there, by the clock of `Date`. Its first paint, unless said otherwise. */
  drawnAt?(page: Page): Promise<number>
}

/** The floor of every start: the engine alone with a line of text, spared what the program spares it. */
export function startBareEngine({ home, run }: Launcher): Started {
  const profile = join(home, 'bare')
  const own = [`--user-data-dir=${profile}`, '--remote-debugging-port=0', '--window-size=1280,832']
  const engine = run(ENGINE, { args: [...own, ...QUIET, '--app=data:text/html,<p>page</p>'] })
  const exited = once(engine, 'exit')
  return {
    pid: engine.pid ?? 0,
    page: () => drivePage(profile),
    quit() {
      engine.kill()
      return exited
    },
  }
}

/** The median of each, in milliseconds. They take turns, after a round that fills the caches. */
export async function timeStarts(...starts: Start[]): Promise<number[]> {
  const times = starts.map((): number[] => [])
  for (let round = 0; round <= ROUNDS; round++) {
    for (const [side, { start, drawnAt = paintedAt }] of starts.entries()) {
      const begun = Date.now()
      const { page, quit } = await start()
      await wait(UNDISTURBED_MS)
      const drawn = await drawnAt(await page())
      if (round > 0) times[side].push(drawn - begun)
      await quit()
    }
  }
  return times.map(median)
}
