import type { Direction } from '@quorl/ui-shared/i18n'
import type { HTMLAttributes, KeyboardEvent, MouseEvent } from 'react'
import { isMenuKey, type MenuAnchor } from '../product-ui/index.ts'

interface Place {
  direction?: Direction
  /** Below the pointer and away from the bubble, not over it. */
  isBeside?: boolean
}

/** What a bubble needs to open its menu: by a secondary click, or by the keys that stand for one. */
export function messageMenuTrigger(
  onOpen: ((anchor: MenuAnchor) => void) | undefined,
  { direction = 'ltr', isBeside = false }: Place = {},
): HTMLAttributes<HTMLElement> {
  if (!onOpen) return {}
  const start = direction === 'ltr' ? 'left' : 'right'
  const end = direction === 'ltr' ? 'right' : 'left'
  const align = isBeside ? start : end
  const vertical = isBeside ? 'below' : 'above'
  const open = (x: number, y: number) => onOpen({ kind: 'point', x, y, align, vertical })

  return {
    tabIndex: 0,
    'aria-haspopup': 'menu',
    onContextMenu(event: MouseEvent<HTMLElement>) {
      event.preventDefault()
      event.currentTarget.focus({ preventScroll: true })
      open(event.clientX, event.clientY)
    },
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      if (!isMenuKey(event) || event.target !== event.currentTarget) return
      event.preventDefault()
      const box = event.currentTarget.getBoundingClientRect()
      open(box[end], box.bottom)
    },
  }
}
