/*
 * Measures how long a text takes from Enter in one window to its picture in the other, and sets
 * beside it the least that such a trip could cost. Each round takes one figure from the two real
 * programs, then a floor made of a paint in each window and a trip between two bare clients. The
 * medians of both go into one row.
 */
import { randomBytes } from 'node:crypto'
import type { ServiceNetwork } from '@quorl/dev-network'
import { inboxTopic } from '../../dev-network/src/lib/addresses.ts'
import { textMessage } from '../../dev-network/src/testing/relay-message.ts'
import { connectWaku } from '../../dev-network/src/testing/waku-client.ts'
import { type BenchRow, median } from '../../tools/bench/compare.ts'
import type { OnEnd, Running } from './desk.ts'
import { aliceAndBob } from './two-people.ts'

const ROUNDS = 40

/** From the key in one window to the picture in the other, by a clock that both pages share. */
async function enterToPaint(writer: Running, reader: Running, text: string): Promise<number> {
  await writer.composer.fill(text)
  // The promise is wrapped in an object because `evaluateHandle` would await a bare one, and the
  // key that resolves it is only pressed later.
  const pressed = await writer.page.evaluateHandle(() => ({
    at: new Promise<number>((resolve) => {
      // Adding the page's origin makes times of two pages comparable: 1000 + 50 in one and 1020 +
      // 90 in the other lie 60 ms apart.
      const note = ({ timeStamp }: Event) => resolve(performance.timeOrigin + timeStamp)
      addEventListener('keydown', note, { once: true, capture: true })
    }),
  }))
  const painted = await reader.page.evaluateHandle(
    (text) => ({
      at: new Promise<number>((resolve) => {
        const now = () => resolve(performance.timeOrigin + performance.now())
        new MutationObserver((_, observer) => {
          // Only the newest bubble counts, and each round has a text of its own, so an earlier
          // message can't end the measurement.
          const last = [...document.querySelectorAll('.bubble')].at(-1)
          if (last?.firstChild?.textContent !== text) return
          observer.disconnect()
          // The frame callback runs before the frame is painted; the timeout set inside it runs
          // after that.
          requestAnimationFrame(() => setTimeout(now))
        }).observe(document.body, { childList: true, subtree: true })
      }),
    }),
    text,
  )
  await writer.page.keyboard.press('Enter')
  const time = (await painted.evaluate(({ at }) => at)) - (await pressed.evaluate(({ at }) => at))
  while ((await writer.lines()).at(-1)?.[1] !== 'read'); // the next text finds both at rest
  return time
}

/** From a key to the frame that shows another line of text, and nothing else that is new. */
async function barePaint({ page }: Running): Promise<number> {
  const painted = await page.evaluateHandle(() => ({
    after: new Promise<number>((resolve) => {
      const line = document.body.appendChild(document.createElement('p'))
      line.style.cssText = 'position: fixed; inset: 0 auto auto 0'
      function paint(event: KeyboardEvent): void {
        // Keeps the key from the listeners that come later, so that their work doesn't count as
        // painting.
        event.stopImmediatePropagation()
        line.textContent = 'text'
        requestAnimationFrame(() =>
          setTimeout(() => {
            resolve(performance.now() - event.timeStamp)
            line.remove()
          }),
        )
      }
      addEventListener('keydown', paint, { once: true, capture: true })
    }),
  }))
  // A key that types nothing, so the composer stays as it is.
  await page.keyboard.press('Shift')
  return painted.evaluate(({ after }) => after)
}

/** Two bare clients, one of which hands the relay a message for the other. */
async function openBareRoad({ services }: ServiceNetwork, onEnd: OnEnd) {
  const [from, to] = [randomBytes(16), randomBytes(16)]
  let arrival = Promise.withResolvers<void>()
  const receiver = await connectWaku(services.relayPeer, () => arrival.resolve())
  const sender = await connectWaku(services.relayPeer)
  for (const { close } of [receiver, sender]) onEnd(close)
  await receiver.subscribe(inboxTopic(to))

  return async (seq: number): Promise<number> => {
    // Replaced before the push, since the receiver resolves whichever promise is current when a
    // message comes in.
    arrival = Promise.withResolvers()
    const start = performance.now()
    // The message may arrive before the push is acknowledged or after it; the trip lasts until
    // both have happened.
    await Promise.all([sender.push(inboxTopic(to), textMessage(from, to, seq)), arrival.promise])
    return performance.now() - start
  }
}

export default async (): Promise<BenchRow[]> => {
  const closers: Parameters<OnEnd>[0][] = []
  // Puts the newest closer first, so that the network, opened before all else, is closed last.
  const onEnd: OnEnd = (close) => void closers.unshift(close)
  try {
    const { net, alice, bob } = await aliceAndBob(onEnd)
    await Promise.all([alice.openChat(), bob.openChat()])
    const bareTrip = await openBareRoad(net, onEnd)
    const [figures, floors]: number[][] = [[], []]
    for (let round = 1; round <= ROUNDS; round++) {
      figures.push(await enterToPaint(alice, bob, `text ${round}`))
      floors.push((await barePaint(alice)) + (await bareTrip(round)) + (await barePaint(bob)))
    }
    return [
      {
        measured: 'Enter to the text in the other window, beside a bare trip and two paints',
        noticed: 'lively chats',
        figure: median(figures),
        floor: median(floors),
        target: 2,
      },
    ]
  } finally {
    // Runs after a failed start too, and closes whatever had been opened by then.
    for (const close of closers) await close()
  }
}
