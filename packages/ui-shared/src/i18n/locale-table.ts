import { UI_LOCALES, type UiLocale } from './locales.ts'

/** One entry for every locale of the interface. */
export type LocaleTextTable<T = string> = Readonly<Record<UiLocale, T>>

/** A locale whose texts are still to be written shows the English ones. */
export const localeTable = <T>(
  texts: { readonly 'zh-Hans': T; readonly en: T } & { readonly [L in UiLocale]?: T },
): LocaleTextTable<T> =>
  Object.fromEntries(
    UI_LOCALES.map(({ code }) => [code, texts[code] ?? texts.en]),
  ) as LocaleTextTable<T>
