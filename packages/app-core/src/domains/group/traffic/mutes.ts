import { didKey, messageOf } from '../../../lib/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import type { MessageSource } from '../../message/chat/receive/index.ts'
import { type GroupMember, PERMANENT_UNTIL } from '../membership.ts'
import { createMuteTimes, createSilencedTexts } from './learnt-times.ts'
import type { GroupMessageItem } from './normal-transport.ts'
import type { GroupTrafficPorts } from './ports.ts'
import type { Round } from './round.ts'

const EVERYONE = 'all'
const SILENCED_MAX = 1_000

/** The mutes of a group as they were last seen, by account. */
interface Look {
  readonly roster: readonly GroupMember[]
  readonly all: number
  readonly members: ReadonlyMap<string, number>
}

export type GroupMutes = ReturnType<typeof createGroupMutes>

/**
 * Every member's device keeps a mute. It holds for what was written after this device has learnt of
 * it, because what was on its way by then was allowed.
 */
export function createGroupMutes({ engine, groups }: GroupTrafficPorts) {
  const { serverTimeNow } = engine
  const muteTimes = createMuteTimes(engine)
  const silenced = createSilencedTexts(engine)
  const looked = new Map<string, Look>()

  function lookAt(roster: readonly GroupMember[], all: number): Look {
    const now = serverTimeNow()
    const muted = roster.filter(({ muteUntil = 0 }) => muteUntil > now)
    const members = new Map(muted.map((row) => [didKey(row.memberRef), row.muteUntil ?? 0]))
    return { roster, all, members }
  }

  const namesOf = ({ members, all }: Look): string[] => [
    ...Array.from(members, ([accountHex, until]) => `${accountHex}/${until}`),
    ...(all > serverTimeNow() ? [`${EVERYONE}/${all}`] : []),
  ]

  /**
   * Where all endless mutes have one end, whoever was away cannot tell whether the members could write
   * in between. What this device heard itself stays silenced, however often it comes.
   */
  async function isCertain(
    until: number,
    self: DeviceSession,
    { senderDidHex, nonce, rawGroupId }: GroupMessageItem,
    source: MessageSource,
  ): Promise<boolean> {
    if (until !== PERMANENT_UNTIL) return true
    const name = `${senderDidHex}/${nonce}`
    if (source === 'store') return (await silenced.timesOf(self.did, rawGroupId)).has(name)
    await silenced.learn(self.did, rawGroupId, (known) => [...known.slice(1 - SILENCED_MAX), name])
    return true
  }

  return {
    /** Called whenever something about the groups has changed. */
    look(): void {
      const self = engine.session()
      if (!self) return
      for (const groupId of groups.getMyGroupIds()) {
        const roster = groups.getGroupMembers(groupId)
        const all = groups.getMuteAllUntil(groupId)
        const before = looked.get(groupId)
        if (before?.roster === roster && before.all === all) continue
        const seen = lookAt(roster, all)
        looked.set(groupId, seen)
        const mutes = namesOf(seen)
        if (!before && mutes.length === 0) continue
        muteTimes
          .learn(self.did, groupId, mutes)
          .catch((error) => console.warn('[group] mute not noted:', messageOf(error)))
      }
    },

    /** For when the account goes. */
    forget: (): void => looked.clear(),

    /** Whether a message that the relay took at this time is to be dropped. */
    async isSilenced(
      round: Round,
      item: GroupMessageItem,
      stampedAt: number,
      source: MessageSource,
    ): Promise<boolean> {
      const senderHex = item.senderDidHex
      const self = engine.session()
      const { groupId } = round
      const now = serverTimeNow()
      const { members, roster = [], all: allUntil = 0 } = looked.get(groupId) ?? {}
      const own = members?.get(senderHex) ?? 0
      if (!self || Math.max(own, allUntil) <= now) return false
      const isOwner = roster.some(
        ({ role, memberRef }) => role === 'owner' && didKey(memberRef) === senderHex,
      )
      const all = isOwner ? 0 : allUntil

      const learnt = await muteTimes.timesOf(self.did, groupId)
      const holds = (name: string) => stampedAt > (learnt.get(name) ?? Number.POSITIVE_INFINITY)
      // It may have been lifted since the roster was read. One with another end is another mute: what
      // was written in between was allowed.
      if (own > now && holds(`${senderHex}/${own}`)) {
        const row = await round.membership(senderHex)
        if (row?.muteUntil === own && (await isCertain(own, self, item, source))) return true
      }
      if (all <= now || !holds(`${EVERYONE}/${all}`)) return false
      const { muteAllUntil } = await round.record()
      return muteAllUntil === all && (await isCertain(all, self, item, source))
    },
  }
}
