import { type RefObject, useLayoutEffect, useRef } from 'react'
import { mentionSegments, type OpenChat } from '../chat/index.ts'
import { useStore } from '../state/index.ts'

interface MentionMirrorProps {
  chat: OpenChat
  /** What holds the text area. */
  around: RefObject<HTMLElement | null>
}

/**
 * Shows the draft behind its text area, which has only one colour: while somebody is named, the area
 * shows nothing but its caret.
 */
export function MentionMirror({ chat: { thread, field }, around }: MentionMirrorProps) {
  const { text, mentions = [] } = useStore(thread.draft)
  useStore(field.view) // it may be another text area
  const layer = useRef<HTMLDivElement>(null)
  const isColoured = mentions.length > 0

  useLayoutEffect(() => {
    const area = around.current?.querySelector('textarea')
    const mirror = layer.current
    if (!area || !mirror || !isColoured) return
    const follow = () => {
      mirror.style.inlineSize = `${area.clientWidth}px`
      mirror.scrollTop = area.scrollTop
    }
    queueMicrotask(follow) // a new text area is about to get its text
    area.addEventListener('scroll', follow, { passive: true })
    return () => area.removeEventListener('scroll', follow)
  })

  if (!isColoured) return null
  return (
    <div ref={layer} className="mention-mirror" dir="auto" aria-hidden>
      {mentionSegments(text, mentions).map(({ text: part, mention }, index) =>
        // biome-ignore lint/suspicious/noArrayIndexKey: a part is nothing but its place
        mention ? <mark key={index}>{part}</mark> : part,
      )}
      {/* Else a last line without letters would have no height. */}
      {'\u200b'}
    </div>
  )
}
