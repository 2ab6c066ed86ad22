import { orAborted } from '../../../../lib/index.ts'

/** An upload that has not moved for so long holds up nobody any more. */
const STALLED_MS = 15_000

interface Upload {
  readonly chat: string
  readonly signal: AbortSignal
  upload(noteProgress: () => void): Promise<void>
  /** Takes the message's place among those that leave, at the call. */
  leave(): Promise<void>
}

/** Files are uploaded beside each other, and leave in the order in which they were sent. */
export function createUploadTurns() {
  const last = new Map<string, Promise<unknown>>()

  return async ({ chat, signal, upload, leave }: Upload): Promise<void> => {
    const before = last.get(chat) ?? Promise.resolve()
    const { promise: over, resolve: end } = Promise.withResolvers<void>()
    const all = Promise.all([before, over])
    last.set(chat, all)
    void all.then(() => {
      if (last.get(chat) === all) last.delete(chat)
    })

    let timer = setTimeout(end, STALLED_MS)
    try {
      await upload(() => {
        clearTimeout(timer)
        timer = setTimeout(end, STALLED_MS)
      })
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
