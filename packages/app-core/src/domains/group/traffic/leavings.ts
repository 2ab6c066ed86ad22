import type { PrivacyRosterMember } from '../../../gateways/index.ts'
import { AppCoreError, didKey, messageOf, settledWithin } from '../../../lib/index.ts'
import type { GroupKind, GroupMember } from '../membership.ts'
import { createLeaveTimes } from './learnt-times.ts'
import type { GroupTrafficPorts } from './ports.ts'
import { type Round, UNANSWERED } from './round.ts'

type Roster = readonly (GroupMember | PrivacyRosterMember)[]

/** Who is there, by account or signing key, and what names their stay. */
type Members = ReadonlyMap<string, string>

/** Somebody whom the last roster lacks is not looked up for each of their messages. */
const PRESENT_MS = 60_000

/** A store that does not answer holds up no text for longer. */
const PATIENCE_MS = 3_000

/** A store may not know at once whom another one has let in, and what is dropped here is lost. */
const SECOND_LOOK_MS = 10_000

/** Whoever comes back has another stay. In a privacy group, they have another key. */
const stayName = (senderHex: string, joinedEpoch = 0): string => `${senderHex}/${joinedEpoch}`

const membersIn = (roster: Roster): Members =>
  new Map(
    roster
      .filter(({ status }) => status === 'active')
      .map((row) => {
        if ('signPub' in row) return [row.signPub, stayName(row.signPub)]
        const accountHex = didKey(row.memberRef)
        return [accountHex, stayName(accountHex, row.joinedEpoch)]
      }),
  )

export type GroupLeavings = ReturnType<typeof createGroupLeavings>

/**
 * Nobody can take the keys from a member who has left, and the keys of all who join later follow from
 * these. So what they write counts no more once this device has learnt that they left. What was on its
 * way by then may be from before.
 */
export function createGroupLeavings(ports: GroupTrafficPorts) {
  const { engine, privacyGateway, groups } = ports
  const leaveTimes = createLeaveTimes(engine)
  /** As they were last seen. */
  const seen = new Map<string, { readonly roster: Roster; readonly members: Members }>()
  /** When the store was last asked about somebody without a row here, and did not say that they left. */
  const presentAt = new Map<string, number>()
  /** Since when the store has known nothing of somebody who writes. */
  const unknownSince = new Map<string, number>()

  const note = (did: string, groupId: string, gone: readonly string[]): Promise<void> =>
    leaveTimes.learn(did, groupId, (left) => [...new Set([...left, ...gone])])

  async function rosterOf(did: string, groupId: string): Promise<Roster> {
    const members = groups.getGroupMembers(groupId)
    if (members.length > 0) return members
    const gk = await ports.gk.getGk(did, groupId)
    return gk ? privacyGateway.cachedPrivacyRoster(groupId, gk) : []
  }

  async function membersOf(did: string, groupId: string): Promise<Members> {
    const roster = await rosterOf(did, groupId)
    const before = seen.get(groupId)
    if (before && (roster.length === 0 || before.roster === roster)) return before.members
    const members = membersIn(roster)
    if (roster.length === 0) return members
    seen.set(groupId, { roster, members })
    const gone = [...(before?.members ?? [])].flatMap(([name, stay]) =>
      members.has(name) ? [] : stay,
    )
    if (gone.length > 0) await note(did, groupId, gone)
    return members
  }

  /**
   * Whoever has left keeps the keys, and could go on under a name that was never in the group, whom
   * nobody can remove. Fails with `UNANSWERED` until a second answer says the same.
   */
  async function isStranger(round: Round, senderHex: string, key: string): Promise<boolean> {
    const { owner } = await round.record()
    if (!owner || owner === senderHex) return false // who need not be listed
    const since = unknownSince.get(key) ?? performance.now()
    unknownSince.set(key, since)
    // A page can take long, and has one answer for all that they wrote.
    if (round.beganAt - since >= SECOND_LOOK_MS) return true
    throw new AppCoreError(UNANSWERED, 'an author whom the store does not know')
  }

  return {
    /** Called whenever somebody may have come to groups of this kind, or gone. Never fails. */
    async look(kind: GroupKind): Promise<void> {
      const did = engine.session()?.did
      for (const groupId of did ? groups.getMyGroupIds() : []) {
        const isNormal = groups.getGroupMembers(groupId).length > 0
        if (!did || isNormal !== (kind === 'normal')) continue
        await membersOf(did, groupId).catch((error) =>
          console.warn('[group] leaving not noted:', messageOf(error)),
        )
      }
    },

    /** For when the account goes. */
    forget(): void {
      seen.clear()
      presentAt.clear()
      unknownSince.clear()
    },

    /**
     * Whether a message that the relay took at this time is from somebody who had left by then, or who
     * never came.
     */
    async isFromGone(round: Round, senderHex: string, stampedAt: number): Promise<boolean> {
      const { groupId, kind } = round
      const did = engine.session()?.did
      if (!did || (await membersOf(did, groupId)).has(senderHex)) return false
      const key = `${groupId}/${senderHex}`
      if (performance.now() - (presentAt.get(key) ?? -PRESENT_MS) < PRESENT_MS) return false
      // Where nobody answers, a newcomer is heard all the same.
      const standing = round.standing(senderHex).catch(() => undefined)
      const answer = (await settledWithin(PATIENCE_MS, standing)) ? await standing : undefined
      if (answer === 'unknown' && (await isStranger(round, senderHex, key))) return true
      unknownSince.delete(key)
      if (answer !== 'left') {
        presentAt.set(key, performance.now())
        return false
      }
      const row = kind === 'normal' ? await round.membership(senderHex) : null
      const stay = stayName(senderHex, row?.joinedEpoch)
      await note(did, groupId, [stay])
      const times = await leaveTimes.timesOf(did, groupId)
      return stampedAt > (times.get(stay) ?? Number.POSITIVE_INFINITY)
    },
  }
}
