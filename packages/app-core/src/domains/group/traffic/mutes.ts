import { didKey, messageOf } from '../../../lib/index.ts'
import type { GroupMember } from '../membership.ts'
import { createMuteTimes } from './learnt-times.ts'
import type { GroupTrafficPorts } from './ports.ts'
import type { Round } from './round.ts'

type MutePorts = Pick<
  GroupTrafficPorts,
  'session' | 'serverTimeNow' | 'getMyGroupIds' | 'getGroupMembers' | 'getMuteAllUntil' | 'chatKv'
>

const EVERYONE = 'all'

export type GroupMutes = ReturnType<typeof createGroupMutes>

/**
 * Every member's device keeps a mute. It holds for what was written after this device has learnt of
 * it, because what was on its way by then was allowed.
 */
export function createGroupMutes(ports: MutePorts) {
  const { serverTimeNow } = ports
  const muteTimes = createMuteTimes(ports)
  const looked = new Map<string, { roster: readonly GroupMember[]; all: number }>()

  function mutesOf(roster: readonly GroupMember[], all: number): string[] {
    const now = serverTimeNow()
    const members = roster
      .filter(({ muteUntil = 0 }) => muteUntil > now)
      .map(({ memberRef, muteUntil }) => `${didKey(memberRef)}/${muteUntil}`)
    return all > now ? [...members, `${EVERYONE}/${all}`] : members
  }

  return {
    /** Called whenever something about the groups has changed. */
    look(): void {
      const self = ports.session()
      if (!self) return
      for (const groupId of ports.getMyGroupIds()) {
        const roster = ports.getGroupMembers(groupId)
        const all = ports.getMuteAllUntil(groupId)
        const before = looked.get(groupId)
        if (before?.roster === roster && before.all === all) continue
        looked.set(groupId, { roster, all })
        const mutes = mutesOf(roster, all)
        if (!before && mutes.length === 0) continue
        muteTimes
          .learn(self.did, groupId, mutes)
          .catch((error) => console.warn('[group] mute not noted:', messageOf(error)))
      }
    },

    /** For when the account goes. */
    forget: (): void => looked.clear(),

    /** Whether a message that the relay took at this time is to be dropped. */
    async isSilenced(round: Round, senderHex: string, stampedAt: number): Promise<boolean> {
      const self = ports.session()
      const { groupId } = round
      const now = serverTimeNow()
      const member = ports
        .getGroupMembers(groupId)
        .find(({ memberRef }) => didKey(memberRef) === senderHex)
      const own = member?.muteUntil ?? 0
      const all = member?.role === 'owner' ? 0 : ports.getMuteAllUntil(groupId)
      if (!self || Math.max(own, all) <= now) return false

      const learnt = await muteTimes.timesOf(self.did, groupId)
      const holds = (name: string) => stampedAt > (learnt.get(name) ?? Number.POSITIVE_INFINITY)
      // It may have been lifted since the roster was read.
      if (own > now && holds(`${senderHex}/${own}`)) {
        if ((await round.mutedUntil(senderHex)) > now) return true
      }
      return all > now && holds(`${EVERYONE}/${all}`) && (await round.record()).muteAllUntil > now
    },
  }
}
