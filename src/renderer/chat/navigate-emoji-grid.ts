import type { KeyboardEvent } from 'react'

/** Of the grid, as the stylesheet draws it. */
const COLUMNS = 8

/** How far a key leads, in a grid that is read from left to right. */
const STEPS: Readonly<Record<string, number>> = {
  ArrowLeft: -1,
  ArrowRight: 1,
  ArrowUp: -COLUMNS,
  ArrowDown: COLUMNS,
  Home: Number.NEGATIVE_INFINITY,
  End: Number.POSITIVE_INFINITY,
}

/** Moves the focus among the emoji of a picker, and from the top row to the buttons above it. */
export function navigateEmojiGrid(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget: grid, target } = event
  const buttons = [...grid.querySelectorAll('button')]
  const from = buttons.indexOf(target as HTMLButtonElement)
  if (!Object.hasOwn(STEPS, key) || from < 0) return
  event.preventDefault()
  event.stopPropagation()
  const isSideways = key === 'ArrowLeft' || key === 'ArrowRight'
  const isMirrored = isSideways && getComputedStyle(grid).direction === 'rtl'
  const to = from + (isMirrored ? -STEPS[key] : STEPS[key])
  const isAbove = key === 'ArrowUp' && to < 0
  const toolbar = isAbove ? grid.parentElement?.querySelector('[role="toolbar"]') : undefined
  const above = toolbar?.querySelectorAll('button')[from]
  const last = buttons.length - 1
  ;(above ?? buttons[Math.max(0, Math.min(to, last))]).focus()
}
