import { type RefObject, useLayoutEffect, useRef } from 'react'

const focus = (element: Element | null) => {
  if (element instanceof HTMLElement) element.focus({ preventScroll: true })
}

/**
 * Opens the dialog before it is painted and closes it when it goes. Focus moves to `initialFocus`
 * inside and back to where it was, or else to `fallbackFocus`. A new key starts over.
 *
 * Escape only asks: the dialog hears `onCancel` and stays until its owner takes it away.
 */
export function useDesktopModal(
  initialFocus: string,
  fallbackFocus?: string,
  key?: unknown,
): RefObject<HTMLDialogElement | null> {
  const reference = useRef<HTMLDialogElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key opens the dialog anew
  useLayoutEffect(() => {
    const dialog = reference.current
    if (!dialog) return
    const before = document.activeElement

    // Left to the engine, the second Escape in a row would close the dialog without asking.
    const ask = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing) return
      event.preventDefault()
      event.stopPropagation()
      dialog.dispatchEvent(new Event('cancel', { cancelable: true }))
    }
    const stay = (event: Event) => event.preventDefault()
    dialog.addEventListener('keydown', ask)
    dialog.addEventListener('cancel', stay)
    dialog.tabIndex = -1 // so that a press on its ground keeps the focus inside
    dialog.showModal()
    focus(dialog.querySelector(initialFocus))

    return () => {
      dialog.removeEventListener('keydown', ask)
      dialog.removeEventListener('cancel', stay)
      dialog.close()
      if (before !== document.body && before?.isConnected) focus(before)
      else if (fallbackFocus) focus(document.querySelector(fallbackFocus))
    }
  }, [initialFocus, fallbackFocus, key])

  return reference
}
