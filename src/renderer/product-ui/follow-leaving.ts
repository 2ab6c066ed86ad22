const topOf = (element: Element | null): number => element?.getBoundingClientRect().top ?? 0

/**
 * Tells when the user turns away from what they have opened: by a press or a wheel outside it, or by a
 * scroll that moves its `opener`. The engine scrolls also to hold a reader's place in a chat that
 * grows: then nothing moves.
 */
export function followLeaving(
  opener: Element | null,
  isInside: (target: Node) => boolean,
  leave: (how: 'outside' | 'scroll') => void,
): () => void {
  const openedAt = topOf(opener)
  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }

  function hear({ type, target }: Event): void {
    if (!(target instanceof Node) || isInside(target)) return
    const isMoved = () => target.contains(opener) && Math.abs(topOf(opener) - openedAt) >= 1
    if (type === 'scroll' && !isMoved()) return
    listening.abort() // a wheel is followed by its scroll
    leave(type === 'pointerdown' ? 'outside' : 'scroll')
  }
  for (const type of ['pointerdown', 'wheel', 'scroll']) {
    document.addEventListener(type, hear, options)
  }
  return () => listening.abort()
}
