import { shellAsset } from '@quorl/ui-shared/assets'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { t } from '../../chat/index.ts'
import { DesktopMenu, IconButton, Picture } from '../../product-ui/index.ts'
import { attachmentText } from './attachment-text.ts'

interface AttachmentButtonProps {
  disabled: boolean
  onPick: (mode: 'media' | 'file') => void
}

const ITEMS = [
  {
    id: 'media',
    label: attachmentText.media,
    icon: <Picture {...shellAsset('attachmentMenuMedia')} />,
  },
  { id: 'file', label: t('文件'), icon: <Picture {...shellAsset('attachmentMenuFile')} /> },
] as const

/** Opens a menu of what can be sent. */
export function AttachmentButton({ disabled, onPick }: AttachmentButtonProps) {
  const button = useRef<HTMLSpanElement>(null)
  const [opened, setOpened] = useState<{ byKey: boolean; x: number; y: number }>()
  const isOpen = opened !== undefined && !disabled

  function open(byKey: boolean): void {
    const box = button.current?.firstElementChild?.getBoundingClientRect()
    if (box && !disabled) setOpened({ byKey, x: box.left, y: box.top })
  }

  function press(event: KeyboardEvent): void {
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
    event.preventDefault()
    open(true)
  }

  useEffect(() => {
    if (!isOpen) return
    const close = () => setOpened(undefined)
    const closeByKey = ({ key }: globalThis.KeyboardEvent) => key === 'Escape' && close()
    window.addEventListener('blur', close)
    window.addEventListener('keydown', closeByKey)
    return () => {
      close() // also where the button has been disabled meanwhile
      window.removeEventListener('blur', close)
      window.removeEventListener('keydown', closeByKey)
    }
  }, [isOpen])

  return (
    <>
      <span ref={button}>
        <IconButton
          label={attachmentText.attachment}
          icon={shellAsset('composerAttachment')}
          aria-haspopup="menu"
          aria-expanded={isOpen}
          disabled={disabled}
          onKeyDown={press}
          onClick={(event) => (isOpen ? setOpened(undefined) : open(event.detail === 0))}
        />
      </span>
      {isOpen && (
        <DesktopMenu
          label={attachmentText.attachment}
          items={ITEMS}
          anchor={{ kind: 'point', x: opened.x, y: opened.y, vertical: 'above' }}
          anchorElement={button.current}
          autoFocus={opened.byKey}
          onAction={(mode) => onPick(mode)}
          onClose={() => setOpened(undefined)}
        />
      )}
    </>
  )
}
