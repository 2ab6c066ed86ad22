/*
 * Draws a group's picture with a button that opens a small menu, from which either the built-in
 * pictures or a file can be asked for. The anchor is the menu's whole memory: without one it is
 * closed. The frame is measured when the menu opens and not followed afterwards, so a change of
 * the window's size closes the menu. The choice itself is left to the caller, who also supplies
 * the picture.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import type { UiLocale } from '@quorl/ui-shared/i18n'
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { DesktopMenu, IconButton, type MenuAnchor, Picture } from '../product-ui/index.ts'
import type { GroupCreateText } from './group-create-text.ts'
import './group-avatar-field.css'

/**
 * The centring in `toggle` counts on the menu being this wide; any other width would shift it to
 * one side.
 */
const AVATAR_MENU_WIDTH = 160
const GAP = 8

interface GroupAvatarFieldProps {
  size: 64 | 80
  /** The picture, in that size. */
  children: ReactNode
  labels: Pick<GroupCreateText, 'changeAvatar' | 'chooseAvatar' | 'upload'>
  /** Of the texts. It decides the direction, too. */
  locale: UiLocale
  disabled?: boolean
  /** The menu opens. */
  onOpen?: () => void
  /** The built-in pictures are wanted. */
  onChoose: () => void
  /** A file of the user's is wanted. */
  onPick: () => void
}

/** A group's picture in a form, with a button that gives it another one. */
export function GroupAvatarField({
  size,
  children,
  labels,
  locale,
  disabled = false,
  onOpen,
  onChoose,
  onPick,
}: GroupAvatarFieldProps) {
  const frame = useRef<HTMLDivElement>(null)
  const [anchor, setAnchor] = useState<MenuAnchor>()
  // Disabling the field takes an open menu away at once, even though the anchor is still set.
  const isOpen = anchor !== undefined && !disabled
  const close = () => setAnchor(undefined)

  // As an effect event it calls the latest `close`, so the effect depends on `isOpen` alone and
  // doesn't listen anew after each drawing.
  const leave = useEffectEvent(close)
  useEffect(() => {
    if (!isOpen) return
    const listening = new AbortController()
    addEventListener('resize', () => leave(), { signal: listening.signal })
    return () => listening.abort()
  }, [isOpen])

  function toggle(): void {
    // An open menu gives no place, which clears the anchor. Otherwise the menu is centred below
    // the frame: with a frame 80 wide at left 300 and bottom 200, x is 300 + (80 - 160) / 2 = 260
    // and y is 200 + 8 = 208.
    const place = isOpen ? undefined : frame.current?.getBoundingClientRect()
    setAnchor(
      place && {
        kind: 'point',
        x: place.left + (place.width - AVATAR_MENU_WIDTH) / 2,
        y: place.bottom + GAP,
      },
    )
    if (place) onOpen?.()
  }

  return (
    <div className="group-avatar-field">
      <div ref={frame} className="group-avatar-frame" style={{ inlineSize: size, blockSize: size }}>
        {children}
        <IconButton
          className="avatar-change"
          label={labels.changeAvatar}
          icon={shellAsset('avatarChangeBadge')}
          aria-haspopup="menu"
          aria-expanded={isOpen}
          disabled={disabled}
          onClick={toggle}
        />
      </div>
      <span aria-hidden>{labels.changeAvatar}</span>
      {isOpen && (
        <DesktopMenu
          className="group-avatar-menu"
          label={labels.changeAvatar}
          locale={locale}
          anchor={anchor}
          anchorElement={frame.current}
          items={[
            {
              id: 'choose',
              label: labels.chooseAvatar,
              icon: <Picture {...shellAsset('groupCreateChoose')} />,
            },
            {
              id: 'upload',
              label: labels.upload,
              icon: <Picture {...shellAsset('groupCreateUpload')} />,
            },
          ]}
          onAction={(id) => (id === 'choose' ? onChoose() : onPick())}
          onClose={close}
        />
      )}
    </div>
  )
}
