/*
 * Measures how long the forwarding dialog takes to get its first list in an account with 1,000
 * chats, once while messages keep arriving and once in quiet. The account is filled through the
 * same `receive` that later disturbs the search, and the search asks the main process's code
 * directly, without a page between them.
 */
import { setImmediate as turn } from 'node:timers/promises'
import { startServiceNetwork } from '@quorl/dev-network'
import { requireData } from '../../src/main/account/data/index.ts'
import { createChatForward } from '../../src/main/features/forward/index.ts'
import { createForwardSearch } from '../../src/renderer/forward/forward-search.ts'
import { type BenchRow, compare } from '../../tools/bench/compare.ts'
import { openMeasured } from './measured.ts'

const CHATS = 1000
const PAUSE_MS = 10

/** What the dialog for forwarding waits for, in an account with many chats. */
export default async function forwardTargets(): Promise<BenchRow[]> {
  const net = await startServiceNetwork()
  const program = await openMeasured(net)
  const core = program.core()
  let received = 0

  function receive(): void {
    // The sender wraps around after 1,000 messages, so the first thousand make one chat each, and
    // message 1,001 goes to the first chat again. Messages during the measurement therefore add no
    // chats, but move existing ones.
    const dev = (received++ % CHATS).toString(16).padStart(32, '0')
    const ts = 1_700_000_000_000 + received
    const order = { l: ts, c: 0, dev, seq: received }
    const id = `${dev}:${received}`
    core.messages.appendIncomingMessage(`did:vq:${dev}`, { id, text: 'hello', ts, order })
  }
  while (received < CHATS) receive()

  const data = requireData(program.findData, core, program.owner.session())
  const { targets } = createChatForward({ core, data, source: () => [] })

  async function firstList(meanwhile?: () => void): Promise<void> {
    const search = createForwardSearch({
      async targets(query) {
        await turn() // as between two requests of the page
        return { ok: true, value: targets(query) }
      },
    })
    const { promise, resolve } = Promise.withResolvers<void>()
    search.view.subscribe(resolve)
    // Both sides refresh every 10 ms; the messages are the one difference between them.
    const news = setInterval(() => {
      meanwhile?.()
      search.refresh()
    }, PAUSE_MS)
    search.refresh()
    await promise
    clearInterval(news)
    search.close()
    const { results } = search.view.get()
    // Any state but 'ready' counts as an empty list. With 1,000 chats, fewer than 900 targets fail
    // the run, so a fast but incomplete list cannot pass as a result.
    const [recent] = results.status === 'ready' ? results.value : []
    // A chat that moves up between two pages is found by the next load.
    if (!recent || recent.targets.length < 0.9 * CHATS) throw new Error('there is no list')
  }

  const row = await compare({
    measured: 'the first list of 1,000 chats to forward to, while messages arrive beside quiet',
    noticed: 'searches and contacts',
    target: 1.5,
    run: () => firstList(receive),
    floor: () => firstList(),
  })
  await program.close()
  await net.close()
  return [row]
}
