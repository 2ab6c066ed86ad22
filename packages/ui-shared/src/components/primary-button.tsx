import type { CSSProperties, ReactNode } from 'react'
import { C, FontFamily, R } from '../theme/index.ts'
import { AppText } from './app-text.tsx'
import './primary-button.css'
import type { TextStyle } from './typography.tsx'

export interface PrimaryButtonProps {
  label: ReactNode
  onPress?: () => void
  loading?: boolean
  disabled?: boolean
  height?: number
  radius?: number
  fontSize?: number
  variant?: 'solid' | 'muted'
  icon?: ReactNode
  style?: CSSProperties
  /** Over the label's own. */
  textStyle?: TextStyle
}

/**
 * The one filled button. While it can't be pressed it looks the same and keeps the focus, so that a
 * keyboard user stays in place.
 */
export function PrimaryButton({
  label,
  onPress,
  loading = false,
  disabled = false,
  height = 50,
  radius = R.button,
  fontSize = 16,
  variant = 'solid',
  icon,
  style,
  textStyle,
}: PrimaryButtonProps) {
  const isBlocked = disabled || loading
  return (
    <button
      type="button"
      // biome-ignore lint/a11y/noRedundantRoles: dialogs find their first focus by this attribute
      role="button"
      className="primary-button"
      data-variant={variant}
      aria-disabled={isBlocked}
      style={{ height, borderRadius: radius, ...style }}
      onClick={() => !isBlocked && onPress?.()}
    >
      {icon}
      <AppText
        style={{
          color: variant === 'muted' ? C.textTertiary : C.white,
          fontFamily: FontFamily.medium,
          fontSize,
          lineHeight: fontSize * 1.2,
          ...textStyle,
        }}
      >
        {label}
      </AppText>
    </button>
  )
}
