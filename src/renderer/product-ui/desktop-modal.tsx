import {
  type ComponentPropsWithoutRef,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useEffectEvent,
} from 'react'
import { isSecondClick } from './is-second-click.ts'
import { desktopModals, useDesktopModal } from './use-desktop-modal.ts'
import './desktop-modal.css'

interface DesktopModalProps extends Omit<ComponentPropsWithoutRef<'dialog'>, 'onCancel' | 'open'> {
  /** Selectors of what takes the focus first, and of what gets it when its former place is gone. */
  initialFocus: string
  fallbackFocus?: string
  /** Another key is another question: the dialog starts over. */
  targetKey?: unknown
  /** Leaves the title bar undimmed. */
  insetBackdrop?: boolean
  /** A press beside the dialog. Without it, that does nothing. */
  onBackdrop?: () => void
  /** Escape asks for it. The dialog stays until its owner takes it away. */
  onCancel: () => void
}

/** Whether a dialog's click hit its backdrop. */
function clickedOutsideDesktopDialog(click: MouseEvent<HTMLDialogElement>): boolean {
  const { left, top, right, bottom } = click.currentTarget.getBoundingClientRect()
  const { clientX: x, clientY: y } = click
  return click.target === click.currentTarget && (x < left || x >= right || y < top || y >= bottom)
}

/** A dialog over the page, which can't be reached meanwhile. */
export function DesktopModal({
  initialFocus,
  fallbackFocus,
  targetKey,
  insetBackdrop = false,
  onBackdrop,
  onCancel,
  className = '',
  ...rest
}: DesktopModalProps) {
  const dialog = useDesktopModal(initialFocus, fallbackFocus, targetKey)

  // Left to the engine, the second Escape in a row would close the dialog without asking.
  function press(event: Pick<KeyboardEvent, 'key' | 'preventDefault' | 'stopPropagation'>): void {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    onCancel()
  }

  // Where the control that had the focus was disabled, the keys go past the dialog.
  const pressBeside = useEffectEvent((event: globalThis.KeyboardEvent) => {
    const isForemost = desktopModals.get().open.at(-1) === dialog.current
    if (isForemost && event.target === document.body) press(event)
  })
  useEffect(() => {
    const hear = (event: globalThis.KeyboardEvent) => pressBeside(event)
    document.addEventListener('keydown', hear)
    return () => document.removeEventListener('keydown', hear)
  }, [])

  return (
    <dialog
      {...rest}
      ref={dialog}
      aria-modal
      className={`desktop-modal ${className}`}
      data-inset-backdrop={insetBackdrop}
      onCancel={onCancel}
      onKeyDown={(event) => event.nativeEvent.isComposing || press(event)}
      onClick={(click) => {
        // The second of a double click, whose first has opened the dialog, is not meant for it.
        if (!isSecondClick(click) && clickedOutsideDesktopDialog(click)) onBackdrop?.()
      }}
    />
  )
}
