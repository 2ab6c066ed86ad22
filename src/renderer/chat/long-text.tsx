import type { ReactNode } from 'react'
import { canFold, FoldableTextBody } from './foldable-text-body.tsx'

/** A text that anybody may have written, folded if it is very long. */
export const LongText = ({ text, meta }: { text: string; meta?: ReactNode }) =>
  canFold(text) ? (
    <FoldableTextBody key={text} text={text} meta={meta} />
  ) : (
    <>
      {text}
      {meta}
    </>
  )
