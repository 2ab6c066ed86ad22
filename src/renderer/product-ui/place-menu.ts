/** Where a menu belongs, in pixels of the window. */
export type MenuAnchor =
  | {
      readonly kind: 'point'
      readonly x: number
      readonly y: number
      /** Which of the menu's edges lies there. Without it, the left one. */
      readonly align?: 'left' | 'right'
      /** On which side of the point it opens. Without it, below. */
      readonly vertical?: 'below' | 'above'
    }
  | {
      readonly kind: 'rect'
      readonly left: number
      readonly top: number
      readonly right: number
      readonly bottom: number
      /** Whose edges are flush. Without it, the left ones. */
      readonly align?: 'left' | 'right'
    }

interface Size {
  readonly width: number
  readonly height: number
}

/** Before or behind a point on one axis, and on its other side where the room ends. */
function beside(at: number, length: number, room: number, isBefore: boolean): number {
  const fits = isBefore ? at - length >= 0 : at + length <= room
  return isBefore === fits ? at - length : at
}

const clamp = (value: number, most: number) => Math.max(0, Math.min(value, most))

/** Next to its anchor and inside the window, however large it is. */
export function placeMenu(anchor: MenuAnchor, size: Size, viewport: Size) {
  const lengths = [size.width, size.height, viewport.width, viewport.height]
  const places = Object.values(anchor).filter((value) => typeof value === 'number')
  if (![...lengths, ...places].every(Number.isFinite) || Math.min(...lengths) < 0) {
    throw new Error('ERR_MENU_GEOMETRY')
  }
  const width = Math.min(size.width, viewport.width)
  const height = Math.min(size.height, viewport.height)
  const isRight = anchor.align === 'right'
  let left: number
  let top: number
  if (anchor.kind === 'point') {
    left = beside(anchor.x, width, viewport.width, isRight)
    top = beside(anchor.y, height, viewport.height, anchor.vertical === 'above')
  } else {
    left = isRight ? anchor.right - width : anchor.left
    if (left + width > viewport.width) left = anchor.right - width
    if (left < 0 && isRight) left = anchor.left
    top = anchor.bottom + height > viewport.height ? anchor.top - height : anchor.bottom
  }
  return {
    left: clamp(left, viewport.width - width),
    top: clamp(top, viewport.height - height),
    maxWidth: viewport.width,
    maxHeight: viewport.height,
  }
}
