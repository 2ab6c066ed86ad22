import { createTimeFormatters } from '@quorl/ui-shared/formatters'
import { DESKTOP_CHAT_TEXT, fill, type TextKey, text } from '@quorl/ui-shared/i18n'
import { WORKSPACE_LOCALE } from '../workspace-locale.ts'

/** What the chat says, and how it writes times. */
export const t = (key: TextKey, values: Parameters<typeof fill>[1] = {}): string =>
  fill(text(WORKSPACE_LOCALE, key), values)

export const chatText = DESKTOP_CHAT_TEXT[WORKSPACE_LOCALE]

export const { formatBubbleTime, formatDaySeparator } = createTimeFormatters(t, Date.now)
