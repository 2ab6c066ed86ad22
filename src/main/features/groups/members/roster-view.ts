/*
 * Turns the roster read from the data layer into what the page shows: the rows that match the
 * search, the total, and a summary of who is muted. Every projection also replaces the one timer,
 * which calls `flow.update` at the nearest end of a mute, or sooner where that end lies too far
 * off. Closing clears the timer.
 */
import { createGroupMuteRules } from '@quorl/app-core/domains/group/services'
import type { GroupModeration, RosterRow } from '../../../../bridge/groups/index.ts'
import type { Roster } from './members-data.ts'
import type { MembersFlow } from './members-form.ts'

/** The longest time that a timer can wait. */
const TIMER_MAX_MS = 2 ** 31 - 1

function mutedStatus(muteAll: boolean, count: number): GroupModeration['status'] {
  if (muteAll) return { kind: 'all' }
  return count > 0 ? { kind: 'members', count } : { kind: 'off' }
}

/** Who is in the group, as the page sees them. The end of a mute shows by itself. */
export function createRosterView(flow: MembersFlow, serverTimeNow: () => number) {
  const { data, members, change, view } = flow
  const { isPermanent } = createGroupMuteRules({ serverTimeNow })
  let timer: ReturnType<typeof setTimeout> | undefined

  function awaitMuteEnd({ rows, muteAllUntil }: Roster): void {
    clearTimeout(timer)
    const now = serverTimeNow()
    const ends = rows.flatMap(({ mute }) => (mute && 'until' in mute ? [mute.until] : []))
    if (!isPermanent(muteAllUntil)) ends.push(muteAllUntil)
    // Ends already past are dropped, as they would fire at once. With none left, `Math.min()` of
    // nothing gives Infinity, and no timer is set.
    const next = Math.min(...ends.filter((end) => end > now))
    if (next === Number.POSITIVE_INFINITY) return
    // A longer delay would overflow and fire at once. A mute of 30 days therefore calls
    // `flow.update` after about 24.8 days, before it ends.
    timer = setTimeout(flow.update, Math.min(next - now, TIMER_MAX_MS))
  }

  return {
    project(): void {
      const roster = data.read()
      members.keepOnly(new Set(roster.rows.map(({ key }) => key)))
      const rows = roster.rows.map((row): RosterRow => ({ ...row, key: members.tokenOf(row.key) }))
      const { query, moderation } = view()
      const wanted = query.toLowerCase()
      const items = rows.filter(({ name }) => name.toLowerCase().includes(wanted))
      // Taken from all rows and not from `items`, so that a search doesn't change the count of the
      // muted.
      const muted = rows.filter(({ mute }) => mute)
      const { muteAll } = roster
      awaitMuteEnd(roster)
      change({
        roster: { status: 'ready', value: { items, total: rows.length } },
        moderation: moderation && {
          muteAll,
          confirmingMuteAll: moderation.confirmingMuteAll && !muteAll,
          status: mutedStatus(muteAll, muted.length),
          muted: { status: 'ready', value: muted },
        },
      })
    },

    close: () => clearTimeout(timer),
  }
}
