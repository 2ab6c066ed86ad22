/*
 * Draws a message's reactions as pills with an emoji, a few faces and a count, in a rail no taller
 * than three rows. Own reactions are buttons that send their removal to the thread, the others are
 * plain images. After layout an observer makes the pills beyond that height inert, and repeats
 * this when the rail changes size.
 */
import { useLayoutEffect, useRef } from 'react'
import type { ReactionGroup } from '../../bridge/chat/index.ts'
import { isSecondClick, ProfileAvatar } from '../product-ui/index.ts'
import { t } from './chat-text.ts'
import { EmojiGlyph } from './emoji-glyph.tsx'
import type { BubbleProps, OpenChat } from './open-chat.ts'
import type { MessageRow } from './thread-page.ts'
import './message-reactions.css'

const REACT_ROW_H = 24
const REACT_ROW_GAP = 4
const REACT_MAX_ROWS = 3
/**
 * Three rows and the two gaps between them: 3 * 24 + 2 * 4 = 80 pixels.
 */
const REACT_MAX_H = REACT_MAX_ROWS * REACT_ROW_H + (REACT_MAX_ROWS - 1) * REACT_ROW_GAP
const REACT_MAX_W = 262
const GROUP_REACT_MAX_W = 296
/** No rail has room for more. A stranger could send thousands. */
const MOST_PILLS = 30
/** Of a large group. The number beside them counts all. */
const MOST_FACES = 3

/** Of those who reacted, the user first. */
function facesOf(
  { place, thread }: OpenChat,
  { reactionParticipants = {} }: MessageRow,
  { emoji, mine, count }: ReactionGroup,
): string[] {
  if (place.conversation.kind !== 'direct') {
    const people = Object.hasOwn(reactionParticipants, emoji) ? reactionParticipants[emoji] : []
    // The sort is stable, so the others keep their order behind the user. People without a picture
    // drop out before the cut, so they take no place from those who have one.
    return people
      .toSorted((a, b) => Number(b.mine) - Number(a.mine))
      .flatMap(({ author }) => author.avatarUrl ?? [])
      .slice(0, MOST_FACES)
  }
  const header = thread.view.get().page?.header ?? place.conversation
  // The other side shows only if the count exceeds the user's own reaction: mine with a count of 1
  // gives one face, mine with 2 gives both.
  const faces = [
    mine ? place.accountAvatarUrl?.() : undefined,
    count > (mine ? 1 : 0) ? header.avatarUrl : undefined,
  ]
  return faces.filter((face) => face !== undefined)
}

/** Who feels what about a message. A click takes back what is one's own. */
export function MessageReactions({ chat, message, isInert }: BubbleProps & { isInert: boolean }) {
  const { id: messageId, reactions } = message
  const rail = useRef<HTMLDivElement>(null)
  const shown = reactions.slice(0, MOST_PILLS)

  // What is cut off cannot be reached by keyboard either. Every row has room for one at least.
  useLayoutEffect(() => {
    const element = rail.current
    // Three pills fill three rows at worst, so nothing can be cut off and no observer is needed.
    if (!element || reactions.length <= REACT_MAX_ROWS) return
    const pills = element.children as HTMLCollectionOf<HTMLElement>
    const sizes = new ResizeObserver(() => {
      for (const pill of pills) {
        // A pill in the third row starts at 56 and ends at 80, which still fits. In the fourth it
        // would end at 108 and becomes inert.
        pill.inert = pill.offsetTop - element.offsetTop + REACT_ROW_H > REACT_MAX_H
      }
    })
    sizes.observe(element)
    return () => {
      sizes.disconnect()
      // The next run may return early, and a pill that stays would otherwise remain inert for
      // good.
      for (const pill of pills) pill.inert = false
    }
  }, [reactions])

  function takeBack(emoji: string): void {
    void chat.thread.execute({ action: 'set-reaction', messageId, emoji, selected: false })
  }

  const width = chat.place.conversation.kind === 'direct' ? REACT_MAX_W : GROUP_REACT_MAX_W
  return (
    <div
      ref={rail}
      className="message-reactions"
      style={{ maxInlineSize: `min(100%, ${width}px)`, maxBlockSize: REACT_MAX_H }}
      inert={isInert}
    >
      {shown.map((reaction) => {
        const { emoji, count, mine } = reaction
        // A count of 100 reads '99+'. A count of 1 is spoken in the label but not drawn.
        const number = count > 99 ? '99+' : `${count}`
        const content = (
          <>
            <EmojiGlyph emoji={emoji} size={16} fallbackSize={15} />
            <span className="reaction-faces">
              {facesOf(chat, message, reaction).map((url, place) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: two members may look the same
                <ProfileAvatar key={place} url={url} size={16} />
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
            onClick={(event) => !isSecondClick(event) && takeBack(emoji)}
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
