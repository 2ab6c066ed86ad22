import { AppText } from '@quorl/ui-shared/components'
import type { ReactNode } from 'react'
import { Picture, type PictureProps } from './picture.tsx'
import './empty-state.css'

interface EmptyStateProps {
  picture?: PictureProps
  /** What is missing. */
  title?: string
  /** What to do about it. */
  hint: ReactNode
}

/** In the middle of a place that has nothing to show. */
export const EmptyState = ({ picture, title, hint }: EmptyStateProps) => (
  <div role="status" className="empty-state">
    {picture && <Picture {...picture} />}
    {title && <AppText as="p">{title}</AppText>}
    <AppText as="p">{hint}</AppText>
  </div>
)
