/*
 * Turns the colour, radius and spacing tokens into one flat table of CSS custom properties, so
 * that stylesheets and code draw on the same values.
 */
import { C, R, S } from './tokens.ts'

/**
 * `bgPage` becomes `bg-page`.
 */
const kebab = (key: string) => key.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)

/**
 * Numbers are lengths and get a unit, so 16 becomes `16px`; strings pass unchanged.
 */
const family = (name: string, tokens: Readonly<Record<string, string | number>>) =>
  Object.entries(tokens).map(([key, value]) => [
    `--${name}-${kebab(key)}`,
    typeof value === 'number' ? `${value}px` : value,
  ])

/** The tokens for stylesheets: `C.inkAccent` is `var(--c-ink-accent)`, `R.lg` is `var(--r-lg)`. */
export const themeVariables: Readonly<Record<string, string>> = Object.fromEntries([
  ...family('c', C),
  ...family('r', R),
  ...family('s', S),
])
