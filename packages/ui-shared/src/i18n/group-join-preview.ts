import type { UiLocale } from '../locales/index.ts'
import type { TextKey } from './catalogs.ts'

type MemberWords = Readonly<Record<Intl.LDMLPluralRule, string>>

const RUSSIAN_MEMBERS: MemberWords = {
  zero: 'участников',
  one: 'участник',
  two: 'участника',
  few: 'участника',
  many: 'участников',
  other: 'участников',
}

const ARABIC_MEMBERS: MemberWords = {
  zero: 'أعضاء',
  one: 'عضو',
  two: 'عضوان',
  few: 'أعضاء',
  many: 'عضوًا',
  other: 'عضو',
}

/** The rules of Russian and Arabic for whole numbers, where the platform has none. */
export function fallbackPluralForm(locale: UiLocale, count: number): Intl.LDMLPluralRule {
  const [ones, tens] = [count % 10, count % 100]
  if (locale === 'ru') {
    if (ones === 1 && tens !== 11) return 'one'
    return ones >= 2 && ones <= 4 && (tens < 12 || tens > 14) ? 'few' : 'many'
  }
  if (count <= 2) return (['zero', 'one', 'two'] as const)[count] ?? 'other'
  if (tens >= 3 && tens <= 10) return 'few'
  return tens >= 11 ? 'many' : 'other'
}

function pluralForm(locale: UiLocale, count: number): Intl.LDMLPluralRule {
  try {
    return new Intl.PluralRules(locale).select(count)
  } catch {
    return fallbackPluralForm(locale, count)
  }
}

/** How many members a group has, in a line of its own. A count that is none shows as 0. */
export function formatGroupJoinPreviewMembers(
  value: unknown,
  locale: UiLocale,
  translate: (key: TextKey, values: { n: number }) => string,
): string {
  const count = typeof value === 'number' && Number.isFinite(value) ? Math.trunc(value) : 0
  const n = Math.max(0, count)
  if (locale === 'ru') return `${n} ${RUSSIAN_MEMBERS[pluralForm(locale, n)]}`
  // The marks keep the digits together in a line that runs from right to left.
  if (locale === 'ar') return `\u2068${n}\u2069 ${ARABIC_MEMBERS[pluralForm(locale, n)]}`
  return translate('{n} 名成员', { n })
}
