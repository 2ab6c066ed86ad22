import { createTimeFormatters, formatFileNameForDisplay } from '@quorl/ui-shared/formatters'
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

const KINDS = {
  image: '图片',
  video: '视频',
  album: '相册',
  voice: '语音',
  call: '通话',
} as const satisfies Record<string, TextKey>

/** What a message says, or what it is, for those who don't see it. */
export function wordsOf(body: MessageBody): string {
  if (body.kind === 'text') return body.text
  if ('caption' in body && body.caption) return body.caption
  if (body.kind === 'file') return formatFileNameForDisplay(body.asset.name)
  if (body.kind === 'contact' || body.kind === 'group-invite') return body.name
  if (body.kind === 'undecryptable' || body.kind === 'unsupported') return placeholderOf(body)
  return t(KINDS[body.kind])
}
