/*
 * Serves texts of the chat screens by locale. Plain tables are handed out as they are, while
 * sentences with a name or number go through `fill`, numbers after `decimal` has set the digit
 * grouping of the locale.
 */
import type { UiLocale } from '../locales/index.ts'
import { fill } from './catalogs.ts'
import { localeTable } from './locale-table.ts'

export const DESKTOP_CHAT_TEXT = localeTable('DESKTOP_CHAT_TEXT')

const ATTACHMENT = localeTable('DESKTOP_ATTACHMENT_TEXT')

export const desktopAttachmentText = (locale: UiLocale) => ({
  ...ATTACHMENT[locale],
  // Stands after the spread so that this function replaces the template string of the same name.
  title: (name: string) => fill(ATTACHMENT[locale].title, { name }),
})

const VIEWER = localeTable('DESKTOP_VIEWER_TEXT')

export const desktopViewerText = (locale: UiLocale) => VIEWER[locale]

const FILE = localeTable('DESKTOP_FILE_TEXT')

export const desktopFileText = (locale: UiLocale) => FILE[locale]

export const DESKTOP_FORWARD_TEXT = localeTable('DESKTOP_FORWARD_TEXT')

const decimal = (locale: UiLocale, value: number) => new Intl.NumberFormat(locale).format(value)

export const formatDesktopForwardSummary = (
  locale: UiLocale,
  succeeded: number,
  failed: number,
): string =>
  fill(DESKTOP_FORWARD_TEXT[locale].summary, {
    sent: decimal(locale, succeeded),
    failed: decimal(locale, failed),
  })

const DELETE_MESSAGES = localeTable('DESKTOP_DELETE_MESSAGES')

export function formatDesktopDeleteMessages(locale: UiLocale, count: number): string {
  const texts = DELETE_MESSAGES[locale]
  // The category comes from the bare number, not its formatted text: English gives `one` for 1 and
  // `other` for 1234. A category that the table lacks falls back to `other`.
  const category = new Intl.PluralRules(locale).select(count)
  return fill(texts[category] ?? texts.other, { count: decimal(locale, count) })
}
