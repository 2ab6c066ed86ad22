/*
 * Checks how a locale is chosen, how templates are filled and how things are counted, mostly
 * through the package's index. `fallbackPluralForm` comes straight from its module, as the index
 * doesn't export it. Many cases expect whole sentences, so rewording a catalog or table can break
 * them.
 */
import { expect, it, vi } from 'vitest'
import { fallbackPluralForm } from './group-join-preview.ts'
import {
  fill,
  formatDesktopDeleteMessages,
  formatDesktopForwardSummary,
  formatGroupJoinPreviewMembers,
  loginText,
  systemUiLocale,
  text,
  UI_LOCALES,
  type UiLocale,
} from './index.ts'

// Language decides first, then script: `zh-TW` expands to Traditional script and gets `zh-Hant`,
// while `pt-PT` gets the one Portuguese there is. Serbian has no related locale and ends at the
// default.
it.each([
  ['zh-CN', 'zh-Hans'],
  ['zh-SG', 'zh-Hans'],
  ['zh-TW', 'zh-Hant'],
  ['zh_HK', 'zh-Hant'],
  ['en_US', 'en'],
  ['pt-PT', 'pt-BR'],
  ['es-ES', 'es-419'],
  ['sr-RS', 'zh-Hans'],
])('serves a system set to %s in %s', (tag, locale) => {
  expect(systemUiLocale(UI_LOCALES, tag)).toBe(locale)
})

it('serves a system that names no language', () => {
  // An empty tag makes `Intl.Locale` throw. The mock keeps the warning out of the output and
  // records it, and the error code is in its second argument.
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  expect(systemUiLocale(UI_LOCALES, '')).toBe('zh-Hans')
  expect(warn.mock.calls[0]?.[1]).toMatchObject({ code: 'ERR_SYSTEM_LOCALE' })
})

// Zero and the empty string are values; a missing one leaves its token standing. A name with
// right-to-left letters or direction marks is wrapped in U+2068 and U+2069, after such marks
// inside it are dropped, so that it can't end the isolation early.
it.each([
  ['in the order of the template', '{m}/{d}', { d: 7, m: 3 }, '3/7'],
  ['zero and nothing at all', '{n}{name}!', { n: 0, name: '' }, '0!'],
  [
    'names with special characters',
    'Delete {title}?',
    { title: '$& {title}' },
    'Delete $& {title}?',
  ],
  [
    'a name that runs the other way',
    '与「{x}」的聊天',
    { x: '\u202eevil' },
    '与「\u2068\u202eevil\u2069」的聊天',
  ],
  [
    'a name that would leave its place',
    '{x}: hi',
    { x: 'א\u2069\u202e' },
    '\u2068א\u202e\u2069: hi',
  ],
  ['only what is known', '{m}月{d}日', { m: 3 }, '3月{d}日'],
])('fills in %s', (_, template, values, filled) => {
  expect(fill(template, values)).toBe(filled)
})

it('counts as each language does', () => {
  const ask = (count: number) => formatDesktopDeleteMessages('en', count)
  expect([1, 2, 1234].map(ask)).toEqual([
    'Delete 1 message?',
    'Delete 2 messages?',
    'Delete 1,234 messages?',
  ])
  expect(formatDesktopDeleteMessages('zh-Hans', 1)).toBe('删除 1 条消息？')
  expect(formatDesktopForwardSummary('en', 1200, 0)).toBe('Chats forwarded: 1,200, failed: 0')
})

it('names the language that the login pages are in', () => {
  // The lower-case form tells this label from the `native` name in `UI_LOCALES`, which has a
  // capital.
  expect(UI_LOCALES.map(({ code }) => loginText(code).languageLabel)).toContain('русский')
  expect(loginText('en').languageLabel).toBe('English')
})

it('counts the members of a group as each language does', () => {
  const line = (locale: UiLocale, value: unknown) =>
    formatGroupJoinPreviewMembers(value, locale, (key, values) => fill(text(locale, key), values))
  // 22 ends in 2 and is `few`; 112 ends in 12, an exception, and is `many`; -5 is raised to 0
  // first.
  expect([1, 22, 112, -5].map((count) => line('ru', count))).toEqual([
    '1 участник',
    '22 участника',
    '112 участников',
    '0 участников',
  ])
  expect(line('ar', 11)).toBe('\u206811\u2069 عضوًا')
  // Fractions are cut off, not rounded, and a value that is no number counts as 0.
  expect([line('en', 2.9), line('zh-Hans', undefined)]).toEqual(['2 members', '0 名成员'])
})

it('counts alike on a platform without rules for it', () => {
  // 0 to 1000 covers every pair of last digits, both alone and after hundreds, where Arabic treats
  // 2 and 102 differently.
  const counts = Array.from({ length: 1001 }, (_, count) => count)
  for (const locale of ['ru', 'ar'] as const) {
    const rules = new Intl.PluralRules(locale)
    const ours = counts.map((count) => fallbackPluralForm(locale, count))
    expect(ours).toEqual(counts.map((count) => rules.select(count)))
  }
})
