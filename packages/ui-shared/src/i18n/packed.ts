import type { UiLocale } from '../locales/index.ts'
import ar from './locales/ar.json' with { type: 'json' }
import de from './locales/de.json' with { type: 'json' }
import en from './locales/en.json' with { type: 'json' }
import es419 from './locales/es-419.json' with { type: 'json' }
import fr from './locales/fr.json' with { type: 'json' }
import hi from './locales/hi.json' with { type: 'json' }
import id from './locales/id.json' with { type: 'json' }
import it from './locales/it.json' with { type: 'json' }
import ja from './locales/ja.json' with { type: 'json' }
import ko from './locales/ko.json' with { type: 'json' }
import ms from './locales/ms.json' with { type: 'json' }
import ptBR from './locales/pt-BR.json' with { type: 'json' }
import ru from './locales/ru.json' with { type: 'json' }
import th from './locales/th.json' with { type: 'json' }
import tr from './locales/tr.json' with { type: 'json' }
import vi from './locales/vi.json' with { type: 'json' }
import onlyInChinese from './locales/zh-Hans.json' with { type: 'json' }
import zhHant from './locales/zh-Hant.json' with { type: 'json' }
import arTables from './tables/ar.json' with { type: 'json' }
import deTables from './tables/de.json' with { type: 'json' }
import enTables from './tables/en.json' with { type: 'json' }
import es419Tables from './tables/es-419.json' with { type: 'json' }
import frTables from './tables/fr.json' with { type: 'json' }
import hiTables from './tables/hi.json' with { type: 'json' }
import idTables from './tables/id.json' with { type: 'json' }
import itTables from './tables/it.json' with { type: 'json' }
import jaTables from './tables/ja.json' with { type: 'json' }
import koTables from './tables/ko.json' with { type: 'json' }
import msTables from './tables/ms.json' with { type: 'json' }
import ptBRTables from './tables/pt-BR.json' with { type: 'json' }
import ruTables from './tables/ru.json' with { type: 'json' }
import thTables from './tables/th.json' with { type: 'json' }
import trTables from './tables/tr.json' with { type: 'json' }
import viTables from './tables/vi.json' with { type: 'json' }
import zhHansTables from './tables/zh-Hans.json' with { type: 'json' }
import zhHantTables from './tables/zh-Hant.json' with { type: 'json' }

/** A language that lacks a text doesn't compile. */
export type Catalog = typeof en
export type Tables = Omit<typeof enTables, 'DESKTOP_DELETE_MESSAGES'> & {
  readonly DESKTOP_DELETE_MESSAGES: PluralTexts
}

/** A text for each way in which the language counts. */
export type PluralTexts = { readonly other: string } & {
  readonly [C in Intl.LDMLPluralRule]?: string
}

/** What lacks one of the languages doesn't compile. */
type InLanguages<T> = Readonly<Record<UiLocale, T>>

/** The Simplified Chinese texts are the keys. */
type Translated<T> = Omit<InLanguages<T>, 'zh-Hans'>

const catalogs: Translated<Catalog> = {
  'zh-Hant': zhHant,
  en,
  th,
  ko,
  ja,
  vi,
  id,
  ms,
  hi,
  de,
  fr,
  it,
  'es-419': es419,
  tr,
  'pt-BR': ptBR,
  ru,
  ar,
}

const tables: InLanguages<Tables> = {
  'zh-Hans': zhHansTables,
  'zh-Hant': zhHantTables,
  en: enTables,
  th: thTables,
  ko: koTables,
  ja: jaTables,
  vi: viTables,
  id: idTables,
  ms: msTables,
  hi: hiTables,
  de: deTables,
  fr: frTables,
  it: itTables,
  'es-419': es419Tables,
  tr: trTables,
  'pt-BR': ptBRTables,
  ru: ruTables,
  ar: arTables,
}

const pack = <L extends string, T>(
  languages: Readonly<Record<L, T>>,
  texts: (language: T) => unknown,
) =>
  Object.fromEntries(
    Object.entries<T>(languages).map(([code, language]) => [code, JSON.stringify(texts(language))]),
  ) as Readonly<Record<L, string>>

const keys = Object.keys(en) as (keyof Catalog)[]

/*
 * What the pages say, as texts that are read when a language is first shown: a page that brings
 * every language as objects starts noticeably later. The build runs this module and bundles only
 * what it exports, which therefore is text.
 */

/** In the order of the texts of every catalog. */
export const KEYS = JSON.stringify([...keys, ...onlyInChinese])

export const CATALOGS: Translated<string> = pack(catalogs, (catalog) =>
  keys.map((key) => catalog[key]),
)

export const TABLES: InLanguages<string> = pack(tables, (texts) => texts)

/** What a group's members are called together: all that the main process says by itself. */
export const EVERYONE = Object.fromEntries(
  Object.entries({ 'zh-Hans': { 所有人: '所有人' }, ...catalogs }).map(([code, catalog]) => [
    code,
    catalog.所有人,
  ]),
) as InLanguages<string>
