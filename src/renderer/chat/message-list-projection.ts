import { formatDaySeparator, sameDay, t } from './chat-text.ts'
import type { MessageRow, ThreadRow } from './thread-page.ts'

export interface ListRow {
  readonly row: ThreadRow
  /** The row above it, also where that stands in the block before. */
  readonly above?: ThreadRow
  /** Present where a day begins. */
  readonly dayLabel?: string
}

/** The rows with what depends on their neighbours. */
export const projectMessageList = (
  rows: readonly ThreadRow[],
  above: ThreadRow | undefined,
  today: number,
): ListRow[] =>
  rows.map((row, index) => {
    const before = rows[index - 1] ?? above
    const opensDay = !before || !sameDay(before.timestamp, row.timestamp)
    const dayLabel = opensDay ? formatDaySeparator(row.timestamp, today) : undefined
    return { row, above: before, dayLabel }
  })

/** A message as its bubble shows it. What is quoted has an author and words, whatever came with it. */
export function toMessageListMessage(message: MessageRow): MessageRow {
  const { reply } = message
  if (!reply) return message
  const author = reply.author || t('引用')
  return { ...message, reply: { ...reply, author, summary: reply.summary || t('消息') } }
}
