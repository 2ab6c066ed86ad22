import { type RefObject, useLayoutEffect, useRef } from 'react'
import { createStore } from '../state/index.ts'

/** Those that are open, the foremost last. */
export const desktopModals = createStore<{ readonly open: readonly HTMLDialogElement[] }>({
  open: [],
})

const focus = (element: Element | null) => {
  if (element instanceof HTMLElement) element.focus({ preventScroll: true })
}

/**
 * Opens the dialog before it is painted and closes it when it goes. Focus moves to `initialFocus`
 * inside and back to where it was, or else to `fallbackFocus`. A new key starts over.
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

    const stay = (event: Event) => event.preventDefault()
    dialog.addEventListener('cancel', stay)
    dialog.tabIndex = -1 // so that a press on its ground keeps the focus inside
    // The engine would lead back to what has the focus now, and lose the caret in it.
    if (before instanceof HTMLElement) before.blur()
    dialog.showModal()
    focus(dialog.querySelector(initialFocus))
    desktopModals.update({ open: [...desktopModals.get().open, dialog] })

    return () => {
      dialog.removeEventListener('cancel', stay)
      dialog.close()
      const others = desktopModals.get().open.filter((other) => other !== dialog)
      desktopModals.update({ open: others })
      if (before !== document.body && before?.isConnected) focus(before)
      else if (fallbackFocus) focus(document.querySelector(fallbackFocus))
    }
  }, [initialFocus, fallbackFocus, key])

  return reference
}
