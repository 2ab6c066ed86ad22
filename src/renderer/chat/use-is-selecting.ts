import { type RefObject, useCallback, useRef, useSyncExternalStore } from 'react'
import { painted } from './painted.ts'
import type { Selection } from './selection.ts'

function isInSight(element: HTMLElement): boolean {
  const { top, bottom } = element.getBoundingClientRect()
  return bottom >= 0 && top <= innerHeight
}

/**
 * Whether the messages of this block are to be marked. The user waits for the boxes in sight, so those
 * around them follow a frame later. A block that the engine doesn't lay out gets its own when it comes
 * near: ten thousand at once would stall the page.
 */
export function useIsSelecting(
  { selected }: Selection,
  block: RefObject<HTMLElement | null>,
): boolean {
  const isNear = useRef(true)

  const subscribe = useCallback(
    (listener: () => void) => {
      const element = block.current
      let { isActive } = selected.get()
      const stop = selected.subscribe(() => {
        if (selected.get().isActive === isActive) return // only a tick
        isActive = !isActive
        if (!isNear.current || !element || isInSight(element)) listener()
        else void painted().then(listener)
      })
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
