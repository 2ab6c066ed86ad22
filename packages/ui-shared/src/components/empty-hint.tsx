import type { ComponentType, ReactNode } from 'react'
import { C } from '../theme/index.ts'
import { AppText, type AppTextProps } from './app-text.tsx'
import type { TextStyle } from './typography.tsx'

interface EmptyHintProps {
  children: ReactNode
  style?: TextStyle
  textComponent?: ComponentType<AppTextProps>
}

/** The one line in place of a list that is empty or failed. */
export const EmptyHint = ({ children, style, textComponent: Text = AppText }: EmptyHintProps) => (
  <Text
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
  </Text>
)
