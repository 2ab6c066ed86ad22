import type { KeyboardEvent } from 'react'

/** Where a key leads, from the place at `index`; beyond the ends there is nothing. */
const STEPS: Readonly<Record<string, (index: number, count: number) => number>> = {
  ArrowDown: (index) => index + 1,
  ArrowUp: (index, count) => (index < 0 ? count : index) - 1,
  Home: () => 0,
  End: (_, count) => count - 1,
}

interface StepOptions {
  /** Whether the last leads on to the first, and back. */
  wraps?: boolean
  /** Whose buttons they are, if only some of those that hear the key. */
  area?: Element
  /** What the key stands for, where the buttons don't lie below each other. */
  key?: string
}

/** Moves the focus among the buttons of a list, for its `onKeyDown`. Gives the one that has it now. */
export function stepByArrows(
  event: KeyboardEvent<HTMLElement>,
  { wraps = false, area = event.currentTarget, key = event.key }: StepOptions = {},
): HTMLButtonElement | undefined {
  const step = STEPS[key]
  if (!step) return undefined
  const buttons = [...area.querySelectorAll<HTMLButtonElement>('button:enabled')]
  const from = buttons.indexOf(document.activeElement as HTMLButtonElement)
  const next = step(from, buttons.length)
  const button = wraps ? buttons.at(next % buttons.length) : buttons[next]
  event.preventDefault()
  button?.focus()
  return button
}
