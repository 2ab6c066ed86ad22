import { useEffectEvent, useLayoutEffect, useState } from 'react'
import type { MenuAnchor } from '../product-ui/index.ts'

/** Where a menu belongs that hangs on an element, also after the window has changed its size. */
export function useMenuAnchor(
  trigger: Element,
  anchorAt: (box: DOMRect) => MenuAnchor,
): MenuAnchor {
  const measure = () => anchorAt(trigger.getBoundingClientRect())
  const [anchor, setAnchor] = useState(measure)
  const follow = useEffectEvent(() => setAnchor(measure()))
  useLayoutEffect(() => {
    const sizes = new ResizeObserver(() => follow())
    sizes.observe(document.documentElement)
    return () => sizes.disconnect()
  }, [])
  return anchor
}
