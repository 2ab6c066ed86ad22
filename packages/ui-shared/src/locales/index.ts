/** The interface's languages, without a text in any of them. */
export {
  type Direction,
  directionOf,
  languageOf,
  systemUiLocale,
  UI_LOCALES,
  type UiLocale,
} from './locales.ts'
