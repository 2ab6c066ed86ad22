const SCROLL_THUMB_IDLE_MS = 800
const SCROLL_THUMB_MIN_HEIGHT = 24

// The viewport counts from the newest message: its offset is 0 there and below zero before it.

const distanceToStart = ({ scrollTop, scrollHeight, clientHeight }: HTMLElement): number =>
  scrollHeight - clientHeight + scrollTop

export const overflows = ({ scrollHeight, clientHeight }: HTMLElement): boolean =>
  scrollHeight - clientHeight > 1

/** Sizes and places the thumb. Where there is nothing to scroll, there is none. */
export function positionScrollThumb(viewport: HTMLElement, thumb: HTMLElement): boolean {
  const track = thumb.parentElement?.clientHeight ?? 0
  thumb.hidden = track === 0 || !overflows(viewport)
  if (thumb.hidden) return false
  const { scrollHeight, clientHeight } = viewport
  const share = (track * clientHeight) / scrollHeight
  const height = Math.min(track, Math.max(SCROLL_THUMB_MIN_HEIGHT, share))
  const progress = distanceToStart(viewport) / (scrollHeight - clientHeight)
  thumb.style.blockSize = `${height}px`
  thumb.style.translate = `0 ${progress * (track - height)}px`
  return true
}

interface ScrollPorts {
  /** Once for each arrival there. */
  onReachHistoryStart(): void
  /** Everything is in sight, so that nobody can scroll anywhere. */
  onFit(): void
}

/** Follows how the viewport scrolls, until the function given back ends it. */
export function followScrolling(
  viewport: HTMLElement,
  thumb: HTMLElement,
  { onReachHistoryStart, onFit }: ScrollPorts,
): () => void {
  let wasAtStart = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function scroll(): void {
    const isAtStart = overflows(viewport) && distanceToStart(viewport) <= 1
    if (isAtStart && !wasAtStart) onReachHistoryStart()
    wasAtStart = isAtStart
    if (!positionScrollThumb(viewport, thumb)) return
    thumb.dataset.shown = 'true'
    clearTimeout(timer)
    timer = setTimeout(() => delete thumb.dataset.shown, SCROLL_THUMB_IDLE_MS)
  }

  const sizes = new ResizeObserver(() => {
    if (!positionScrollThumb(viewport, thumb)) onFit()
  })
  for (const element of [viewport, ...viewport.children]) sizes.observe(element)
  viewport.addEventListener('scroll', scroll)

  return () => {
    viewport.removeEventListener('scroll', scroll)
    sizes.disconnect()
    clearTimeout(timer)
  }
}
