import { type RefObject, useLayoutEffect, useRef } from 'react'
import type { Store } from '../state/index.ts'
import type { Draft } from './thread.ts'

/**
 * Shows the draft, past React, so that no drawing stands between a key and its letter. A text that
 * was sent may be refused: with `keepCaret` before it goes, it comes back as the user left it.
 */
export function useComposerText(input: RefObject<HTMLTextAreaElement | null>, draft: Store<Draft>) {
  const sent = useRef<{ text: string; start: number; end: number }>(undefined)

  useLayoutEffect(() => {
    function showDraft(): void {
      const { text } = draft.get()
      const element = input.current
      if (!element || element.value === text) return
      element.value = text
      const { current: known } = sent
      if (text === known?.text) element.setSelectionRange(known.start, known.end)
    }
    showDraft()
    return draft.subscribe(showDraft)
  }, [input, draft])

  return {
    keepCaret(): void {
      if (!input.current) return
      const { value: text, selectionStart: start, selectionEnd: end } = input.current
      sent.current = { text, start, end }
    },
  }
}
