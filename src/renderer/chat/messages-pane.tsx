/*
 * Switches an open chat between its usual frame and the one for marking messages. The selection's
 * store decides which: marking replaces the header and the composer and removes the banners. The
 * viewport keeps its place among the children either way, so it is not mounted anew. A status
 * region below it announces the latest arrival.
 */
import { type KeyboardEvent, useSyncExternalStore } from 'react'
import { excerpt } from '../../bridge/chat/index.ts'
import { inOrder, wrapped } from '../product-ui/index.ts'
import { useStore } from '../state/index.ts'
import { wordsOf } from './chat-text.ts'
import { MessageComposer } from './message-composer.tsx'
import { MessageSelectionToolbar } from './message-selection-toolbar.tsx'
import { MessagesViewport } from './messages-viewport.tsx'
import type { OpenChat } from './open-chat.ts'
import { SelectionHeader } from './selection-header.tsx'
import './messages-pane.css'

/** The frame of an open chat. What stands in it is the parts' concern. */
export function MessagesPane({ chat }: { chat: OpenChat }) {
  const { parts, thread, selection } = chat
  const { page, arrival } = useStore(thread.view)
  const { selected } = selection
  // The snapshot is just the flag, so marking one more message does not by itself draw the pane
  // again.
  const isSelecting = useSyncExternalStore(selected.subscribe, () => selected.get().isActive)
  // Without an author the arrival is announced under the name in the page's header.
  const writer = arrival?.author

  function press(event: KeyboardEvent): void {
    // Keys bubble up to here, so an element inside that has already handled Escape keeps it from
    // ending the selection.
    if (!isSelecting || event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    void selection.cancel()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of all that is in it
    <div className="messages-pane" onKeyDown={press}>
      {isSelecting ? (
        <SelectionHeader chat={chat} />
      ) : (
        inOrder(
          parts.map((part) => part.header),
          { chat },
        )
      )}
      {!isSelecting &&
        inOrder(
          parts.map((part) => part.banner),
          { chat },
        )}
      <MessagesViewport chat={chat} />
      <div role="status" className="messages-arrival">
        {arrival && (
          <p key={arrival.id}>
            {writer ? (writer.kind === 'member' ? writer.name : writer.code) : page?.header.name}:{' '}
            {excerpt(wordsOf(arrival.body))}
          </p>
        )}
      </div>
      {isSelecting ? (
        <MessageSelectionToolbar chat={chat} />
      ) : (
        wrapped(
          <MessageComposer chat={chat} />,
          parts.map((part) => part.composer),
          { chat },
        )
      )}
    </div>
  )
}
