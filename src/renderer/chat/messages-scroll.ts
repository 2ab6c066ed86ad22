const SCROLL_THUMB_IDLE_MS = 800
const SCROLL_THUMB_MIN_HEIGHT = 24
/** So near to an end counts as being there: offsets are fractions of a pixel on dense screens. */
const EDGE = 1

// The viewport counts from the newest message: its offset is 0 there and below zero before it.

const distanceToStart = ({ scrollTop, scrollHeight, clientHeight }: HTMLElement): number =>
  scrollHeight - clientHeight + scrollTop

const overflows = ({ scrollHeight, clientHeight }: HTMLElement): boolean =>
  scrollHeight - clientHeight > EDGE

/** Whether everything is in sight. A viewport that is hidden itself shows nothing. */
export const fits = (viewport: HTMLElement): boolean =>
  viewport.clientHeight > 0 && !overflows(viewport)

const isAtStart = (viewport: HTMLElement): boolean =>
  overflows(viewport) && distanceToStart(viewport) <= EDGE

/** Sizes and places the thumb. Where there is nothing to scroll, there is none. */
function positionScrollThumb(viewport: HTMLElement, thumb: HTMLElement): boolean {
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
  /** How long the content was when its start was reached. Older messages make another start. */
  let reachedAt: number | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function noteArrival(): void {
    const before = reachedAt
    reachedAt = isAtStart(viewport) ? viewport.scrollHeight : undefined
    if (reachedAt !== undefined && reachedAt !== before) onReachHistoryStart()
  }

  function scroll(): void {
    noteArrival()
    if (!positionScrollThumb(viewport, thumb)) return
    thumb.dataset.shown = 'true'
    clearTimeout(timer)
    timer = setTimeout(() => delete thumb.dataset.shown, SCROLL_THUMB_IDLE_MS)
  }

  /** The engine keeps the newest message in sight only from the very end. */
  function snapToEnd(): void {
    if (viewport.scrollTop >= -EDGE) viewport.scrollTop = 0
  }

  const sizes = new ResizeObserver(() => {
    noteArrival()
    positionScrollThumb(viewport, thumb)
    if (fits(viewport)) onFit()
  })
  for (const element of [viewport, ...viewport.children]) sizes.observe(element)
  viewport.addEventListener('scroll', scroll)
  viewport.addEventListener('scrollend', snapToEnd)

  return () => {
    viewport.removeEventListener('scroll', scroll)
    viewport.removeEventListener('scrollend', snapToEnd)
    sizes.disconnect()
    clearTimeout(timer)
  }
}
