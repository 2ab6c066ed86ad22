/*
 * Draws text and text inputs whose final style comes from useTextStyle. Strings first pass through
 * lookupIn, which returns them unchanged by default. The style is then worked out from the
 * looked-up text, since its script can decide the line height.
 */
import type { ComponentPropsWithRef, ElementType, ReactNode } from 'react'
import './app-text.css'
import { type TextStyle, useTextStyle } from './typography.tsx'

interface Lookup {
  locale?: string
  /** Gives the text to show in place of one. */
  lookupIn?: (text: string, locale: string) => string
}

const asItIs = (text: string): string => text

export interface AppTextProps extends Lookup, Omit<ComponentPropsWithRef<'span'>, 'style'> {
  as?: ElementType
  style?: TextStyle
  /** Is never looked up. */
  raw?: boolean
  /** What doesn't fit into them ends in an ellipsis. */
  numberOfLines?: number
}

/** A text of the page, in the font that its surroundings decide. */
export function AppText({
  as: Element = 'span',
  style,
  raw = false,
  locale = '',
  lookupIn = asItIs,
  numberOfLines,
  children,
  ...rest
}: AppTextProps) {
  const lookUp = (child: ReactNode) =>
    typeof child === 'string' && !raw ? lookupIn(child, locale) : child
  // Looks up the strings that are direct children; those nested in a deeper array or an element
  // stay as they are.
  const content = Array.isArray(children) ? children.map(lookUp) : lookUp(children)
  // One line gets room from a higher line with smaller margins, several lines from padding, unless
  // the script is a tall one.
  const drawn = { content, as: numberOfLines === 1 ? 'line' : 'text' } as const
  return (
    <Element
      data-lines={numberOfLines && (numberOfLines === 1 ? 'one' : 'many')}
      {...rest}
      style={{ ...useTextStyle(style, drawn), WebkitLineClamp: numberOfLines }}
    >
      {content}
    </Element>
  )
}

export interface AppTextInputProps extends Lookup, Omit<ComponentPropsWithRef<'input'>, 'style'> {
  style?: TextStyle
  onChangeText?: (text: string) => void
}

export function AppTextInput({
  style,
  onChangeText,
  className = '',
  locale = '',
  lookupIn = asItIs,
  placeholder,
  ...rest
}: AppTextInputProps) {
  const hint = placeholder && lookupIn(placeholder, locale)
  // An onChange among the rest replaces this handler, and onChangeText is then not called.
  return (
    <input
      onChange={(event) => onChangeText?.(event.target.value)}
      {...rest}
      placeholder={hint}
      className={`app-text-input ${className}`}
      style={useTextStyle(style, { content: [String(rest.value ?? ''), hint], as: 'field' })}
    />
  )
}
