import { expect, it, vi } from 'vitest'
import {
  fill,
  formatDesktopDeleteMessages,
  formatDesktopForwardSummary,
  loginText,
  systemUiLocale,
  UI_LOCALES,
} from './index.ts'
import { CATALOGS, KEYS, TABLES } from './packed.ts'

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
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  expect(systemUiLocale(UI_LOCALES, '')).toBe('zh-Hans')
  expect(warn.mock.calls[0]?.[1]).toMatchObject({ code: 'ERR_SYSTEM_LOCALE' })
})

it.each([
  ['in the order of the template', '{m}/{d}', { d: 7, m: 3 }, '3/7'],
  ['zero and nothing at all', '{n}{name}!', { n: 0, name: '' }, '0!'],
  [
    'names with special characters',
    'Delete {title}?',
    { title: '$& {title}' },
    'Delete $& {title}?',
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
  expect(UI_LOCALES.map(({ code }) => loginText(code).languageLabel)).toContain('русский')
  expect(loginText('en').languageLabel).toBe('English')
})

const placeholders = (text: string) => text.match(/\{\w+\}/g)?.sort() ?? []

/** What a table's texts have to share in all languages: their places, and what is filled in. */
function outline(texts: unknown): unknown {
  if (typeof texts === 'string') return texts.trim() && placeholders(texts)
  const entries = Object.entries(texts as object)
  const isPlural = entries.some(([key]) => key === 'other')
  const shared = isPlural ? entries.filter(([key]) => key === 'other') : entries
  return Object.fromEntries(shared.map(([key, value]) => [key, outline(value)]))
}

it.each(Object.entries(CATALOGS))('fills the same values into every text in %s', (_, packed) => {
  const keys: string[] = JSON.parse(KEYS)
  const texts: string[] = JSON.parse(packed)
  expect(texts.map(outline)).toEqual(keys.map(outline))
})

it.each(Object.entries(TABLES))('has the tables of every screen in %s', (locale, packed) => {
  const tables = JSON.parse(packed)
  const english = JSON.parse(TABLES.en ?? '')
  const isOnlyBegun = locale === 'zh-Hant'
  const names = Object.keys(isOnlyBegun ? tables : english)
  const expected = Object.fromEntries(names.map((name) => [name, english[name]]))
  expect(outline(tables)).toEqual(outline(expected))
})
