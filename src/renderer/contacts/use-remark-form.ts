import { type ComponentProps, useState } from 'react'
import { isEnter, useOnce } from '../product-ui/index.ts'

export interface RemarkFormProps {
  value: string
  busy: boolean
  /** Another one after each failure. */
  retryKey?: string
  onDraftChange: (remark: string) => void
  onSubmit: () => void
  onCancel: () => void
}

/** The field of a remark. It is submitted once, and once more after each failure. */
export function useRemarkForm({
  value,
  busy,
  retryKey,
  onDraftChange,
  onSubmit,
  onCancel,
}: RemarkFormProps) {
  const submitted = useOnce(retryKey)
  /** What an input method is putting together. Nobody else sees it until it is done. */
  const [composed, setComposed] = useState<string>()

  function submit(): void {
    if (busy || submitted.done || composed !== undefined) return
    submitted.done = true
    onSubmit()
  }

  const input: ComponentProps<'input'> & { value: string } = {
    value: composed ?? value,
    readOnly: busy,
    onChange({ currentTarget }) {
      if (composed !== undefined) setComposed(currentTarget.value)
      else if (!busy && !submitted.done) onDraftChange(currentTarget.value)
    },
    onCompositionStart: ({ currentTarget }) => setComposed(currentTarget.value),
    onCompositionEnd({ currentTarget }) {
      setComposed(undefined)
      if (!busy) onDraftChange(currentTarget.value)
    },
    onKeyDown(event) {
      if (!isEnter(event)) return
      event.preventDefault() // or it also presses whatever has the focus once the dialog is gone
      submit()
    },
  }

  return {
    input,
    submit,
    cancel(): void {
      if (!busy && !submitted.done) onCancel()
    },
  }
}
