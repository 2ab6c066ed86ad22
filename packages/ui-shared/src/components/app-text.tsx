import type { ComponentPropsWithRef, ElementType } from 'react'
import './app-text.css'
import { type TextStyle, useTextStyle } from './typography.tsx'

export interface AppTextProps extends Omit<ComponentPropsWithRef<'span'>, 'style'> {
  as?: ElementType
  style?: TextStyle
  /** What doesn't fit into them ends in an ellipsis. */
  numberOfLines?: number
}

/** A text of the page, in the font that its surroundings decide. */
export function AppText({ as: Element = 'span', style, numberOfLines, ...rest }: AppTextProps) {
  return (
    <Element
      data-lines={numberOfLines && (numberOfLines === 1 ? 'one' : 'many')}
      {...rest}
      style={{ ...useTextStyle(style), WebkitLineClamp: numberOfLines }}
    />
  )
}

export interface AppTextInputProps extends Omit<ComponentPropsWithRef<'input'>, 'style'> {
  style?: TextStyle
  onChangeText?: (text: string) => void
}

export function AppTextInput({ style, onChangeText, className = '', ...rest }: AppTextInputProps) {
  return (
    <input
      onChange={(event) => onChangeText?.(event.target.value)}
      {...rest}
      className={`app-text-input ${className}`}
      style={useTextStyle(style)}
    />
  )
}
