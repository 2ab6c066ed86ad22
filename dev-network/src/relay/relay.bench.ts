/*
 * Measures a burst of 50 messages from push to arrival between one sender and one receiver,
 * against a floor of 50 pings on the sender's connection. Both figures are divided by 50, so the
 * row speaks of a single message.
 */
import { randomBytes } from 'node:crypto'
import { type BenchRow, compare, withRate } from '../../../tools/bench/compare.ts'
import { inboxTopic } from '../lib/addresses.ts'
import { startServiceNetwork } from '../network.ts'
import { textMessage } from '../testing/relay-message.ts'
import { connectWaku } from '../testing/waku-client.ts'

const AT_ONCE = 50

export default async (): Promise<BenchRow[]> => {
  const net = await startServiceNetwork()
  const [alice, bob] = [randomBytes(16), randomBytes(16)]
  let arrived = () => {}
  const receiver = await connectWaku(net.services.relayPeer, () => arrived())
  const sender = await connectWaku(net.services.relayPeer)
  await receiver.subscribe(inboxTopic(bob))
  // Counts on through all runs, so that no message repeats the number of an earlier one.
  let seq = 0

  const many = (work: () => Promise<unknown>) => Promise.all(Array.from({ length: AT_ONCE }, work))
  try {
    const { figure, floor, ...row } = await compare({
      measured: 'a message through relay and store',
      noticed: 'lively chats',
      async run() {
        const { promise, resolve } = Promise.withResolvers<void>()
        let missing = AT_ONCE
        // Set before the first push, so that no arrival is missed; the fiftieth brings the count
        // to 0 and ends the run.
        arrived = () => --missing === 0 && resolve()
        await many(() => sender.push(inboxTopic(bob), textMessage(alice, bob, ++seq)))
        await promise
      },
      floor: () => many(sender.ping),
      target: 2,
    })
    return [withRate({ ...row, figure: figure / AT_ONCE, floor: floor / AT_ONCE })]
  } finally {
    await Promise.all([receiver.close(), sender.close()])
    await net.close()
  }
}
