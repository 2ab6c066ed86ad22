import type { ReactNode } from 'react'
import './waiting-text.css'

const ENDING = /(?:\.\.\.|…)+$/

/** Lets the dots at the end of a text pulse, as a sign that something is under way. */
export function waitingText(label: string): ReactNode {
  const dots = ENDING.exec(label)?.[0]
  if (!dots) return label
  return (
    <>
      {label.slice(0, -dots.length)}
      <span className="waiting-dots">
        {dots}
        {/* Each shows a third of the same dots. */}
        <span aria-hidden data-dots={dots} />
        <span aria-hidden data-dots={dots} />
        <span aria-hidden data-dots={dots} />
      </span>
    </>
  )
}
