import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createSlots, type ErrorCode } from '@quorl/app-core/lib'
import { CodeError } from '@quorl/platform-desktop/lib'
import { createProcesses, type Opened, type Wish } from './processes.ts'

const MIB = 1024 * 1024

/** Nearly all pictures need no more than these give. */
const quick = createProcesses({ most: 4, least: 1, mostBytes: 150 * MIB })
/** For the others, one at a time, so that its memory counts once. */
const patient = createProcesses({ most: 1, least: 0, mostBytes: 600 * MIB })

/** By then, the computer may be less busy. */
const PAUSE_MS = 10 * 60_000
const MOST_TRIES = 3

/** Its bytes, or its path: then it is read when it has its turn. */
export type PictureFile = string | Uint8Array

export interface DecoderOptions {
  readonly code: ErrorCode
  /**
   * For what has failed just now, or too often. Missing where the user has chosen it, and may want it
   * again at once.
   */
  readonly leftAloneCode?: ErrorCode
  readonly mostAtOnce: number
  /** At the first try, and at the one with more time and memory. */
  readonly mostMs: readonly [quick: number, patient: number]
}

/** Remembers what could not be opened, by its hash. */
function createSetbacks() {
  const setbacks = new Map<string, { readonly tries: number; readonly at: number }>()

  return {
    isLeftAlone(hash: string): boolean {
      const last = setbacks.get(hash)
      if (!last) return false
      return last.tries >= MOST_TRIES || performance.now() - last.at < PAUSE_MS
    },
    note(hash: string): void {
      const tries = (setbacks.get(hash)?.tries ?? 0) + 1
      setbacks.set(hash, { tries, at: performance.now() })
    },
  }
}

/** Fails with these codes for what is no picture, or needs too much. */
export function createDecoder({ code, leftAloneCode, mostAtOnce, mostMs }: DecoderOptions) {
  const setbacks = leftAloneCode && createSetbacks()
  const tries = [
    { inTurn: createSlots(mostAtOnce), open: quick, mostMs: mostMs[0] },
    { inTurn: createSlots(1), open: patient, mostMs: mostMs[1] },
  ]

  return async (file: PictureFile, wish: Omit<Wish, 'mostMs'>): Promise<Opened> => {
    let hash = ''
    for (const { inTurn, open, mostMs } of tries) {
      const opened = await inTurn(async () => {
        const bytes = typeof file === 'string' ? await readFile(file) : file
        if (setbacks) hash = createHash('sha256').update(bytes).digest('hex')
        if (leftAloneCode && setbacks?.isLeftAlone(hash)) throw new CodeError(leftAloneCode)
        return open({ ...wish, mostMs }, bytes)
      })
      if (opened) return opened
    }
    setbacks?.note(hash)
    throw new CodeError(code)
  }
}
