import { asRecord, parseJson } from '../../../../lib/index.ts'

const PREFIX = '\0\0mention:'

/** Stands for every member of the group. */
export const MENTION_ALL = '@all'

/** Whom a part of the text means. It counts in UTF-16 code units, and `end` is the first behind it. */
export interface MentionSpan {
  /** A DID; in a privacy group a member's signing key; or `MENTION_ALL`. */
  readonly did: string
  readonly start: number
  readonly end: number
}

export interface ParsedMention {
  readonly text: string
  readonly mentions: readonly MentionSpan[]
  readonly all: boolean
}

const meansAll = ({ did }: MentionSpan): boolean => did === MENTION_ALL

export function frameMention(text: string, mentions: readonly MentionSpan[]): string {
  if (mentions.length === 0) return text
  const m = mentions.map(({ did: d, start: s, end: e }) => ({ d, s, e }))
  return PREFIX + JSON.stringify({ t: text, m, a: mentions.some(meansAll) })
}

/** Null where the text is no mention frame that anybody can read: it is then shown as it is. */
export function parseMention(raw: string): ParsedMention | null {
  if (!raw.startsWith(PREFIX)) return null
  const { t: text, m, a } = asRecord(parseJson(raw.slice(PREFIX.length)))
  const entries = typeof m === 'string' ? [] : (m ?? [])
  if (typeof text !== 'string' || !Array.isArray(entries) || entries.includes(null)) return null
  const mentions = entries.flatMap((entry): MentionSpan[] => {
    const { d: did, s: start, e: end } = asRecord(entry)
    const isWhole = typeof did === 'string' && did && isPlace(start) && isPlace(end)
    return isWhole && start < end && end <= text.length ? [{ did, start, end }] : []
  })
  return { text, mentions, all: a === true || mentions.some(meansAll) }
}

const isPlace = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0

/** `didHexOf` gives equal texts for the same member. */
export const mentionsDid = (
  { mentions }: ParsedMention,
  didHexOf: (did: string) => string,
  selfDid: string,
): boolean => mentions.some((span) => !meansAll(span) && didHexOf(span.did) === didHexOf(selfDid))

export function filterCandidates<Candidate extends { readonly label: string }>(
  list: readonly Candidate[],
  query: string,
): Candidate[] {
  const wanted = query.trim().toLowerCase()
  return list.filter(({ label }) => label.toLowerCase().includes(wanted))
}
