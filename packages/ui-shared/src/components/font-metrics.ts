import type { CSSProperties, ReactNode } from 'react'

/** Of the Noto faces, and of the emoji beside them, in multiples of the font size. */
const FONT_ASCENT = 1.16
const FONT_DESCENT = 0.288
const EMOJI_ASCENT = 1.0688
const EMOJI_DESCENT = 0.293

/** The least line height of scripts that put marks above or below their letters. */
const MIN_RATIO = 1.45

/** Thai, Devanagari, Arabic, marks that are put on a letter, and the letters of Vietnamese. */
const TALL_SCRIPT =
  /[\u0e00-\u0e7f\u0900-\u097f\u0600-\u06ff\u1ea0-\u1ef9]|[\u0300-\u036f\u1ab0-\u1aff\u1dc0-\u1dff]/

const hasTallScript = (content: ReactNode): boolean =>
  Array.isArray(content)
    ? content.some(hasTallScript)
    : typeof content === 'string' && TALL_SCRIPT.test(content)

/** They end where the text's box does, so the box must stay as it is. */
const FRAMES = [
  'background',
  'backgroundColor',
  'border',
  'borderWidth',
  'borderBlockEnd',
  'borderBottom',
  'borderBottomWidth',
] as const

const firstNumber = (...lengths: unknown[]): number =>
  lengths.find((length) => typeof length === 'number') ?? 0

/** How far letters and emoji rise above their line, and hang below it. */
function glyphHeadroom(size: number, lineHeight: number): { top: number; bottom: number } {
  const half = ((FONT_ASCENT + FONT_DESCENT) * size - lineHeight) / 2
  if (half <= 0) return { top: 0, bottom: 0 }
  return {
    top: Math.max(0, Math.ceil(EMOJI_ASCENT * size - (FONT_ASCENT * size - half))),
    bottom: Math.max(0, Math.ceil(EMOJI_DESCENT * size - (FONT_DESCENT * size - half))),
  }
}

export interface Drawn {
  readonly content: ReactNode
  readonly as: 'text' | 'line' | 'field'
}

/** What a style lacks so that the Noto faces, whose glyphs are tall, are not cut off in it. */
export function roomForGlyphs(style: CSSProperties, { content, as }: Drawn): CSSProperties {
  const { fontSize, lineHeight } = style
  if (typeof fontSize !== 'number' || typeof lineHeight !== 'number') return {}

  if (hasTallScript(content)) {
    return { lineHeight: Math.max(lineHeight, Math.ceil(MIN_RATIO * fontSize)) }
  }
  const naturalLine = Math.ceil((FONT_ASCENT + FONT_DESCENT) * fontSize)
  if (as === 'field') return { lineHeight: Math.max(lineHeight, naturalLine) }
  if (FRAMES.some((name) => style[name])) return {}

  const marginTop = firstNumber(style.marginTop, style.marginBlock, style.margin)
  const marginBottom = firstNumber(style.marginBottom, style.marginBlock, style.margin)
  if (as === 'line' && naturalLine > lineHeight) {
    const half = (naturalLine - lineHeight) / 2
    return {
      lineHeight: naturalLine,
      marginTop: marginTop - half,
      marginBottom: marginBottom - half,
    }
  }
  const { top, bottom } = glyphHeadroom(fontSize, lineHeight)
  return {
    ...(top > 0 && {
      paddingTop: firstNumber(style.paddingTop, style.paddingBlock, style.padding) + top,
      marginTop: marginTop - top,
    }),
    ...(bottom > 0 && {
      paddingBottom: firstNumber(style.paddingBottom, style.paddingBlock, style.padding) + bottom,
      marginBottom: marginBottom - bottom,
    }),
  }
}
