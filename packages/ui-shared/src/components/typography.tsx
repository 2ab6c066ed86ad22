import { type CSSProperties, createContext, type ReactNode, useContext } from 'react'
import { FontFamily } from '../theme/index.ts'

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

/** Decides about the font of all texts below it. Without a policy they draw in the one they name. */
export const TextFontProvider = ({ policy, children }: TextFontProviderProps) => (
  <FontPolicyContext value={policy}>{children}</FontPolicyContext>
)

const SYSTEM_FONT: FontPolicy = { fontFamily: 'system-ui, sans-serif' }

export const DesktopTypography = ({ children }: { children?: ReactNode }) => (
  <TextFontProvider policy={SYSTEM_FONT}>{children}</TextFontProvider>
)

const WEIGHTS: Readonly<Record<string, number>> = {
  [FontFamily.regular]: 400,
  [FontFamily.medium]: 500,
  [FontFamily.bold]: 700,
}

/** The program's own faces are one weight each: in another font their names stand for weights. */
function withPolicyFont(style: TextStyle, policy: FontPolicy | undefined): TextStyle {
  const { fontFamily } = style
  const weight = fontFamily === undefined ? undefined : WEIGHTS[fontFamily]
  const isForeign = fontFamily !== undefined && weight === undefined
  if (!policy || isForeign) return style
  return { fontWeight: weight, ...style, fontFamily: policy.fontFamily }
}

export function useTextStyle({ lineHeight, ...style }: TextStyle = {}): CSSProperties {
  const policy = useContext(FontPolicyContext)
  return {
    ...withPolicyFont(style, policy),
    lineHeight: typeof lineHeight === 'number' ? `${lineHeight}px` : lineHeight,
  }
}
