/*
 * Measures how long a typed text takes to come back as a snapshot, in a long chat and in a short
 * one on the same page. The short chat's median is the floor against which the long one's is set.
 */
import { type BenchRow, median } from '../../../tools/bench/compare.ts'
import { openBridgedPage } from '../../main/ipc/testing/page.ts'
import { createDesktop } from '../../shell/testing/desktop.ts'

const ROUNDS = 40

export default async function keystroke(): Promise<BenchRow[]> {
  // Put in front as they come, so that closing runs in the reverse order of opening.
  const closers: (() => void)[] = []
  const page = await openBridgedPage(await createDesktop((close) => closers.unshift(close)))

  const times = await page.evaluate(async (rounds) => {
    const { session } = await bridged.desktopApp.getIdentity()

    async function openThread(messages: string) {
      const opened = await bridged.desktopChat.open({ session, conversationId: messages })
      if (!opened.ok) throw new Error(opened.error.code)
      let heard = (_: string) => {}
      await opened.value.subscribe((change) => {
        if (change.kind === 'snapshot') heard(change.snapshot.data.composer.text)
      })
      return async (text: string): Promise<number> => {
        const { promise, resolve } = Promise.withResolvers<string>()
        // Set before the command is sent, or a quick snapshot would go unheard. The first snapshot
        // from then on stops the clock.
        heard = resolve
        const start = performance.now()
        // Not awaited, because the snapshot is what is timed and not the receipt.
        void opened.value.execute({ requestId: text, command: { action: 'set-text', text } })
        await promise
        return performance.now() - start
      }
    }

    const [long, short] = [await openThread('10000'), await openThread('1')]
    const times: [long: number, short: number][] = []
    for (let round = 0; round < rounds; round++) {
      // Both chats take turns in each round, so that a slowdown of the machine weighs on both.
      times.push([await long(`long ${round}`), await short(`short ${round}`)])
    }
    return times
  }, ROUNDS)
  for (const close of closers) close()

  const [figure, floor] = [0, 1].map((side) => median(times.map((pair) => pair[side])))
  return [
    {
      measured:
        'a keystroke to the main process and back, in a chat of 10,000 messages beside one of 1',
      noticed: 'typing and sending',
      figure,
      floor,
      target: 1.5,
    },
  ]
}
