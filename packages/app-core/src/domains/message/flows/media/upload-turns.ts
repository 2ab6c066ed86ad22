import { createSlots, orAborted } from '../../../../lib/index.ts'

/** More would share a slow line for so long that some of them seem to stand still. */
const UPLOADS_AT_A_TIME = 2

/** An upload that has not moved for so long holds up nobody any more. */
const STALLED_MS = 15_000

interface Upload {
  readonly chat: string
  readonly signal: AbortSignal
  upload(noteProgress: () => void): Promise<void>
  /** Takes the message's place among those that leave, at the call. */
  leave(): Promise<void>
}

/** The uploads of one chat. */
interface Turns {
  readonly inSlot: ReturnType<typeof createSlots>
  last: Promise<unknown>
}

/** Completes when the upload may begin. It keeps its place until it is `over`. */
const begin = ({ inSlot }: Turns, over: Promise<void>): Promise<void> =>
  new Promise((resolve) => {
    void inSlot(() => {
      resolve()
      return over
    })
  })

/** Files are uploaded a few at a time, and leave in the order in which they were sent. */
export function createUploadTurns() {
  const chats = new Map<string, Turns>()

  return async ({ chat, signal, upload, leave }: Upload): Promise<void> => {
    const turns = chats.get(chat) ?? {
      inSlot: createSlots(UPLOADS_AT_A_TIME),
      last: Promise.resolve(),
    }
    chats.set(chat, turns)
    const before = turns.last
    const { promise: over, resolve: end } = Promise.withResolvers<void>()
    const all = Promise.all([before, over])
    turns.last = all
    void all.then(() => {
      if (turns.last === all) chats.delete(chat)
    })

    let timer: ReturnType<typeof setTimeout> | undefined
    function noteProgress(): void {
      clearTimeout(timer)
      timer = setTimeout(end, STALLED_MS)
    }
    try {
      await orAborted(signal, begin(turns, over))
      noteProgress()
      await upload(noteProgress)
      clearTimeout(timer)
      await orAborted(signal, before)
      const leaving = leave()
      end()
      await leaving
    } finally {
      clearTimeout(timer)
      end()
    }
  }
}
