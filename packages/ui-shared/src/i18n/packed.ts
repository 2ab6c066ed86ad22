import en from './locales/en.json' with { type: 'json' }
import type { UiLocale } from './locales.ts'
import enTables from './tables/en.json' with { type: 'json' }
import zhHansTables from './tables/zh-Hans.json' with { type: 'json' }
import zhHantTables from './tables/zh-Hant.json' with { type: 'json' }

/**
 * What the pages say, as texts that are read when a language is first shown: a page that brings
 * every language as objects starts noticeably later. The build runs this module and bundles only
 * what it exports, which therefore is text.
 */
type Packed = { readonly [L in UiLocale]?: string }

export type Catalog = typeof en
export type Tables = typeof enTables

const keys = Object.keys(en) as (keyof Catalog)[]

/** They are the Simplified Chinese texts, too. Every catalog has its texts in their order. */
export const KEYS = JSON.stringify(keys)
const pack = (catalog: Catalog) => JSON.stringify(keys.map((key) => catalog[key]))

export const CATALOGS: Packed = { en: pack(en) }

export const TABLES: Packed = {
  'zh-Hans': JSON.stringify(zhHansTables),
  'zh-Hant': JSON.stringify(zhHantTables),
  en: JSON.stringify(enTables),
}
