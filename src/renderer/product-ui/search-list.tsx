import { shellAsset } from '@quorl/ui-shared/assets'
import { type ReactNode, useRef, useState } from 'react'
import type { LoadState } from '../../bridge/index.ts'
import { latest } from '../state/index.ts'
import { SearchField } from './search-field.tsx'
import { stepByArrows } from './step-by-arrows.ts'
import { waitingText } from './waiting-text.tsx'
import './search-list.css'

export interface SearchListText {
  search: string
  /** What the rows are. */
  list: string
  loading: string
  /** A button that tries again. */
  failed: string
  empty: string
  noResults: (query: string) => string
}

interface SearchListProps<Row> {
  labels: SearchListText
  /** What the rows answer. The field begins with it, and then goes its own way. */
  query: string
  rows?: LoadState<readonly Row[]>
  /** Something has failed that the rows don't tell of. */
  failed?: boolean
  /** Searches at Enter or when nothing is left, not at every key. */
  byEnter?: boolean
  /** Nobody can search now, nor try again. */
  readOnly?: boolean
  /** What stands in the list above everything else. */
  above?: ReactNode
  onSearch: (query: string) => void
  /** The end is near. It is said more than once. */
  onReachEnd?: () => void
  /** Draws the rows: buttons out of the tab order, because the arrow keys lead through them. */
  children: (rows: readonly Row[]) => ReactNode
}

const NEAR_PX = 24

/** A field and the list of what was found by it. */
export function SearchList<Row>({
  labels,
  query,
  rows,
  failed = false,
  byEnter = false,
  readOnly = false,
  above,
  onSearch,
  onReachEnd,
  children,
}: SearchListProps<Row>) {
  const [text, setText] = useState(query)
  const list = useRef<HTMLDivElement>(null)
  const answer = byEnter || text === query ? rows : undefined
  const known = answer && latest(answer)
  const isFailed = failed || answer?.status === 'failed'
  const isLoading = !isFailed && answer?.status !== 'ready'

  function search(wanted: string): void {
    list.current?.scrollTo(0, 0)
    onSearch(wanted)
  }

  function change(next: string): void {
    setText(next)
    if (!byEnter || next === '') search(next)
  }

  function approachEnd({ currentTarget: area }: { currentTarget: HTMLElement }): void {
    if (area.scrollHeight - area.clientHeight - area.scrollTop <= NEAR_PX) onReachEnd?.()
  }

  function status(): ReactNode {
    if (isFailed && !readOnly) {
      return (
        <button
          type="button"
          className="search-retry"
          onClick={() => {
            list.current?.focus() // the button is about to go
            search(text)
          }}
        >
          {labels.failed}
        </button>
      )
    }
    if (isFailed) return <p role="status">{labels.failed}</p>
    if (known && known.length > 0) return null
    if (isLoading) return <p role="status">{waitingText(labels.loading)}</p>
    return <p role="status">{query.trim() ? labels.noResults(query.trim()) : labels.empty}</p>
  }

  return (
    <>
      <SearchField
        label={labels.search}
        icon={shellAsset('messageForwardSearch')}
        value={text}
        readOnly={readOnly}
        onChangeText={change}
        onEnter={() => {
          if (byEnter && !readOnly) search(text)
        }}
      />
      {/* biome-ignore lint/a11y/useSemanticElements: it is a place to scroll in, not a form's part */}
      <div
        ref={list}
        role="group"
        aria-label={labels.list}
        aria-busy={isLoading}
        className="search-list"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys that scroll and step work here
        tabIndex={0}
        onScroll={approachEnd}
        onWheel={(event) => {
          if (event.deltaY > 0) approachEnd(event)
        }}
        onKeyDown={(event) => {
          stepByArrows(event)
          if (['ArrowDown', 'End', 'PageDown'].includes(event.key)) approachEnd(event)
        }}
      >
        {above}
        {status()}
        {known && children(known)}
      </div>
    </>
  )
}
