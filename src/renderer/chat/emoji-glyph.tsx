import { emojiImage } from '@quorl/ui-shared/emoji'
import './emoji-glyph.css'

interface EmojiGlyphProps {
  /** Any text: peers choose what they like. */
  emoji: string
  size: number
  /** Of an emoji that has no picture. */
  fallbackSize?: number
}

/** Says nothing to screen readers, and leaves clicks to the control around it. */
export function EmojiGlyph({ emoji, size, fallbackSize = size }: EmojiGlyphProps) {
  const src = emojiImage(emoji)
  return src ? (
    <img className="emoji-glyph" src={src} width={size} height={size} alt="" draggable={false} />
  ) : (
    <span className="emoji-glyph" style={{ fontSize: fallbackSize }} aria-hidden>
      {emoji}
    </span>
  )
}
