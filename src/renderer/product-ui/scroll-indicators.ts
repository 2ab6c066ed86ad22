import { type UIEvent, useEffect, useState } from 'react'

const SHOWN_MS = 800

/** These show their bars in ways of their own. */
const EXCEPT = '.desktop-messages-viewport, .contacts-scroll[data-sort="name"], .contact-index-bar'

/** Marks an area with `data-scrolling` while it scrolls, and for a moment longer. */
function createScrollIndicators() {
  const timers = new Map<HTMLElement, ReturnType<typeof setTimeout>>()

  function hide(area: HTMLElement): void {
    clearTimeout(timers.get(area))
    timers.delete(area)
    delete area.dataset.scrolling
  }

  return {
    show({ target }: Pick<UIEvent, 'target'>): void {
      if (!(target instanceof HTMLElement) || target.matches(EXCEPT)) return
      clearTimeout(timers.get(target))
      target.dataset.scrolling = 'true'
      timers.set(
        target,
        setTimeout(() => hide(target), SHOWN_MS),
      )
    },

    close(): void {
      for (const area of [...timers.keys()]) hide(area)
    },
  }
}

/** For a root's `onScrollCapture`. */
export function useScrollIndicators() {
  const [indicators] = useState(createScrollIndicators)
  useEffect(() => indicators.close, [indicators])
  return indicators.show
}
