import { frameMention } from '@quorl/app-core/domains/message/chat/wire'
import { asList, parseJson } from '@quorl/app-core/lib'
import { EVERYONE, systemUiLocale, UI_LOCALES } from '@quorl/ui-shared/i18n'
import type { ComposerMention } from '../../../bridge/groups/index.ts'
import type { DraftMentions } from '../chat/index.ts'

export interface MentionTarget {
  /** Of a member, or what stands for everybody. */
  readonly did: string
  /** As the text has it, from its "@" on. */
  readonly label: string
}

/** Whom an open group lets the page name, by keys that end with it. */
export interface MentionHandle {
  /** Nothing for a key that is not, or no longer, good. */
  resolve(key: string): MentionTarget | undefined
  /** Another key for somebody whom a draft names. Nothing where they can't be named now. */
  restore(did: string, label: string): string | undefined
  /** What others read in its place: how the user calls people stays here. */
  outward(target: MentionTarget): string
}

interface Span {
  readonly start: number
  readonly end: number
}

const isWithin = ({ start, end }: Span, text: string, from = 0): boolean =>
  Number.isInteger(start) &&
  Number.isInteger(end) &&
  start >= from &&
  start < end &&
  end <= text.length

/** The form in which a draft outlives the keys: a list of DID, start and end, as JSON. */
type DraftMentionEntry = string

const entryOf = (did: string, { start, end }: Span): DraftMentionEntry =>
  JSON.stringify([did, start, end])

/** In the order of the text, and without those that overlap or name somebody else than they say. */
function encodeDraftMentions(
  { text, mentions }: Parameters<DraftMentions['encode']>[0],
  handle: MentionHandle,
): DraftMentionEntry[] {
  const entries: DraftMentionEntry[] = []
  let previousEnd = 0
  for (const span of [...mentions].sort((a, b) => a.start - b.start)) {
    if (!isWithin(span, text, previousEnd)) continue
    const target = handle.resolve(span.key)
    if (!target || text.slice(span.start, span.end) !== target.label) continue
    entries.push(entryOf(target.did, span))
    previousEnd = span.end
  }
  return entries
}

/** Whom a saved draft names, be they still in the group or not. */
const readDraftMentions = (
  text: string,
  saved: readonly DraftMentionEntry[],
): (MentionTarget & Span)[] =>
  saved.flatMap((entry) => {
    const fields = asList(parseJson(entry))
    const [did, start, end] = fields
    if (fields.length !== 3 || typeof did !== 'string') return []
    const span = { start: start as number, end: end as number }
    const label = isWithin(span, text) ? text.slice(span.start, span.end) : ''
    return label.startsWith('@') ? [{ ...span, label, did }] : []
  })

/** Those of a saved draft who can still be named. */
export const projectDraftMentions = (
  text: string,
  saved: readonly DraftMentionEntry[],
  handle: MentionHandle | undefined,
): (ComposerMention & Pick<MentionTarget, 'did'>)[] =>
  readDraftMentions(text, saved).flatMap((mention) => {
    const key = handle?.restore(mention.did, mention.label)
    return key === undefined ? [] : [{ key, ...mention }]
  })

/** The message that a draft becomes. One without mentions loses the blanks around it. */
function frameDraftMentions(
  text: string,
  saved: readonly DraftMentionEntry[],
  handle: MentionHandle | undefined,
): string {
  if (!handle) return text.trim()
  let words = ''
  let copied = 0
  const spans = readDraftMentions(text, saved).flatMap(({ did, label, start, end }) => {
    words += text.slice(copied, start)
    const from = words.length
    words += handle.outward({ did, label })
    copied = end
    const canBeNamed = handle.restore(did, label) !== undefined
    return canBeNamed ? [{ did, start: from, end: words.length }] : []
  })
  words += text.slice(copied)
  return spans.length > 0 ? frameMention(words, spans) : words.trim()
}

/** For the composer of a group. Each lease of its thread has another handle. */
export const createDraftMentions = (handle: () => MentionHandle | undefined): DraftMentions => ({
  encode(command) {
    const current = handle()
    return current ? encodeDraftMentions(command, current) : []
  },
  frame: (text, saved) => frameDraftMentions(text, saved, handle()),
  moved: (saved, by) =>
    saved.map((entry) => {
      const [did, start, end] = asList(parseJson(entry))
      return entryOf(String(did), { start: Number(start) + by, end: Number(end) + by })
    }),
})

/** What the page's language calls all members. */
export const everyoneLabel = (language = 'zh-Hans'): string =>
  EVERYONE[systemUiLocale(UI_LOCALES, language)]
