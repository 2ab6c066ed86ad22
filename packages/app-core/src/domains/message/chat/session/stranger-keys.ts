import { forgetMissing, type RatchetSession } from '@quorl/crypto-app-sdk'
import { asList, asNumber, asText, messageOf } from '../../../../lib/index.ts'
import type { Kv } from '../../../../storage/index.ts'
import type { SessionArchive } from './stored-session.ts'

/** As many as the sessions with one device can hold: the one in use, and four in its archive. */
const STRANGER_KEYS_MAX = 10_000

/** How many keys are kept for messages of this device that have not come. */
export interface WaitingKeys {
  readonly peer: string
  readonly device: string
  readonly keys: number
}

interface StrangerKeysPorts {
  readonly kv: Pick<Kv, 'get' | 'set'>
  /** Under which the list is kept. */
  readonly name: string
  loadSession(peer: string, device: string): Promise<RatchetSession | null>
  saveSession(peer: string, device: string, session: RatchetSession): Promise<void>
  loadArchive(peer: string, device: string): Promise<SessionArchive>
  saveArchive(peer: string, device: string, archive: SessionArchive): Promise<void>
}

const parse = (entry: unknown): WaitingKeys => {
  const [peer, device, keys] = asList(entry)
  return { peer: asText(peer), device: asText(device), keys: asNumber(keys) }
}

const countOf = (all: readonly WaitingKeys[]): number =>
  all.reduce((sum, { keys }) => sum + keys, 0)

/**
 * Anybody can open a session and leave two thousand keys in it, and the file that holds them is
 * written anew for every text. Their sessions stay: the next text needs them.
 */
export function createStrangerKeys({ kv, name, ...sessions }: StrangerKeysPorts) {
  async function forget({ peer, device }: WaitingKeys): Promise<void> {
    const [session, archive] = await Promise.all([
      sessions.loadSession(peer, device),
      sessions.loadArchive(peer, device),
    ])
    for (const { s } of archive.entries) forgetMissing(s)
    await sessions.saveArchive(peer, device, archive)
    if (!session) return
    forgetMissing(session)
    await sessions.saveSession(peer, device, session)
  }

  async function onlyStrangers(
    all: readonly WaitingKeys[],
    isStranger: (peer: string) => Promise<boolean>,
  ): Promise<WaitingKeys[]> {
    const answers = await Promise.all(all.map(({ peer }) => isStranger(peer)))
    return all.filter((_, index) => answers[index])
  }

  return {
    /** Never fails. Beyond the limit, the keys go that have waited longest. */
    async limitStrangerKeys(
      changed: readonly WaitingKeys[],
      isStranger: (peer: string) => Promise<boolean>,
    ): Promise<void> {
      try {
        const before = asList(await kv.get(name)).map(parse)
        const known = (place: WaitingKeys, all: readonly WaitingKeys[]) =>
          all.find(({ peer, device }) => peer === place.peer && device === place.device)
        const moved = changed.filter((place) => (known(place, before)?.keys ?? 0) !== place.keys)
        if (moved.length === 0) return
        let kept = [
          ...before.filter((place) => !known(place, moved)),
          ...moved.filter(({ keys }) => keys > 0),
        ]
        if (countOf(kept) > STRANGER_KEYS_MAX) kept = await onlyStrangers(kept, isStranger)
        while (countOf(kept) > STRANGER_KEYS_MAX) {
          const [oldest, ...rest] = kept
          await forget(oldest)
          kept = rest
        }
        await kv.set(
          name,
          kept.map(({ peer, device, keys }) => [peer, device, keys]),
        )
      } catch (error) {
        console.warn('[session] keys of strangers:', messageOf(error))
      }
    },
  }
}
