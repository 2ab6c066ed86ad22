import type { ReactNode } from 'react'
import { C } from '../theme/index.ts'
import { AppText } from './app-text.tsx'
import type { TextStyle } from './typography.tsx'

interface EmptyHintProps {
  children: ReactNode
  style?: TextStyle
}

/** The one line in place of a list that is empty or failed. */
export const EmptyHint = ({ children, style }: EmptyHintProps) => (
  <AppText
    style={{
      display: 'block',
      color: C.textSecondary,
      fontSize: 14,
      lineHeight: 16.8,
      textAlign: 'center',
      ...style,
    }}
  >
    {children}
  </AppText>
)
