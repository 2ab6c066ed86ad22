import type { ComposerMention, MentionCandidate } from '../../bridge/groups/index.ts'

/** A part of a text, as all offsets in it: the end is the first behind it. */
export interface TextRange {
  readonly start: number
  readonly end: number
}

/** What is being typed behind an "@", from which the part begins. */
export interface MentionQuery extends TextRange {
  readonly query: string
}

export interface MentionSegment {
  readonly text: string
  readonly mention: boolean
}

type Mentions = readonly ComposerMention[]

/** Nobody has a longer name, and most texts have an "@" somewhere. */
const MAX_QUERY_LENGTH = 32

/** In the order of the text, and without those that overlap an earlier one or lie beyond its end. */
export function orderedRanges<R extends TextRange>(text: string, ranges: readonly R[]): R[] {
  let previousEnd = 0
  return [...ranges]
    .sort((a, b) => a.start - b.start)
    .filter(({ start, end }) => {
      const isWhole = Number.isInteger(start) && Number.isInteger(end)
      const isUsable = isWhole && start >= previousEnd && end > start && end <= text.length
      if (isUsable) previousEnd = end
      return isUsable
    })
}

/** The whole text, cut where a mention begins or ends. */
export function mentionSegments(text: string, ranges: readonly TextRange[]): MentionSegment[] {
  const segments: MentionSegment[] = []
  let cursor = 0
  for (const { start, end } of orderedRanges(text, ranges)) {
    if (start > cursor) segments.push({ text: text.slice(cursor, start), mention: false })
    segments.push({ text: text.slice(start, end), mention: true })
    cursor = end
  }
  if (cursor < text.length || segments.length === 0) {
    segments.push({ text: text.slice(cursor), mention: false })
  }
  return segments
}

/** Whom the user is about to name before the caret. */
export function mentionTrigger(
  text: string,
  caret: number,
  mentions: readonly TextRange[],
): MentionQuery | undefined {
  if (caret > text.length) return
  for (let start = caret - 1; start >= 0 && caret - start - 1 <= MAX_QUERY_LENGTH; start--) {
    if (/\s/.test(text[start])) return
    if (text[start] !== '@') continue
    if (mentions.some((mention) => mention.start <= start && start < mention.end)) return
    return { start, end: caret, query: text.slice(start + 1, caret) }
  }
}

function commonStart(a: string, b: string, limit: number): number {
  let length = 0
  while (length < limit && a[length] === b[length]) length++
  return length
}

function commonEnd(a: string, b: string, limit: number): number {
  let length = 0
  while (length < limit && a[a.length - 1 - length] === b[b.length - 1 - length]) length++
  return length
}

/** Those that an edit has left whole, wherever it moved them. */
export function carryMentions(previous: string, next: string, mentions: Mentions): Mentions {
  const delta = next.length - previous.length
  const limit = Math.min(previous.length, next.length)

  /** If the texts are the same up to `start`, and from `end` letters before their ends. */
  function carry(start: number, end: number): Mentions {
    const editEnd = previous.length - end
    const moved = mentions.flatMap((mention) => {
      if (mention.end <= start) return mention
      if (mention.start < editEnd) return []
      return { ...mention, start: mention.start + delta, end: mention.end + delta }
    })
    return orderedRanges(next, moved).filter(
      ({ start, end, label }) => next.slice(start, end) === label,
    )
  }

  // Between equal letters an edit can have been in several places: whichever spares more mentions.
  const start = commonStart(previous, next, limit)
  const end = commonEnd(previous, next, limit)
  const early = carry(start, commonEnd(previous, next, limit - start))
  const late = carry(commonStart(previous, next, limit - end), end)
  return late.length > early.length ? late : early
}

export function mentionLabel(candidate: MentionCandidate, allName: string): string {
  const name =
    candidate.kind === 'all'
      ? allName
      : candidate.kind === 'member'
        ? candidate.name
        : candidate.code
  return name.startsWith('@') ? name : `@${name}`
}

/** Puts a mention and a blank in place of the range. */
export function insertMention(
  text: string,
  mentions: Mentions,
  range: TextRange,
  { key, label }: Pick<ComposerMention, 'key' | 'label'>,
) {
  const start = Math.min(Math.max(range.start, 0), text.length)
  const end = Math.min(Math.max(range.end, start), text.length)
  const inserted = `${label} `
  const next = text.slice(0, start) + inserted + text.slice(end)
  const delta = inserted.length - (end - start)
  const others = mentions.flatMap((mention) => {
    if (mention.end <= start) return mention
    if (mention.start < end) return []
    return { ...mention, start: mention.start + delta, end: mention.end + delta }
  })
  const mention = { key, label, start, end: start + label.length }
  return {
    text: next,
    mentions: orderedRanges(next, [...others, mention]),
    caret: start + inserted.length,
  }
}
