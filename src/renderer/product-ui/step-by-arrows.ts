import type { KeyboardEvent } from 'react'

/** Where a key leads, from the place at `index`; beyond the ends there is nothing. */
const STEPS: Readonly<Record<string, (index: number, count: number) => number>> = {
  ArrowDown: (index) => index + 1,
  ArrowUp: (index) => index - 1,
  Home: () => 0,
  End: (_, count) => count - 1,
}

/** Moves the focus among the buttons of a list, for its `onKeyDown`. Gives the one that has it now. */
export function stepByArrows(
  event: KeyboardEvent<HTMLElement>,
  { wraps = false } = {},
): HTMLButtonElement | undefined {
  const step = STEPS[event.key]
  if (!step) return undefined
  const buttons = [...event.currentTarget.querySelectorAll('button')]
  const from = buttons.indexOf(document.activeElement as HTMLButtonElement)
  const next = step(from, buttons.length)
  const button = wraps ? buttons.at(next % buttons.length) : buttons[next]
  event.preventDefault()
  button?.focus()
  return button
}
