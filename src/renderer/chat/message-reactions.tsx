import { useLayoutEffect, useRef } from 'react'
import type { ReactionGroup } from '../../bridge/chat/index.ts'
import { Avatar } from '../product-ui/index.ts'
import { t } from './chat-text.ts'
import { EmojiGlyph } from './emoji-glyph.tsx'
import type { BubbleProps } from './message-bodies.ts'
import type { OpenChat } from './open-chat.ts'
import './message-reactions.css'

const MAX_HEIGHT = 80
const ROW_HEIGHT = 24
/** No rail has room for more. A stranger could send thousands. */
const MOST_PILLS = 30
/** As many fit into the rail, however wide each of them is. */
const ALWAYS_FIT = 6
const MOST_FACES = 3

/** Of those who reacted, the user first, as far as there are pictures of them. */
function facesOf({ place, thread }: OpenChat, { mine, count }: ReactionGroup): string[] {
  const header = thread.view.get().page?.header ?? place.conversation
  const faces = [
    mine ? place.accountAvatarUrl?.() : undefined,
    count > (mine ? 1 : 0) ? header.avatarUrl : undefined,
  ]
  return faces.filter((face) => face !== undefined).slice(0, MOST_FACES)
}

/** Who feels what about a message. A click takes back what is one's own. */
export function MessageReactions({
  chat,
  message: { id: messageId, reactions },
  isInert,
}: BubbleProps & { isInert: boolean }) {
  const rail = useRef<HTMLDivElement>(null)
  const shown = reactions.slice(0, MOST_PILLS)

  // What is cut off cannot be reached by keyboard either.
  useLayoutEffect(() => {
    const element = rail.current
    if (!element || shown.length <= ALWAYS_FIT) return
    const sizes = new ResizeObserver(() => {
      for (const pill of element.children as HTMLCollectionOf<HTMLElement>) {
        pill.inert = pill.offsetTop - element.offsetTop + ROW_HEIGHT > MAX_HEIGHT
      }
    })
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [shown.length])

  function takeBack(emoji: string): void {
    void chat.thread.execute({ action: 'set-reaction', messageId, emoji, selected: false })
  }

  return (
    <div ref={rail} className="message-reactions" inert={isInert}>
      {shown.map((reaction) => {
        const { emoji, count, mine } = reaction
        const number = count > 99 ? '99+' : `${count}`
        const content = (
          <>
            <EmojiGlyph emoji={emoji} size={16} fallbackSize={15} />
            <span className="reaction-faces">
              {facesOf(chat, reaction).map((url) => (
                <Avatar key={url} url={url} size={16} />
              ))}
            </span>
            {count > 1 && number}
          </>
        )
        return mine ? (
          <button
            key={emoji}
            type="button"
            aria-label={`${t('移除')} ${emoji} ${number}`}
            onClick={() => takeBack(emoji)}
          >
            {content}
          </button>
        ) : (
          <span key={emoji} role="img" aria-label={`${emoji} ${number}`}>
            {content}
          </span>
        )
      })}
    </div>
  )
}
