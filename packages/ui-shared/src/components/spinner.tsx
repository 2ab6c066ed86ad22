/*
 * Draws an empty span with the role of a progress bar, where a colour in `style` wins over
 * `color`.
 */
import type { CSSProperties } from 'react'
import { C } from '../theme/index.ts'
import './spinner.css'

interface SpinnerProps {
  size?: 'small' | 'large'
  color?: string
  style?: CSSProperties
}

export const Spinner = ({ size = 'small', color = C.inkAccent, style }: SpinnerProps) => (
  <span role="progressbar" className="spinner" data-size={size} style={{ color, ...style }} />
)
