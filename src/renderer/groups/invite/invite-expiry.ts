import {
  GROUP_INVITE_MAX_DAYS,
  type InviteExpiryChoice,
  type InviteExpiryView,
} from '../../../bridge/groups/index.ts'

const DAY = 86_400_000

/** Where the slider begins, where its pace changes, and where it has passed the last day. */
const GROUP_INVITE_EXPIRY_ANCHORS = [
  { days: 1, fraction: 0 },
  { days: 7, fraction: 0.25 },
  { days: 14, fraction: 0.5 },
  { days: GROUP_INVITE_MAX_DAYS, fraction: 0.75 },
] as const

/** What can be chosen by name. No days stand for a link without an end. */
export const INVITE_EXPIRY_TICKS = [
  ...GROUP_INVITE_EXPIRY_ANCHORS,
  { days: 0, fraction: 1 },
] as const

/** From here on the thumb is nearer to the link without an end than to the last day. */
const PERMANENT_FROM = 0.875

type Choice = InviteExpiryChoice | InviteExpiryView

export const choiceDays = (choice: Choice): number => (choice.kind === 'days' ? choice.days : 0)

export const daysChoice = (days: number): InviteExpiryChoice =>
  days === 0 ? { kind: 'permanent' } : { kind: 'days', days }

/** The stretch of the slider that ends at the first stop which is not `before` the place. */
function stretch(before: (stop: (typeof GROUP_INVITE_EXPIRY_ANCHORS)[number]) => boolean) {
  const end = Math.max(
    1,
    GROUP_INVITE_EXPIRY_ANCHORS.findIndex((stop) => !before(stop)),
  )
  const [from = GROUP_INVITE_EXPIRY_ANCHORS[0], to = GROUP_INVITE_EXPIRY_ANCHORS[1]] =
    GROUP_INVITE_EXPIRY_ANCHORS.slice(end - 1, end + 1)
  return { from, to, span: to.fraction - from.fraction, days: to.days - from.days }
}

/** From the beginning of the track to its end. */
export function choiceFraction(choice: Choice): number {
  const count = choiceDays(choice)
  if (count === 0) return 1
  const { from, span, days } = stretch((stop) => stop.days < count)
  return from.fraction + ((count - from.days) / days) * span
}

export function fractionChoice(fraction: number): InviteExpiryChoice {
  if (fraction >= PERMANENT_FROM) return daysChoice(0)
  const place = Math.min(Math.max(fraction, 0), 0.75)
  const { from, span, days } = stretch((stop) => stop.fraction < place)
  return daysChoice(Math.round(from.days + ((place - from.fraction) / span) * days))
}

export function stepChoice(choice: Choice, delta: number): InviteExpiryChoice {
  const days = choiceDays(choice)
  const isLast = days === 0 || days >= GROUP_INVITE_MAX_DAYS
  if (delta > 0) return daysChoice(isLast ? 0 : days + 1)
  return daysChoice(days === 0 ? GROUP_INVITE_MAX_DAYS : Math.max(1, days - 1))
}

export const sameChoice = (a: Choice, b: Choice): boolean => choiceDays(a) === choiceDays(b)

/** When the link would end, or nothing if never. The same days as now change nothing. */
export function previewExpiresAt(
  current: InviteExpiryView,
  draft: Choice,
  now: number,
): number | undefined {
  if (draft.kind === 'permanent') return
  if (current.kind === 'days' && sameChoice(current, draft)) return current.expiresAt
  return now + draft.days * DAY
}
