import type { KeyboardEvent } from 'react'

/** Whether the key asks for the menu of what has the focus, as a secondary click would. */
export const isMenuKey = ({ key, shiftKey }: KeyboardEvent): boolean =>
  key === 'ContextMenu' || (key === 'F10' && shiftKey)
