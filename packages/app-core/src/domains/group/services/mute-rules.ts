import { PERMANENT_UNTIL } from '../membership.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const YEAR_MS = 365 * DAY_MS

export interface Speaker {
  readonly isOwner: boolean
  readonly muteAllUntil?: number
  readonly myMuteUntil?: number
  readonly now?: number
}

/** What a mute's end means. Times are milliseconds of the server's clock. */
export function createGroupMuteRules({ serverTimeNow }: { serverTimeNow(): number }) {
  const isMuteActive = (until: number | undefined, now = serverTimeNow()): boolean =>
    until !== undefined && until !== 0 && until > now

  return {
    isMuteActive,

    isPermanent: (until: number, now = serverTimeNow()): boolean =>
      until > 0 && until - now > 100 * YEAR_MS,

    /**
     * Without a duration it never ends. Members know a mute by its end: the next one has another, or
     * what was written in between would count as muted.
     */
    untilFromDuration: (duration: number, now = serverTimeNow()): number =>
      duration <= 0 ? PERMANENT_UNTIL + (now % DAY_MS) : now + duration,

    /** A mute of the whole group leaves its owner free to write. */
    canSpeak: ({ isOwner, muteAllUntil, myMuteUntil, now = serverTimeNow() }: Speaker): boolean =>
      !isMuteActive(myMuteUntil, now) && (isOwner || !isMuteActive(muteAllUntil, now)),
  }
}
