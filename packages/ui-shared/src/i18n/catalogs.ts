import { localeTable } from './locale-table.ts'
import en from './locales/en.json' with { type: 'json' }
import type { UiLocale } from './locales.ts'

/** A text is named by its wording in Simplified Chinese. */
export type TextKey = keyof typeof en

type Catalog = { readonly [K in TextKey]?: string }

export const UI_CATALOGS = localeTable<Catalog>({ 'zh-Hans': {}, en })

export const text = (locale: UiLocale, key: TextKey): string => UI_CATALOGS[locale][key] ?? key

/** Puts values in place of "{name}". They go in as they are, whatever characters they hold. */
export const fill = (
  template: string,
  values: Readonly<Record<string, string | number | undefined>>,
): string => template.replace(/\{(\w+)\}/g, (token, name) => String(values[name] ?? token))
