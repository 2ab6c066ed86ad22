import { type RefObject, useCallback, useRef, useSyncExternalStore } from 'react'
import type { Selection } from './selection.ts'

/**
 * Whether the messages of this block are to be marked. A block that the engine doesn't lay out gets
 * its boxes when it comes near: ten thousand at once would stall the page.
 */
export function useIsSelecting(
  { selected }: Selection,
  block: RefObject<HTMLElement | null>,
): boolean {
  const isNear = useRef(true)

  const subscribe = useCallback(
    (listener: () => void) => {
      const element = block.current
      const stop = selected.subscribe(listener)
      function look(event: Event): void {
        isNear.current = !(event as ContentVisibilityAutoStateChangeEvent).skipped
        listener()
      }
      element?.addEventListener('contentvisibilityautostatechange', look)
      return () => {
        stop()
        element?.removeEventListener('contentvisibilityautostatechange', look)
      }
    },
    [selected, block],
  )
  return useSyncExternalStore(subscribe, () => isNear.current && selected.get().isActive)
}
