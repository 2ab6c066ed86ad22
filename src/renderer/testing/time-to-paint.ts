import type { Page } from 'playwright-core'
import { median } from '../../../tools/bench/compare.ts'

/** Between two keys of a fast typist. */
const PAUSE_MS = 80

/**
 * From an input event until the end of the first frame in which the selector finds something. Finding
 * it takes longer the more there is on the page; that is no cost of the program's and isn't counted.
 */
export async function timeToPaint(
  page: Page,
  { event, selector }: { event: 'keydown' | 'click'; selector: string },
  act: () => Promise<void>,
): Promise<number> {
  const timing = await page.evaluateHandle(
    ([event, selector]) => {
      const { promise, resolve } = Promise.withResolvers<number>()
      function awaitPaint({ timeStamp }: Event): void {
        requestAnimationFrame(function look() {
          const begin = performance.now()
          const isThere = document.querySelector(selector) !== null
          const search = performance.now() - begin
          if (!isThere) return void requestAnimationFrame(look)
          const afterFrame = new MessageChannel()
          afterFrame.port1.onmessage = () => resolve(performance.now() - timeStamp - search)
          afterFrame.port2.postMessage(null)
        })
      }
      addEventListener(event, awaitPaint, { capture: true, once: true })
      return { promise }
    },
    [event, selector],
  )
  await page.waitForTimeout(PAUSE_MS)
  await act()
  return timing.evaluate(({ promise }) => promise)
}

/** The two take turns, so that whatever else the machine does slows both alike. */
export async function inTurns(rounds: number, sides: ((round: number) => Promise<number>)[]) {
  const times = sides.map((): number[] => [])
  for (let round = 0; round < rounds; round++) {
    for (const [index, side] of sides.entries()) times[index].push(await side(round))
  }
  const [figure, floor] = times.map(median)
  return { figure, floor }
}
