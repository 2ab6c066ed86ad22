import { UI_LOCALES, type UiLocale } from '../locales/index.ts'
import { TABLES, type Tables } from './packed.ts'

/** One entry for every locale of the interface. */
export type LocaleTextTable<T = string> = Readonly<Record<UiLocale, T>>

/** An entry is made when it is first asked for: nobody reads more than a few languages. */
export function lazyTable<T>(make: (locale: UiLocale) => T): LocaleTextTable<T> {
  const table = {}
  for (const { code } of UI_LOCALES) {
    Object.defineProperty(table, code, {
      configurable: true,
      get() {
        const value = make(code)
        Object.defineProperty(table, code, { value })
        return value
      },
    })
  }
  return table as LocaleTextTable<T>
}

const tables = lazyTable<Tables>((locale) => JSON.parse(TABLES[locale]))

/** Texts that one screen has for itself, under their name in `tables/`. */
export const localeTable = <K extends keyof Tables>(name: K): LocaleTextTable<Tables[K]> =>
  lazyTable((locale) => tables[locale][name])
