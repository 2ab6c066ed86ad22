import { type MouseEvent, type PointerEvent, useRef } from 'react'
import type { ComposerField } from './composer-field.ts'

/**
 * Keeps a button from acting on a word that its own press has cut off. An input method puts words
 * together from letters; the engine ends that at a press, letters as they are, before it tells the
 * page of the press.
 */
export function useWholeWords(field: Pick<ComposerField, 'focus'>) {
  const endedAt = useRef(0)
  const isCut = useRef(false)

  return {
    /** For what is written in. */
    writing: {
      onCompositionEnd({ timeStamp }: { readonly timeStamp: number }): void {
        endedAt.current = timeStamp
      },
    },
    /** Around the button. */
    pressing: {
      onPointerDownCapture({ timeStamp }: PointerEvent): void {
        isCut.current = endedAt.current >= timeStamp
      },
      onClickCapture(event: MouseEvent): void {
        const isByPointer = event.detail > 0
        if (!isByPointer || !isCut.current) return
        event.stopPropagation()
        field.focus()
      },
    },
  }
}
