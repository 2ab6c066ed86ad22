import { type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from './chat-text.ts'
import type { TextRange } from './mention-text.ts'
import { MentionedText } from './mentioned-text.tsx'
import './foldable-text-body.css'

const PREVIEW_LINES = 30

/** Fewer characters than any wrapped line of a bubble holds on average. */
const SHORTEST_LINE = 14

/**
 * The engine lays out all that it is given, also what is hidden, and for some texts the time grows
 * with the square of their length. So a folded text is cut here, far behind its last visible line.
 */
export const FOLDED_LENGTH = 6000

/** Only a text far beyond what a composer takes is unfolded in pieces, each laid out by itself. */
const WHOLE_LENGTH = 100_000
const PIECE = /.{1,10000}/gsu

function unfolded(text: string, mentions?: readonly TextRange[]): ReactNode {
  if (text.length <= WHOLE_LENGTH) return <MentionedText text={text} mentions={mentions} />
  return Array.from(text.matchAll(PIECE), ({ 0: piece, index }) => <span key={index}>{piece}</span>)
}

/** Whether it could be longer than its preview. Only such a text is worth measuring. */
export const canFold = (text: string): boolean =>
  text.length > PREVIEW_LINES &&
  text.length / SHORTEST_LINE + text.split('\n').length > PREVIEW_LINES

interface FoldableTextBodyProps {
  text: string
  mentions?: readonly TextRange[]
  /** Stands at the end of the last line. */
  meta: ReactNode
}

/** Shows the beginning of a very long text, and the rest when it is asked for. */
export function FoldableTextBody({ text, mentions, meta }: FoldableTextBodyProps) {
  const id = useId()
  const body = useRef<HTMLParagraphElement>(null)
  const [isLong, setIsLong] = useState(true)
  const [isExpanded, setIsExpanded] = useState(false)
  const isCut = text.length > FOLDED_LENGTH

  useLayoutEffect(() => {
    if (body.current && !isCut) setIsLong(body.current.scrollHeight > body.current.clientHeight)
  }, [isCut])

  /** What the user looks at stays in place: the text while it grows, the button when it shrinks. */
  function toggle(button: HTMLElement): void {
    const still = isExpanded ? button : body.current
    const viewport = button.closest('.desktop-messages-viewport')
    if (!still || !viewport) return
    const before = still.getBoundingClientRect().top
    flushSync(() => setIsExpanded(!isExpanded))
    viewport.scrollTop += still.getBoundingClientRect().top - before
  }

  if (!isLong) {
    return (
      <>
        <MentionedText text={text} mentions={mentions} />
        {meta}
      </>
    )
  }
  return (
    <>
      <p
        ref={body}
        id={id}
        className="folded-text"
        data-expanded={isExpanded}
        style={{ WebkitLineClamp: PREVIEW_LINES }}
      >
        {isExpanded ? (
          unfolded(text, mentions)
        ) : (
          <MentionedText text={text.slice(0, FOLDED_LENGTH)} mentions={mentions} />
        )}
      </p>
      <button
        type="button"
        className="fold-toggle"
        aria-expanded={isExpanded}
        aria-controls={id}
        onClick={(event) => toggle(event.currentTarget)}
      >
        {t(isExpanded ? '收起' : '展开')}
      </button>
      {meta}
    </>
  )
}
