import type { CSSProperties } from 'react'
import './toggle.css'

interface ToggleProps {
  value: boolean
  /** Asks for the other value. The switch shows `value` until its owner changes it. */
  onValueChange: (value: boolean) => void
  disabled?: boolean
  size?: 'regular' | 'compact'
  accessibilityLabel?: string
  style?: CSSProperties
}

export const Toggle = ({
  value,
  onValueChange,
  disabled,
  size = 'regular',
  accessibilityLabel,
  style,
}: ToggleProps) => (
  <button
    type="button"
    role="switch"
    className="toggle"
    data-size={size}
    aria-checked={value}
    aria-label={accessibilityLabel}
    disabled={disabled}
    style={style}
    onClick={() => onValueChange(!value)}
  />
)
