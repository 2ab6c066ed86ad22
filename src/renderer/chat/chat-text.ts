import { createTimeFormatters } from '@quorl/ui-shared/formatters'
import { DESKTOP_CHAT_TEXT, fill, type TextKey, text } from '@quorl/ui-shared/i18n'
import type { MessageBody } from '../../bridge/chat/index.ts'
import { WORKSPACE_LOCALE } from '../product-ui/index.ts'

/** A text of the chat, with its values filled in. */
export const t = (key: TextKey, values: Parameters<typeof fill>[1] = {}): string =>
  fill(text(WORKSPACE_LOCALE, key), values)

export const chatText = DESKTOP_CHAT_TEXT[WORKSPACE_LOCALE]

export const { formatBubbleTime, formatDaySeparator, formatEditedNote, sameDay } =
  createTimeFormatters(t, Date.now)

/** What stands for a message that can't be drawn. */
export const placeholderOf = ({ kind }: MessageBody): string =>
  t(kind === 'undecryptable' ? '无法解密' : '暂不支持')
