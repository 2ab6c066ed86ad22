import { useLayoutEffect, useRef } from 'react'
import { useStore } from '../state/index.ts'
import type { OpenChat } from './open-chat.ts'
import './focus-band.css'

const MARGIN = 3

/** Leads the eye to the message that the program shows first, and brings it into sight. */
export function FocusBand({ chat: { thread } }: { chat: OpenChat }) {
  const { page, blocks, visible } = useStore(thread.view)
  const focus = visible ? page?.focus : undefined
  const isThere = focus && blocks?.some(({ rows }) => rows.some(({ id }) => id === focus.messageId))
  if (!focus || !isThere) return null
  const { focusId, messageId } = focus
  return (
    <Band
      key={focusId}
      messageId={messageId}
      onDone={() => void thread.execute({ action: 'clear-focus', focusId })}
    />
  )
}

function Band({ messageId, onDone }: { messageId: string; onDone: () => void }) {
  const band = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const element = band.current
    const list = element?.parentElement
    const row = list?.querySelector(`[data-message-id="${CSS.escape(messageId)}"]`)
    const viewport = list?.closest('.desktop-messages-viewport')
    if (!element || !list || !row || !viewport) return

    function place(): void {
      if (!element || !list || !row) return
      const { top, height } = row.getBoundingClientRect()
      element.style.insetBlockStart = `${top - list.getBoundingClientRect().top - MARGIN}px`
      element.style.blockSize = `${height + 2 * MARGIN}px`
    }
    const isTall = row.getBoundingClientRect().height > viewport.clientHeight
    row.scrollIntoView({ block: isTall ? 'start' : 'center' })
    const sizes = new ResizeObserver(place)
    sizes.observe(list)
    sizes.observe(row)
    return () => sizes.disconnect()
  }, [messageId])

  return <div ref={band} className="focus-band" aria-hidden onAnimationEnd={onDone} />
}
