import type { UiLocale } from '../locales/index.ts'
import { isolated } from './isolated.ts'
import { lazyTable } from './locale-table.ts'
import { CATALOGS, type Catalog, KEYS } from './packed.ts'

/** A text is named by its wording in Simplified Chinese. */
export type TextKey = keyof Catalog

const keys: readonly TextKey[] = JSON.parse(KEYS)

/** The texts that screens share. */
export const UI_CATALOGS = lazyTable<Readonly<Record<TextKey, string>>>((locale) => {
  const texts: string[] = JSON.parse(locale === 'zh-Hans' ? KEYS : CATALOGS[locale])
  return Object.fromEntries(texts.map((text, index) => [keys[index], text])) as Record<
    TextKey,
    string
  >
})

export const text = (locale: UiLocale, key: TextKey): string => UI_CATALOGS[locale][key] ?? key

/** Puts values in place of "{name}". Whatever characters they hold, the rest stays as it is. */
export const fill = (
  template: string,
  values: Readonly<Record<string, string | number | undefined>>,
): string =>
  template.replace(/\{(\w+)\}/g, (token, name) => isolated(String(values[name] ?? token)))
