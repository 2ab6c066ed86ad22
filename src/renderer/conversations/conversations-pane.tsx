import { startTransition, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { ConversationListData } from '../../bridge/conversations/index.ts'
import { type MenuAnchor, stepByArrows } from '../product-ui/index.ts'
import type { ConversationListItem } from './conversation-items.ts'
import { ConversationRow } from './conversation-row.tsx'
import { ConversationsConnectionStatus } from './conversations-connection-status.tsx'
import { ConversationsHeader, type CreateProps, type SearchProps } from './conversations-header.tsx'
import type { ConversationsText } from './conversations-text.ts'
import './conversations-pane.css'

interface ConversationsPaneProps extends SearchProps, CreateProps {
  items: readonly ConversationListItem[]
  /** Whether they are being loaded anew. */
  busy: boolean
  connection: ConversationListData['connection']
  selectedId?: string
  labels: ConversationsText
  onSelect: (id: string) => void
  onOpenConversationMenu: (id: string, anchor: MenuAnchor) => void
  /** A row has come into sight for the first time. */
  onRowMount: (id: string) => void
}

/** For the `ref` of rows: whoever has a thousand of them sees a dozen. */
function watchFor(appear: (id: string) => void, leave: (row: HTMLElement) => void) {
  const observer = new IntersectionObserver((entries) => {
    for (const { isIntersecting, target } of entries) {
      if (!isIntersecting) continue
      observer.unobserve(target)
      appear((target as HTMLElement).dataset.conversationId ?? '')
    }
  })
  return (row: HTMLElement | null) => {
    if (!row) return
    observer.observe(row)
    return () => {
      observer.unobserve(row)
      leave(row)
    }
  }
}

/**
 * The row that has the focus may leave the list, as when it is hidden: whoever has no mouse goes on
 * from the one that takes its place.
 */
function useKeptFocus() {
  const list = useRef<HTMLUListElement>(null)
  /** Where the row stood that has taken the focus with it. */
  const gap = useRef<number>(undefined)

  useLayoutEffect(() => {
    const { current: place } = gap
    gap.current = undefined
    if (place === undefined || document.activeElement !== document.body) return
    const rows = list.current?.querySelectorAll<HTMLElement>('.conversation-row') ?? []
    rows[Math.min(place, rows.length - 1)]?.focus()
  })

  return {
    list,
    /** Asked while the row still stands there. */
    leave(row: HTMLElement): void {
      if (!row.contains(document.activeElement)) return
      gap.current = [...(row.parentElement?.children ?? [])].indexOf(row)
    },
  }
}

/** As many rows as a high window has room for. */
const FIRST_ROWS = 30

/** The first ones are there at once. The others are made a few at a time, once these are drawn. */
function useFirstRowsFirst(items: readonly ConversationListItem[]) {
  const [isWhole, setIsWhole] = useState(false)
  const hasRows = items.length > 0
  useEffect(() => {
    if (!hasRows) return
    const makeOthers = () => startTransition(() => setIsWhole(true))
    const frame = requestAnimationFrame(() => setTimeout(makeOthers))
    return () => cancelAnimationFrame(frame)
  }, [hasRows])
  return isWhole ? items : items.slice(0, FIRST_ROWS)
}

/** The column of conversations, in the order in which they are given. */
export function ConversationsPane({
  items,
  busy,
  connection,
  selectedId,
  labels,
  onSelect,
  onOpenConversationMenu,
  onRowMount,
  ...header
}: ConversationsPaneProps) {
  const [focusedId, setFocusedId] = useState<string>()
  const { list, leave } = useKeptFocus()
  const [watch] = useState(() => watchFor(onRowMount, leave))
  const rows = useFirstRowsFirst(items)
  const has = (id?: string) => items.some((item) => item.id === id)
  const tabStop = [focusedId, selectedId].find(has) ?? items[0]?.id

  return (
    <div className="conversations-pane">
      <ConversationsHeader {...header} labels={labels} />
      <ConversationsConnectionStatus connection={connection} labels={labels} />
      <ul
        ref={list}
        className="conversations-list"
        aria-label={labels.list}
        aria-busy={busy}
        onKeyDown={(event) => stepByArrows(event)}
      >
        {rows.map((item) => (
          <ConversationRow
            key={item.id}
            {...item}
            watch={watch}
            selected={item.id === selectedId}
            isTabStop={item.id === tabStop}
            labels={labels.row}
            onSelect={onSelect}
            onOpenMenu={onOpenConversationMenu}
            onFocus={setFocusedId}
          />
        ))}
      </ul>
    </div>
  )
}
