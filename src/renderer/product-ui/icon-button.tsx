import type { ComponentPropsWithoutRef } from 'react'
import { Picture, type PictureProps } from './picture.tsx'
import './icon-button.css'

interface IconButtonProps extends Omit<ComponentPropsWithoutRef<'button'>, 'children'> {
  /** Its name for screen readers, and its tooltip. */
  label: string
  icon: PictureProps
  /** Of the square that takes a press. */
  size?: number
}

/** A button that shows a picture and nothing else. */
export const IconButton = ({
  label,
  icon,
  size = 32,
  className = '',
  ...rest
}: IconButtonProps) => (
  <button
    type="button"
    aria-label={label}
    title={label}
    {...rest}
    className={`icon-button ${className}`}
    style={{ inlineSize: size, blockSize: size }}
  >
    <Picture {...icon} />
  </button>
)
