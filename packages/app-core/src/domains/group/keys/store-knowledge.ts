/** A text waits no longer for its store: then it goes out as it is. */
export const PATIENCE_MS = 10_000
/** For an answer that is late, or never comes. */
const LITTLE_PATIENCE_MS = 1_000
/** An answer can take so much longer than the last one. */
const MARGIN_MS = 500
export const RETRY_MS = 500
/** Much is written in a row, and the store is asked once for it. */
const ANSWER_HOLDS_MS = 3_000

/** What this device knows of a group's store. */
export interface StoreKnowledge {
  /** Rises when somebody may have come or gone: whatever was asked before leaves them out. */
  readonly news: number
  /** When the last answer came, how long it took, the `news` at which it was asked for, its gap. */
  readonly answer?: {
    readonly at: number
    readonly tookMs: number
    readonly news: number
    readonly gap?: string
  }
  /** When the last question was over. Undefined where there is reason to ask at once. */
  readonly endedAt?: number
  /** It did not answer, the last time that it was waited for. */
  readonly isSilent: boolean
  /** The keys between the newest one here and the group's, where some are missing. */
  readonly gap?: string
  /** The gap that nothing filled while a text waited: no other one waits for that. */
  readonly givenUp?: string
}

export interface WaitingText {
  /** That of `StoreKnowledge` when it was written. */
  readonly news: number
  readonly waitedMs: number
}

const isAnswered = (
  { answer }: StoreKnowledge,
  { news }: WaitingText,
  now: number,
  holdsMs = ANSWER_HOLDS_MS,
): boolean => answer !== undefined && answer.news >= news && Math.abs(now - answer.at) < holdsMs

/** A key is missing that may still come. */
export const isHopeful = ({ gap, givenUp }: StoreKnowledge): boolean =>
  gap !== undefined && gap !== givenUp

function patienceOf(known: StoreKnowledge): number {
  const { news, answer, isSilent } = known
  if (isSilent) return LITTLE_PATIENCE_MS
  if (isHopeful(known)) return PATIENCE_MS
  // Nobody was heard to come since the last answer, so that the next one will hardly say more.
  const usualMs = answer?.news === news ? answer.tookMs : PATIENCE_MS
  return Math.min(Math.max(usualMs + MARGIN_MS, LITTLE_PATIENCE_MS), PATIENCE_MS)
}

/** What a text does before it is sealed: it asks the store, waits for a moment, or goes on. */
export function nextStep(
  known: StoreKnowledge,
  text: WaitingText,
  now: number,
): 'ask' | 'wait' | 'go on' {
  const { endedAt } = known
  if (isAnswered(known, text, now) && !isHopeful(known)) return 'go on'
  if (text.waitedMs >= patienceOf(known)) return 'go on'
  return endedAt !== undefined && Math.abs(now - endedAt) < RETRY_MS ? 'wait' : 'ask'
}

/** What a text that goes on has learnt for those after it. */
export function lessonOf(
  known: StoreKnowledge,
  text: WaitingText,
  now: number,
): Partial<StoreKnowledge> {
  const isSilent = !isAnswered(known, text, now)
  // A slow store has answered, and is being asked again.
  const hasAnswered = isAnswered(known, text, now, Math.max(text.waitedMs, ANSWER_HOLDS_MS))
  return hasAnswered ? { isSilent, givenUp: known.answer?.gap } : { isSilent }
}
