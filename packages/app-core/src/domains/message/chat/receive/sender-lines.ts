import type { SessionStore } from '../session/index.ts'
import { type ChainLine, createChainLine } from './chain-line.ts'
import type { ParsedMessage } from './parsed-message.ts'

/** A device starts a new chain whenever it answers; few still have messages on their way. */
const LINES_MAX = 64

/** For messages that say nothing of a ratchet, which go by their own number. */
export const SEQ_CHAIN = 'seq'

export type SenderLines = ReturnType<typeof createSenderLines>

/** The chains of one sending device, and how far each has been received. */
export function createSenderLines(sessions: SessionStore, accountHex: string, deviceHex: string) {
  const place = [accountHex, deviceHex] as const
  const lines = new Map<string, ChainLine>()
  const saved = new Map<string, number>()
  const moved = new Set<string>()
  let highestOpened = -1
  let cutoff: number | undefined

  async function startOf(chain: string): Promise<number | undefined> {
    if (chain === SEQ_CHAIN) {
      const seq = await sessions.loadPeerSeq(...place)
      return seq === undefined ? undefined : seq + 1
    }
    const known = (await sessions.loadChainProgress(...place))[chain]
    if (known !== undefined) {
      saved.set(chain, known)
      return known
    }
    cutoff ??= await sessions.migrationCutoff(...place)
    return cutoff === undefined ? 0 : undefined
  }

  function forgetOldLines(): void {
    for (const [chain, line] of lines) {
      if (lines.size < LINES_MAX) return
      if (line.isEmpty) lines.delete(chain)
    }
  }

  async function saveChains(): Promise<void> {
    for (const chain of moved) {
      const progress = lines.get(chain)?.progress
      if (progress === undefined || chain === SEQ_CHAIN || saved.get(chain) === progress) continue
      await sessions.saveChainProgress(...place, chain, progress)
      saved.set(chain, progress)
    }
    moved.clear()
  }

  async function saveHighWater(): Promise<void> {
    if (highestOpened < 0) return
    const before = await sessions.readPeerSeq(...place)
    if (highestOpened > (before ?? -1)) await sessions.savePeerSeq(...place, highestOpened)
    highestOpened = -1
  }

  return {
    waiting: (): ParsedMessage[] =>
      [...lines.values()].flatMap((line) =>
        [...line.waiting()].flatMap(({ candidates }) => candidates),
      ),

    async lineOf(chain: string): Promise<ChainLine> {
      const known = lines.get(chain)
      if (known) return known
      const line = createChainLine(await startOf(chain))
      forgetOldLines()
      lines.set(chain, line)
      return line
    },

    /** The message was handled before the device's chains were kept. */
    isHistory: (seq: number): boolean => cutoff !== undefined && seq <= cutoff,

    /** Since the last `save`. */
    get hasOpened() {
      return highestOpened >= 0
    },

    noteOpened(chain: string, seq: number): void {
      moved.add(chain)
      highestOpened = Math.max(highestOpened, seq)
    },

    async save(): Promise<void> {
      // A number without any chain would be taken for the end of the history.
      if (saved.size === 0) await saveChains()
      await Promise.all([saveChains(), saveHighWater()])
    },
  }
}
