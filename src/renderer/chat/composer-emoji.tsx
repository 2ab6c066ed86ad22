import { shellAsset } from '@quorl/ui-shared/assets'
import { type MouseEvent, type RefObject, useState } from 'react'
import { DesktopMenu, IconButton, type MenuAnchor } from '../product-ui/index.ts'
import { chatText } from './chat-text.ts'
import { MessageEmojiPicker } from './message-emoji-picker.tsx'

const MENU_GAP = 8

interface ComposerEmojiProps {
  input: RefObject<HTMLTextAreaElement | null>
  disabled: boolean
}

/** Puts an emoji where the caret is, or was. */
export function ComposerEmoji({ input, disabled }: ComposerEmojiProps) {
  const [open, setOpen] = useState<{ button: Element; anchor: MenuAnchor }>()
  if (disabled && open) setOpen(undefined)

  function toggleEmojiPicker({ currentTarget: button }: MouseEvent): void {
    const { left: x, top } = button.getBoundingClientRect()
    const anchor = { kind: 'point', x, y: top - MENU_GAP, vertical: 'above' } as const
    setOpen(open ? undefined : { button, anchor })
  }

  function insertEmoji(emoji: string): void {
    input.current?.focus({ preventScroll: true })
    // The only way into a text area that it can undo. It goes on like typing.
    document.execCommand('insertText', false, emoji)
  }

  return (
    <>
      <IconButton
        label={chatText.emoji}
        icon={shellAsset('composerEmoji')}
        disabled={disabled}
        aria-haspopup="dialog"
        aria-expanded={open !== undefined}
        onClick={toggleEmojiPicker}
      />
      {open && (
        <DesktopMenu
          label={chatText.emoji}
          items={[]}
          panel={<MessageEmojiPicker />}
          anchor={open.anchor}
          anchorElement={open.button}
          onAction={insertEmoji}
          onClose={(reason) => {
            setOpen(undefined)
            if (reason === 'action') input.current?.focus({ preventScroll: true })
          }}
        />
      )}
    </>
  )
}
