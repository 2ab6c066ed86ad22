import { type CSSProperties, createContext, type ReactNode, useContext } from 'react'
import { FontFamily } from '../theme/index.ts'
import { type Drawn, roomForGlyphs } from './font-metrics.ts'
import './fonts.css'

/** A number as the line height is pixels, as it is everywhere else in a style. */
export type TextStyle = CSSProperties

interface FontPolicy {
  readonly fontFamily: string
}

const FontPolicyContext = createContext<FontPolicy | undefined>(undefined)

interface TextFontProviderProps {
  policy?: FontPolicy
  children?: ReactNode
}

/** Decides about the font of all texts below it. Without a policy they draw in the Noto faces. */
export const TextFontProvider = ({ policy, children }: TextFontProviderProps) => (
  <FontPolicyContext value={policy}>{children}</FontPolicyContext>
)

const SYSTEM_FONT: FontPolicy = { fontFamily: 'system-ui, sans-serif' }

export const DesktopTypography = ({ children }: { children?: ReactNode }) => (
  <TextFontProvider policy={SYSTEM_FONT}>{children}</TextFontProvider>
)

/** Draws all below it in the Noto faces, whichever element a text stands in. */
export const NotoTypography = ({ children }: { children?: ReactNode }) => (
  <TextFontProvider>
    <div className="noto-typography">{children}</div>
  </TextFontProvider>
)

const WEIGHTS: Readonly<Record<string, number>> = {
  [FontFamily.regular]: 400,
  [FontFamily.medium]: 500,
  [FontFamily.bold]: 700,
}

/** The program's own faces are one weight each: in another font their names stand for weights. */
function withPolicyFont(style: TextStyle, policy: FontPolicy): TextStyle {
  const { fontFamily } = style
  const weight = fontFamily === undefined ? undefined : WEIGHTS[fontFamily]
  const isForeign = fontFamily !== undefined && weight === undefined
  if (isForeign) return style
  return { fontWeight: weight, ...style, fontFamily: policy.fontFamily }
}

function familyForWeight(weight: CSSProperties['fontWeight']): string {
  const value = weight === 'bold' ? 700 : Number.parseInt(String(weight), 10)
  if (value >= 600) return FontFamily.bold
  return value >= 500 ? FontFamily.medium : FontFamily.regular
}

function withFont(style: TextStyle, drawn: Drawn): TextStyle {
  const room = roomForGlyphs(style, drawn)
  if (style.fontFamily !== undefined) return { ...style, ...room }
  const { fontWeight, ...rest } = style
  return { ...rest, fontFamily: familyForWeight(fontWeight), ...room }
}

/** The Noto faces have no letters of Thai, Hindi, Arabic or Korean, which names may be in. */
const withFallback = (family: string | undefined) =>
  family !== undefined && family in WEIGHTS ? `${family}, sans-serif` : family

export function useTextStyle(style: TextStyle = {}, drawn: Drawn): CSSProperties {
  const policy = useContext(FontPolicyContext)
  const { lineHeight, ...rest } = policy ? withPolicyFont(style, policy) : withFont(style, drawn)
  return {
    ...rest,
    fontFamily: withFallback(rest.fontFamily),
    lineHeight: typeof lineHeight === 'number' ? `${lineHeight}px` : lineHeight,
  }
}
