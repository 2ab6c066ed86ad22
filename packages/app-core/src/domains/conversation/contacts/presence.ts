import {
  BATCH_PRESENCE_LIMIT,
  BatchPresenceUnavailable,
  type PresenceGateway,
  type PresenceView,
  type StorePorts,
} from '../../../gateways/index.ts'
import { createListeners, didKey, messageOf } from '../../../lib/index.ts'
import { askStores } from './ask-stores.ts'

export interface PeerPresencePorts
  extends Pick<PresenceGateway, 'batchGetPresence' | 'getPresence'>,
    Pick<StorePorts, 'resolveStoreForDid' | 'serverTimeNow'> {}

const FRESH_MS = 25_000
export const PRESENCE_POLL_MS = 30_000
const CONCURRENCY = 6

interface Seen {
  readonly coarse: PresenceView['coarseSeen']
  readonly visible: boolean
  readonly at: number
}

export type PeerPresence = ReturnType<typeof createPeerPresence>

/** When peers were last there, as the store tells the viewer. It goes by DIDs as they are written. */
export function createPeerPresence(ports: PeerPresencePorts) {
  const { getPresence, serverTimeNow } = ports
  const listeners = createListeners<[]>((error) =>
    console.warn('[presence] listener failed:', messageOf(error)),
  )
  /** Another one for each viewer: what comes late for the last one goes into theirs. */
  let seen = new Map<string, Seen>()
  let viewer = 'none'
  let version = 0

  function raise(): void {
    version++
    listeners.emit()
  }

  function isFresh(did: string, now: number): boolean {
    const known = seen.get(did)
    return known !== undefined && Math.abs(now - known.at) < FRESH_MS
  }

  const noted = ({ coarseSeen: coarse, visible }: PresenceView): Seen => ({
    coarse,
    visible,
    at: serverTimeNow(),
  })

  return {
    getVersion: () => version,
    subscribeVersion: listeners.add,

    /** Nobody sees what was told to another. */
    setPresenceViewer(tag = ''): void {
      const next = tag || 'none'
      if (next === viewer) return
      viewer = next
      seen = new Map()
      raise()
    },

    /** The last answer, however old. */
    presenceSnapshot(did: string): Pick<Seen, 'coarse' | 'visible'> | undefined {
      const known = seen.get(did)
      return known && { coarse: known.coarse, visible: known.visible }
    },

    /** Asks about those whose answer is old, and tells how many these were. */
    async loadPresenceMany(dids: readonly string[], concurrency = CONCURRENCY): Promise<number> {
      const now = serverTimeNow()
      const stale = [...new Set(dids)].filter((did) => did !== '' && !isFresh(did, now))
      if (stale.length === 0) return 0
      const current = seen
      const answers = await askStores(stale, {
        limit: BATCH_PRESENCE_LIMIT,
        concurrency,
        resolveStoreForDid: ports.resolveStoreForDid,
        askMany: ports.batchGetPresence,
        isTooOld: (error) => error instanceof BatchPresenceUnavailable,
        askOne: getPresence,
      })
      for (const did of stale) {
        const answer = answers.get(didKey(did))
        if (answer) current.set(did, noted(answer))
      }
      if (answers.size > 0 && current === seen) raise()
      return stale.length
    },

    /** Asks now and then until the answer is called. */
    observePresence(did: string, onChange: () => void): () => void {
      let isObserved = true
      async function read(): Promise<void> {
        const current = seen
        if (isFresh(did, serverTimeNow())) return
        try {
          current.set(did, noted(await getPresence(did)))
          if (isObserved) onChange()
        } catch {
          // It is asked again.
        }
      }
      void read()
      const timer = setInterval(() => void read(), PRESENCE_POLL_MS)
      return () => {
        isObserved = false
        clearInterval(timer)
      }
    },
  }
}
