import { createHearing } from '../clients/hearing.ts'
import type { ErrorCode } from '../contract/errors.ts'
import type { BridgeResult } from '../contract/records.ts'
import type { DropTicket } from './chat-files.ts'

type DropResult = BridgeResult<DropTicket>
type DropListener = (result: DropResult) => void

export interface DropPorts {
  /** An empty text for a file that the user did not drop. */
  pathsOf(files: readonly File[]): Promise<readonly string[]>
  capture(paths: readonly string[]): Promise<DropResult>
}

const ZONE = '[data-desktop-file-drop="enabled"]'

/**
 * Takes over what the user drops into a zone that the page has marked. The page hears of it by a
 * ticket, so that no script of it can name a file of the user's.
 */
export function captureDrops(page: EventTarget, { pathsOf, capture }: DropPorts) {
  const listeners = new Set<{ readonly hear: DropListener }>()

  async function take(files: readonly File[]): Promise<DropResult> {
    try {
      const paths = await pathsOf(files)
      if (!paths.includes('')) return await capture(paths)
    } catch {} // told below, as a file without a path is
    const code: ErrorCode = 'ERR_FILE_GRANT'
    console.warn('[desktop-files] drop_capture_failed', { code })
    return { ok: false, error: { code } }
  }

  async function tell(files: readonly File[]): Promise<void> {
    const hearing = [...listeners]
    const result = await take(files)
    for (const listener of hearing) if (listeners.has(listener)) listener.hear(result)
  }

  function onDrop(event: Event): void {
    const { isTrusted, target, dataTransfer } = event as DragEvent
    const files = [...(dataTransfer?.files ?? [])]
    if (!isTrusted || listeners.size === 0 || files.length === 0) return
    if (!(target instanceof Element) || !target.closest(ZONE)) return
    event.preventDefault() // or the engine would open the file
    void tell(files)
  }

  page.addEventListener('drop', onDrop, true)

  return (listener: DropListener): (() => void) => {
    const hearing = createHearing(listener)
    listeners.add(hearing)
    return () => {
      listeners.delete(hearing)
      hearing.end()
    }
  }
}
