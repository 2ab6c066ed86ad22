import { commonEmojis, FLUENT_EMOJIS } from '@quorl/ui-shared/emoji'
import type { ReactNode } from 'react'
import { chatText } from './chat-text.ts'
import { EmojiGlyph } from './emoji-glyph.tsx'
import { navigateEmojiGrid } from './navigate-emoji-grid.ts'
import './message-emoji-picker.css'

const EMOJI_PICKER_GLYPH_SIZE = 22
/** Letters of this size are as large as the pictures. */
const TEXT_SIZE = 18

/** As large as in the picker. */
export const PickerGlyph = ({ emoji }: { emoji: string }) => (
  <EmojiGlyph emoji={emoji} size={EMOJI_PICKER_GLYPH_SIZE} fallbackSize={TEXT_SIZE} />
)

const pickerEmojis = [
  ...commonEmojis,
  ...FLUENT_EMOJIS.filter((emoji) => !commonEmojis.includes(emoji)),
]

interface MessageEmojiPickerProps {
  /** Stands above the emoji. */
  toolbar?: ReactNode
  /** Those that are pressed, where buttons can be. */
  selected?: readonly string[]
}

/** The panel of a menu, which hears what was chosen. */
export const MessageEmojiPicker = ({ toolbar, selected }: MessageEmojiPickerProps) => (
  <div className="emoji-picker">
    {toolbar}
    <p>{chatText.commonEmoji}</p>
    {/* biome-ignore lint/a11y/noStaticElementInteractions: it moves the focus among its buttons */}
    <div data-emoji-grid onKeyDown={navigateEmojiGrid}>
      {pickerEmojis.map((emoji) => (
        <button
          key={emoji}
          type="button"
          tabIndex={-1}
          aria-label={emoji}
          aria-pressed={selected?.includes(emoji)}
          data-popup-action={emoji}
        >
          <PickerGlyph emoji={emoji} />
        </button>
      ))}
    </div>
  </div>
)
