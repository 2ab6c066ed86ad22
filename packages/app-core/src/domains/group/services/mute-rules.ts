const YEAR_MS = 365 * 24 * 60 * 60 * 1000

/** The end of a mute that has none. */
export const PERMANENT_UNTIL = Date.UTC(9999, 11, 31)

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

    /** Without a duration it never ends. */
    untilFromDuration: (duration: number, now = serverTimeNow()): number =>
      duration <= 0 ? PERMANENT_UNTIL : now + duration,

    /** A mute of the whole group leaves its owner free to write. */
    canSpeak: ({ isOwner, muteAllUntil, myMuteUntil, now = serverTimeNow() }: Speaker): boolean =>
      !isMuteActive(myMuteUntil, now) && (isOwner || !isMuteActive(muteAllUntil, now)),
  }
}
