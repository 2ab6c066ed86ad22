/** The interface's locales, in the order in which a person picks among them. */
export const UI_LOCALES = [
  { code: 'zh-Hans', native: '简体中文' },
  { code: 'zh-Hant', native: '繁體中文' },
  { code: 'en', native: 'English' },
  { code: 'ko', native: '한국어' },
  { code: 'ja', native: '日本語' },
  { code: 'th', native: 'ไทย' },
  { code: 'vi', native: 'Tiếng Việt' },
  { code: 'id', native: 'Bahasa Indonesia' },
  { code: 'ms', native: 'Bahasa Melayu' },
  { code: 'hi', native: 'हिन्दी' },
  { code: 'de', native: 'Deutsch' },
  { code: 'ru', native: 'Русский' },
  { code: 'fr', native: 'Français' },
  { code: 'it', native: 'Italiano' },
  { code: 'pt-BR', native: 'Português (Brasil)' },
  { code: 'es-419', native: 'Español (Latinoamérica)' },
  { code: 'tr', native: 'Türkçe' },
  { code: 'ar', native: 'العربية' },
] as const

export type UiLocale = (typeof UI_LOCALES)[number]['code']
export type Direction = 'ltr' | 'rtl'

export const directionOf = (locale: UiLocale): Direction => (locale === 'ar' ? 'rtl' : 'ltr')

/** What an element whose texts are in a locale says of them: fonts, too, are chosen by it. */
export const languageOf = (locale: UiLocale) => ({ lang: locale, dir: directionOf(locale) })

/** The locale for a language tag of the system. Its region never counts. */
export function systemUiLocale(
  options: readonly { readonly code: UiLocale }[],
  raw: string,
): UiLocale {
  try {
    const system = new Intl.Locale(raw.replaceAll('_', '-')).maximize()
    const related = options.filter(
      ({ code }) => new Intl.Locale(code).maximize().language === system.language,
    )
    const exact = related.find(
      ({ code }) => new Intl.Locale(code).maximize().script === system.script,
    )
    return (exact ?? related[0])?.code ?? 'zh-Hans'
  } catch (error) {
    const message = String(error)
    console.warn('[desktop-login] system_locale_failed', { code: 'ERR_SYSTEM_LOCALE', message })
    return 'zh-Hans'
  }
}
