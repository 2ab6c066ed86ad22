/** Building blocks of the pages. */
export { AppText, AppTextInput } from './app-text.tsx'
export { EmptyHint } from './empty-hint.tsx'
export { FailBang } from './fail-bang.tsx'
export { PrimaryButton } from './primary-button.tsx'
export { Spinner } from './spinner.tsx'
export { Toggle } from './toggle.tsx'
export {
  DesktopTypography,
  NotoTypography,
  TextFontProvider,
  type TextStyle,
} from './typography.tsx'
