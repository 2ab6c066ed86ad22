import {
  Fragment,
  memo,
  startTransition,
  useEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { FocusBand } from './focus-band.tsx'
import { type MessageBlock, newestOf } from './message-blocks.ts'
import { projectMessageList } from './message-list-projection.ts'
import { MessageRow } from './message-row.tsx'
import type { OpenChat } from './open-chat.ts'
import { painted } from './painted.ts'
import { isMessage, type ThreadRow } from './thread-page.ts'
import { useIsSelecting } from './use-is-selecting.ts'
import './message-list.css'

/** A message of one line with the gap below it: the guess for rows that were never in sight. */
const ROW_HEIGHT = 40

interface MessageListProps {
  chat: OpenChat
  blocks: readonly MessageBlock<ThreadRow>[]
  /** When the present day began. The labels of the days change with it. */
  today: number
}

/** Nothing in here is drawn again while the user types, and of a new snapshot only what changed. */
export const MessageList = memo(function MessageList({ blocks, ...rest }: MessageListProps) {
  const { selection } = rest.chat
  const { selected } = selection
  const isSelecting = useSyncExternalStore(selected.subscribe, () => selected.get().isActive)
  // The first picture holds what fills the window. The rest follows, and gives way to input.
  const [isWhole, setIsWhole] = useState(false)
  useEffect(() => void painted().then(() => startTransition(() => setIsWhole(true))), [])
  const drawn = isWhole ? blocks : newestOf(blocks, Math.ceil(innerHeight / ROW_HEIGHT))

  return (
    // biome-ignore lint/a11y/useSemanticElements: a list element could not hold its rows in blocks
    <div
      role="list"
      className="messages"
      onContextMenu={isSelecting ? (event) => event.preventDefault() : undefined}
    >
      {isWhole && <FocusBand chat={rest.chat} />}
      {drawn.map(({ key, rows }, index) => (
        <Block key={key} rows={rows} above={drawn[index - 1]?.rows.at(-1)} {...rest} />
      ))}
    </div>
  )
})

interface BlockProps extends Omit<MessageListProps, 'blocks'> {
  rows: readonly ThreadRow[]
  /** The last row of the block before, if there is one. */
  above?: ThreadRow
}

const Block = memo(function Block({ chat, rows, above, today }: BlockProps) {
  // Guessed once: while a size in a row's surroundings is set anew, the engine holds no place.
  const [guess] = useState(`auto ${rows.length * ROW_HEIGHT}px`)
  const element = useRef<HTMLDivElement>(null)
  const isSelecting = useIsSelecting(chat.selection, element)
  return (
    <div ref={element} className="message-block" style={{ containIntrinsicBlockSize: guess }}>
      {projectMessageList(rows, above, today).map(({ row, above, dayLabel }) => (
        <Fragment key={row.id}>
          {dayLabel && <p className="message-day">{dayLabel}</p>}
          {isMessage(row) ? (
            <MessageRow
              chat={chat}
              message={row}
              // Only where several people write does a row depend on its neighbour.
              above={row.author && !dayLabel && above && isMessage(above) ? above : undefined}
              isSelecting={isSelecting}
            />
          ) : (
            <p className="message-system">{row.notice}</p>
          )}
        </Fragment>
      ))}
    </div>
  )
})
