/*
 * Renders a rail of letters that can be pressed, dragged along or stepped through with the arrow
 * keys, and reports the letter to jump to. A drag lives in a ref from the press until the pointer
 * capture is lost, and `pick` does nothing outside it. Clicks from the keyboard jump by
 * themselves.
 */
import { type PointerEvent, useLayoutEffect, useRef } from 'react'
import { stepByArrows } from '../product-ui/index.ts'
import './contact-index-bar.css'

interface ContactIndexBarProps {
  letters: readonly string[]
  /** Its name for screen readers. */
  label: string
  current?: string
  onJump: (letter: string) => void
}

/** A press on one of the letters, and wherever it leads along the rail. */
interface Drag {
  readonly centres: readonly number[]
  picked?: number
}

/** The letters that names begin with, to go straight to each. */
export function ContactIndexBar({ letters, label, current, onJump }: ContactIndexBarProps) {
  const rail = useRef<HTMLElement>(null)
  const drag = useRef<Drag>(undefined)
  // An unknown or missing letter falls back to the first, so one button can always be reached by
  // Tab unless the rail is empty.
  const active = current !== undefined && letters.includes(current) ? current : letters[0]

  // biome-ignore lint/correctness/useExhaustiveDependencies: it follows the letter
  useLayoutEffect(() => {
    // Scrolling during a drag would move the letters away from the centres measured at its start.
    if (drag.current) return
    rail.current?.querySelector('[aria-current="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [active])

  function pick(y: number): void {
    if (!drag.current) return
    // With centres 10, 30 and 50, a pointer at 38 is 28, 8 and 12 away, so the second letter is
    // picked. A tie goes to the earlier one, and an empty rail gives index -1 and no letter.
    const distances = drag.current.centres.map((centre) => Math.abs(centre - y))
    const nearest = distances.indexOf(Math.min(...distances))
    const letter = letters[nearest]
    if (letter === undefined || nearest === drag.current.picked) return
    drag.current.picked = nearest
    onJump(letter)
  }

  function begin({ button, pointerId, clientY, currentTarget }: PointerEvent<HTMLElement>): void {
    if (button !== 0) return
    const boxes = [...currentTarget.children].map((letter) => letter.getBoundingClientRect())
    drag.current = { centres: boxes.map(({ top, height }) => top + height / 2) }
    // Keeps the moves coming when the pointer leaves the rail; only its height counts.
    currentTarget.setPointerCapture(pointerId)
    pick(clientY)
  }

  return (
    <nav
      ref={rail}
      className="contact-index-bar"
      aria-label={label}
      onPointerDown={begin}
      onPointerMove={({ clientY }) => pick(clientY)}
      onLostPointerCapture={() => {
        drag.current = undefined
      }}
      onKeyDown={(event) => stepByArrows(event)}
    >
      {letters.map((letter) => (
        <button
          key={letter}
          type="button"
          aria-current={letter === active}
          tabIndex={letter === active ? 0 : -1}
          // A press has jumped already.
          onClick={({ detail }) => detail === 0 && onJump(letter)}
        >
          {letter}
        </button>
      ))}
    </nav>
  )
}
