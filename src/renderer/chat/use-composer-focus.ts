import { useLayoutEffect, useRef } from 'react'
import type { ComposerContext } from './composer-context.ts'
import type { ComposerField } from './composer-field.ts'

interface FocusReasons {
  context?: ComposerContext
  isDisabled: boolean
  focusRequest: number
  justOpened: boolean
}

/**
 * Gives the composer the focus when there is something new to write to, when an edit was saved, and
 * on request. What comes while it is disabled is not made up for, but for the opening of the chat.
 */
export function useComposerFocus(
  field: ComposerField,
  { context, isDisabled, focusRequest, justOpened }: FocusReasons,
): void {
  const { key, isEdit = false, isSaving = false } = context ?? {}
  const last = useRef({
    key: undefined as string | undefined,
    isEdit: false,
    isSaving: false,
    focusRequest,
  })

  useLayoutEffect(() => {
    const before = last.current
    last.current = { key, isEdit, isSaving, focusRequest }
    const hasNewContext = key !== before.key
    const isSaved = before.isSaving && !isSaving
    const isAsked = justOpened || focusRequest !== before.focusRequest
    if (isDisabled || !(hasNewContext || isSaved || isAsked)) return
    field.focus()
    if (hasNewContext && (isEdit || before.isEdit)) field.toEnd()
  }, [field, key, isEdit, isSaving, isDisabled, focusRequest, justOpened])
}
