/** From 0 to 1. */
export type OnProgress = (ratio: number) => void

/** Never goes back, and ends with the transfer. */
export function createReport(onProgress: OnProgress | undefined, signal: AbortSignal): OnProgress {
  let last = -1
  return (ratio) => {
    const next = Math.min(1, ratio)
    if (next <= last || signal.aborted) return
    last = next
    onProgress?.(next)
  }
}
