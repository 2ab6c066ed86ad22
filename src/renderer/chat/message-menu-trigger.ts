import type { Direction } from '@quorl/ui-shared/i18n'
import type { HTMLAttributes, KeyboardEvent, MouseEvent } from 'react'
import { isMenuKey, type MenuAnchor } from '../product-ui/index.ts'

/** What a bubble needs to open its menu: by a secondary click, or by the keys that stand for one. */
export function messageMenuTrigger(
  onOpen: ((anchor: MenuAnchor) => void) | undefined,
  direction: Direction = 'ltr',
): HTMLAttributes<HTMLElement> {
  if (!onOpen) return {}
  const align = direction === 'ltr' ? 'right' : 'left'
  const open = (x: number, y: number) => onOpen({ kind: 'point', x, y, align, vertical: 'above' })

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
      open(box[align], box.bottom)
    },
  }
}
