import { shellAsset } from '@quorl/ui-shared/assets'
import { type MouseEvent, useState } from 'react'
import { DesktopMenu, IconButton, type MenuAnchor } from '../product-ui/index.ts'
import { chatText } from './chat-text.ts'
import type { ComposerField } from './composer-field.ts'
import { MessageEmojiPicker } from './message-emoji-picker.tsx'

const MENU_GAP = 8

interface ComposerEmojiProps {
  field: ComposerField
  disabled: boolean
}

/** Puts an emoji where the caret is, or was. */
export function ComposerEmoji({ field, disabled }: ComposerEmojiProps) {
  const [open, setOpen] = useState<{ button: Element; anchor: MenuAnchor }>()
  if (disabled && open) setOpen(undefined)

  function toggleEmojiPicker({ currentTarget: button }: MouseEvent): void {
    const { left: x, top } = button.getBoundingClientRect()
    const anchor = { kind: 'point', x, y: top - MENU_GAP, vertical: 'above' } as const
    setOpen(open ? undefined : { button, anchor })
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
          onAction={(emoji) => field.insert(emoji)}
          onClose={(reason) => {
            setOpen(undefined)
            if (reason === 'action') field.focus()
          }}
        />
      )}
    </>
  )
}
