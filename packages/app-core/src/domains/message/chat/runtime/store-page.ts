/*
 * Fetches one page of a conversation from its store, hands it to the batch receiver, and works out
 * from the outcome where the next pull begins. The cursor moves only past content that need not
 * come again: to the store's own index when nothing on the page is held, otherwise to the message
 * just before the first held one. An aborted batch leaves it where it was. Requests, arrivals and
 * counts are traced and timed along the way.
 */
import {
  encodeCursor,
  type MessageGateway,
  type PulledMessage,
  type PullIndex,
  type StorePorts,
  type SwarmLookup,
  withRouteSelfHeal,
} from '../../../../gateways/index.ts'
import {
  bytesToB64,
  bytesToHex,
  didKey,
  hexToB64,
  hexToBytes,
  hlcEncode10,
  sessionAddr,
} from '../../../../lib/index.ts'
import { type ReceiptDiagnostics, receiptFailure } from '../receipts/index.ts'
import {
  type BatchOptions,
  type BatchReceiver,
  type DecryptorDeps,
  isReceipt,
  parseReadable,
  type ReceivedMessage,
  sortByOrder,
} from '../receive/index.ts'
import type { PullCursors } from './pull-cursors.ts'
import type { SyncTiming } from './sync-timing.ts'

export interface PagePorts
  extends Pick<MessageGateway, 'pullMessages' | 'parsePulled'>,
    Pick<StorePorts, 'resolveStoreForSession'>,
    Pick<SwarmLookup, 'invalidateSwarmCache'>,
    Pick<PullCursors, 'withCursor'>,
    Pick<ReceiptDiagnostics, 'receiptTrace' | 'noteReceiptArrival'> {
  receiveBatch: BatchReceiver
  readonly timing: SyncTiming
}

export interface PulledPage {
  /** What is to be shown, in the order of the conversation. */
  readonly messages: readonly ReceivedMessage[]
  /** Where the next pull goes on; none where that is where this one began. */
  readonly nextCursor?: PullIndex
  readonly reachedEnd: boolean
  /** Nothing of the page was kept. */
  readonly aborted: boolean
}

const PAGE_SIZE = 50

/** The place behind the last message that need not come again. Receipts mark none. */
function cursorBefore(
  isHeld: (message: PulledMessage) => boolean,
  page: readonly PulledMessage[],
): PullIndex | undefined {
  const content = sortByOrder(page.filter((message) => !isReceipt(message)))
  // For b, a, c with c held, the sorted content is a, b, c; findIndex gives 2 and the place is
  // that of b. If the first is held, or no content message is, the index falls below zero and the
  // result is undefined.
  const last = content[content.findIndex(isHeld) - 1]
  return last && encodeCursor(hlcEncode10(last.hlc), last.deviceId, last.seq)
}

export type PagePull = ReturnType<typeof createPagePull>

/** Takes one page of a conversation from its store to the journal. */
export function createPagePull(ports: PagePorts) {
  const { timing } = ports

  return async function pullPage(
    deps: DecryptorDeps,
    peerDid: string,
    priority?: BatchOptions['priority'],
  ): Promise<PulledPage> {
    const { self16, session } = deps
    // The bytes go into the request and the store lookup, while the hex form is the key for the
    // cursor and the swarm cache. All of them must come from this one address.
    const address = sessionAddr(self16, hexToBytes(didKey(peerDid)))
    const addressHex = bytesToHex(address)
    const trace = ports.receiptTrace('pull', { peer: didKey(peerDid).slice(0, 12) })

    // The store is looked up inside the self-heal, so that after a wrong-shard answer the cache is
    // dropped, the lookup repeated and the same cursor asked again.
    const request = (cursor: PullIndex | undefined) =>
      withRouteSelfHeal(
        () => ports.invalidateSwarmCache('session', addressHex),
        () => timing.timed('storeResolve', () => ports.resolveStoreForSession(address)),
        (base) =>
          timing.timed('network', () =>
            ports.pullMessages(base, {
              did: bytesToB64(self16),
              deviceId: hexToB64(session.deviceId),
              sessionId: bytesToB64(address),
              ...(cursor && { startToPullIndex: cursor }),
              limit: PAGE_SIZE,
            }),
          ),
      )

    return ports.withCursor(session.did, addressHex, async (cursor): Promise<PulledPage> => {
      trace('request_start')
      // Only notes the failure in the trace; the error goes on to the caller, so no cursor is
      // returned.
      const reply = await request(cursor).catch((error) => {
        trace('failed', receiptFailure(error))
        throw error
      })
      const { reachedEnd, maxPullIndex } = reply
      // Messages that fail to parse are left out here and do not hold the cursor back.
      const page = parseReadable(ports.parsePulled, reply.messages)
      trace('request_done', { count: page.length })
      for (const message of page) ports.noteReceiptArrival(message, 'store')
      timing.countSync('pages', 1)
      timing.countSync('msgs', page.length)

      const options = { priority, page: { peerDid, reachedEnd }, trace }
      const { outcome, messages, pendingOnPage } = await ports.receiveBatch(deps, page, options)
      if (outcome === 'aborted') return { messages, reachedEnd: false, aborted: true }
      // Looks up by object identity, so the receiver has to put the same objects into
      // pendingOnPage that it got in page.
      const isHeld = (message: PulledMessage) => pendingOnPage.has(message)
      const isWhole = !page.some(isHeld)
      const next = isWhole ? maxPullIndex : cursorBefore(isHeld, page)
      // Without this, a store that keeps answering the same index would look like progress and
      // could be pulled without end. The comparison is by JSON text, since the two are different
      // objects.
      const nextCursor = JSON.stringify(next) === JSON.stringify(cursor) ? undefined : next
      // The store may say it has reached the end, but while something is held the page has to be
      // pulled again, so the end is not reported.
      return { messages, nextCursor, reachedEnd: isWhole && reachedEnd, aborted: false }
    })
  }
}
