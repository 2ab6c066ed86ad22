interface Box {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

interface Size {
  readonly width: number
  readonly height: number
}

/** What the card is about: whom the chat is with, or one of many. */
export type PopoverOrigin = 'conversation' | 'message-author'

/** Where the card belongs, in pixels of the window: by its anchor, and inside whatever its size. */
export function placePopover(origin: PopoverOrigin, anchor: Box, card: Size, window: Size) {
  const isBelow = origin === 'conversation'
  const top = isBelow ? anchor.bottom - 1 : anchor.top
  let left = isBelow ? anchor.left + 16 : anchor.right + 10
  if (left + card.width > window.width) {
    left = isBelow ? anchor.right - card.width : anchor.left - card.width - 10
  }
  return {
    left: Math.max(0, Math.min(left, window.width - card.width)),
    top: Math.max(0, Math.min(top, window.height - card.height)),
  }
}
