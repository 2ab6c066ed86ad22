/*
 * Checks the wording of the packed catalogs and tables by rules instead of fixed sentences. Each
 * text becomes a row with its source, `faultsOf` names the rules it breaks, and `named` turns
 * these into readable lines. The suites expect an empty list, so one failure shows all faults of a
 * language at once. The last suite feeds in wrong texts to prove that the rules still catch them.
 */
import { describe, expect, it } from 'vitest'
import type { UiLocale } from '../locales/index.ts'
import { CATALOGS, KEYS, TABLES } from './packed.ts'

/** The script of each language that doesn't write in Latin letters. */
const SCRIPTS: Readonly<Partial<Record<UiLocale, string>>> = {
  'zh-Hans': '\\p{Script=Han}',
  'zh-Hant': '\\p{Script=Han}',
  ja: '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}',
  ko: '\\p{Script=Hangul}',
  th: '\\p{Script=Thai}',
  hi: '\\p{Script=Devanagari}',
  ru: '\\p{Script=Cyrillic}',
  ar: '\\p{Script=Arabic}',
}

/** What every language writes alike. */
const NAMES =
  /Quorl|Google|Apple|Face ID|iPhone|MetaMask|OKX( Connect)?|TRON|Tron|WalletConnect|Ethereum|BNB Chain|Solana|Polygon|USD[TC]|DID|QR( Code)?|SFU|RPC|EVM|MB|App|Enter|Shift|signer_pub|id_token|wcLinks|owner|seed phrase/g

/** Texts that may be English anywhere: a sample chat, names, and words that many have taken over. */
const ENGLISH_ANYWHERE =
  /^(新版界面出了吗\?|出了，浅色好看多了|张小雨|佩欧|通话中|完成|好|确定|知道了|我知道了)$/

/** They stand before other text and bring the space between. */
const PREFIXES = /^(草稿：|密码提示：|已回应 |\[有人@我\] )$/

/** The only texts that say in which direction a part of them runs. */
const DIRECTED = /^(隐私群 · 成员匿名|WalletConnect 扫码即将支持)$/

/**
 * CJK punctuation and full-width forms. Chinese and Japanese may use them; Korean may not.
 */
const FULL_WIDTH = /[\u3000-\u303f\uff00-\uffef]/u

/** Marks and words that are wrong in one language alone. */
const FORBIDDEN: Readonly<Partial<Record<UiLocale, RegExp>>> = {
  'zh-Hant': /[“”"啓綫裏爲]/u,
  ja: /[“”"\u3000Ａ-Ｚａ-ｚ０-９]/u,
  th: /[^.]{4}\.$|กรุณา|ครับ|ค่ะ/u,
  hi: /[\p{L}\p{M}]\.$/u,
  de: /”|"/u,
  fr: /[^\s\d}][:;?]/u,
  'es-419': /^[^¿]*\?|"/u,
  tr: /\}['’\p{L}]/u,
  ar: /[?;]|,(?!\d)/u,
}

/** The Chinese characters that an old encoding knows: one for each way of writing them. */
function characters(encoding: string, firstLead: number, lastLead: number): ReadonlySet<string> {
  // The decoder isn't fatal: a byte pair that stands for no character yields a replacement mark
  // instead of throwing. Such entries do no harm, as the set is asked about single Han characters.
  const decoder = new TextDecoder(encoding)
  const known = new Set<string>()
  for (let lead = firstLead; lead <= lastLead; lead++)
    for (let trail = 0x40; trail <= 0xfe; trail++)
      known.add(decoder.decode(Uint8Array.of(lead, trail)))
  return known
}

/**
 * The script rule can't tell Chinese from Japanese or Simplified from Traditional, since all are
 * Han. These sets can: 发送 passes as Han in `ja`, but 发 is not in the Japanese encoding.
 */
const HAN: Readonly<Partial<Record<UiLocale, ReadonlySet<string>>>> = {
  'zh-Hant': characters('big5', 0xa4, 0xf9),
  ja: characters('euc-jp', 0xa1, 0xf4),
}

/**
 * Sorted, so a translation may reorder its places: "{m}/{d}" and "{d}.{m}" both give "{d},{m}".
 * Repeats count, and a text without places gives an empty string.
 */
const places = (text: string) => String(text.match(/\{\w+\}/g)?.sort() ?? '')
const count = (text: string, part: string) => text.split(part).length - 1

/** What is wrong with a text, whose key or English wording is its source. */
function faultsOf(locale: UiLocale, source: string, value: string): string[] {
  const script = SCRIPTS[locale]
  const isEastAsian = /^(zh|ja)/.test(locale)
  // Lifts two rules below: the one against English and the one on forbidden marks.
  const mayBeEnglish = locale === 'en' || ENGLISH_ANYWHERE.test(source)
  // Places and names are taken out first, or "Google" in a Thai sentence would count as English.
  const words = value.replace(/\{\w+\}/g, '').replace(NAMES, '')
  const undirected = value.replace(/[\u2066-\u2069\u200f]/g, '')
  // Latin is allowed everywhere because names use it; leftover English has a rule of its own. For
  // a language without an entry in `SCRIPTS`, the last part adds nothing but Latin letters, which
  // the class already has.
  const other = new RegExp(
    `[^\\p{Script=Latin}\\p{Script=Common}\\p{Script=Inherited}${script}]`,
    'u',
  )
  const han = HAN[locale]

  // Each key is worded to follow a text's name in the report. Where the script isn't Latin, three
  // Latin letters in a row count as English. Elsewhere it takes a common English word, or a value
  // equal to its source with a space before a letter, so a lone "OK" passes. A source in
  // `PREFIXES` may end its value with one space. Hindi is exempt from composition because NFC
  // splits some of its letters.
  const faults: Record<string, boolean> = {
    'is empty': value.trim() === '',
    'has other places': places(value) !== places(source),
    'is in another script': other.test(value),
    'has characters of another language':
      han !== undefined && (value.match(/\p{Script=Han}/gu) ?? []).some((one) => !han.has(one)),
    'is English':
      !mayBeEnglish &&
      (script
        ? /[a-z]{3}/i.test(words)
        : /\b(the|your|you|with|this|please|couldn['’]t|can['’]t)\b/i.test(words) ||
          (value === source && / \p{L}/u.test(words))),
    'has a space at its edge':
      value.trim() !== value.replace(PREFIXES.test(source) ? / $/ : '', ''),
    'has two spaces': value.includes('  '),
    'has a special space': /[\u00a0\u202f\u2009\u200b]/u.test(value),
    'has an exclamation mark': /[!！]/u.test(value),
    'has foreign digits': /(?![0-9])\p{Nd}/u.test(value),
    'has marks of direction': !DIRECTED.test(source) && undirected !== value,
    'has full-width marks': !isEastAsian && FULL_WIDTH.test(value),
    'has a forbidden mark': !mayBeEnglish && FORBIDDEN[locale]?.test(value) === true,
    'lacks " · "': count(undirected, ' · ') < count(source, ' · '),
    'has other lines': value.includes('\n') !== source.includes('\n'),
    'is not composed': value !== value.normalize('NFC') && locale !== 'hi',
  }
  return Object.keys(faults).filter((name) => faults[name])
}

/**
 * The source is the Chinese key for shared texts and the English wording for tables.
 */
type Row = readonly [name: string, source: string, value: string]

const named = (locale: UiLocale, rows: readonly Row[]) =>
  rows.flatMap(([name, source, value]) =>
    faultsOf(locale, source, value).map((fault) => `${name} ${fault}: ${value}`),
  )

/** Each text of a screen's tables beside the English one. */
function besideEnglish(path: string, english: unknown, value: unknown): Row[] {
  // A singular or dual form may express the number in words. If it has no "{count}", the place is
  // removed from the English side too, or the two would differ in their places.
  if (typeof value === 'string') {
    const isInWords = /\.(one|two)$/.test(path) && !value.includes('{count}')
    return [[path, String(english).replace(isInWords ? '{count}' : '', ''), value]]
  }
  // Plural forms that English lacks, such as `few`, are compared with its `other`. The walk
  // follows the translated side, so a key found in English alone makes no row.
  const texts = Object(english)
  return Object.entries(Object(value)).flatMap(([name, part]) =>
    besideEnglish(`${path}.${name}`, texts[name] ?? texts.other, part),
  )
}

const languages = (packed: object) => Object.entries(packed) as [UiLocale, string][]

it.each(languages(CATALOGS))('writes the shared texts as %s does', (locale, packed) => {
  const keys: string[] = JSON.parse(KEYS)
  const texts: string[] = JSON.parse(packed)
  // Texts and keys pair up by position. Keys that exist in Chinese alone stand at the end of
  // `KEYS`, past the last text, and make no row.
  const rows = texts.map((value, index): Row => [keys[index] ?? '', keys[index] ?? '', value ?? ''])
  expect(named(locale, rows)).toEqual([])
})

it.each(languages(TABLES))('writes the texts of single screens as %s does', (locale, packed) => {
  // French sets such a space before some marks here, and a plain one in the shared texts.
  const texts = JSON.parse(locale === 'fr' ? packed.replace(/\u00a0(?=[:?])/g, ' ') : packed)
  // The locale starts each path, so a report line reads like "de.TABLE.key has two spaces: …".
  const rows = besideEnglish(locale, JSON.parse(TABLES.en), texts)
  expect(named(locale, rows)).toEqual([])
})

// Some samples differ by one letter: the second "Suchе" ends in a Cyrillic letter that looks
// Latin.
describe('finds a text that', () => {
  it.each<[fault: string, locale: UiLocale, source: string, value: string]>([
    ['is empty', 'de', '搜索', ''],
    ['has other places', 'de', '回复 {name}', 'Antwort an {Name}'],
    ['is in another script', 'ru', '搜索', '搜索'],
    ['is in another script', 'de', '搜索', 'Suchе'],
    ['has characters of another language', 'zh-Hant', '设置', '设定'],
    ['has characters of another language', 'ja', '发送', '发送'],
    ['is English', 'th', '搜索', 'Search'],
    ['is English', 'fr', '保存失败，请重试', 'Couldn’t save. Please try again'],
    ['has a space at its edge', 'de', '搜索', 'Suche '],
    ['has a special space', 'fr', '草稿：', 'Brouillon\u00a0: '],
    ['has foreign digits', 'ar', '1 天', 'يوم ١'],
    ['has full-width marks', 'ko', '草稿：', '초안： '],
    ['has a forbidden mark', 'es-419', '移除此设备？', 'Quitar este dispositivo?'],
    ['lacks " · "', 'de', '加载失败 · 重试', 'Nicht geladen, erneut versuchen'],
  ])('%s (%s)', (fault, locale, source, value) => {
    // A wrong text may break several rules, so the expected fault need only be among them.
    expect(faultsOf(locale, source, value)).toContain(fault)
  })
})
