import type { GroupMember } from '../../../gateways/index.ts'
import { didKey, messageOf } from '../../../lib/index.ts'
import { MSG_TYPE } from '../../../lib/proto/index.ts'
import type { DeviceSession } from '../../identity/device/index.ts'
import { isJoinSource, type Membership } from '../key-chain.ts'
import type { GroupKey } from '../membership.ts'
import { encodeKeyDistFrame } from '../traffic/index.ts'
import type { GroupKeyPorts } from './ports.ts'
import { planServe, type ServePlan } from './serve-plan.ts'

export const isSameAccount = (a: string, b: string): boolean => didKey(a) === didKey(b)

export const membershipOf = ({ status, joinedEpoch, source }: GroupMember): Membership => ({
  active: status === 'active',
  joinedEpoch,
  source,
})

export const joinEpochsOf = (members: readonly GroupMember[]): ReadonlySet<number> =>
  new Set(
    members.filter(({ source }) => isJoinSource(source)).map(({ joinedEpoch }) => joinedEpoch),
  )

/** Somebody who wants the keys of a normal group. */
export interface Requester {
  readonly did: string
  readonly member: Membership
  readonly onlyEpoch?: number
}

export interface KeyServingPorts {
  readonly engine: Pick<GroupKeyPorts['engine'], 'sameAccount' | 'sendPlaintext'>
  readonly keyring: Pick<GroupKeyPorts['keyring'], 'putGroupKeys'>
  readonly announcements: Pick<GroupKeyPorts['announcements'], 'announcementKeyToShare'>
}

export type KeyServing = ReturnType<typeof createKeyServing>

/** Gives the keys of normal groups to their members, account by account. */
export function createKeyServing({ engine, keyring, announcements }: KeyServingPorts) {
  /** Whether anybody got it. The account's own other devices need not exist. */
  async function sendKey(
    self: DeviceSession,
    groupId: string,
    did: string,
    { epoch: keyEpoch, key }: GroupKey,
  ): Promise<boolean> {
    const announcement = await announcements.announcementKeyToShare(self.did, groupId)
    if (!engine.sameAccount(self)) throw new Error('group key account changed')
    const frame = encodeKeyDistFrame({ groupId, keyEpoch, key, announcement })
    const seq = await engine.sendPlaintext(did, frame, { messageType: MSG_TYPE.GROUP_KEY_DIST })
    return seq >= 0 || isSameAccount(did, self.did)
  }

  function planFor(
    self: DeviceSession,
    groupId: string,
    held: readonly GroupKey[],
    { did, member, onlyEpoch }: Requester,
    joins: ReadonlySet<number> = new Set(),
  ): ServePlan {
    const ownJoin = isJoinSource(member.source) ? member.joinedEpoch : undefined
    return planServe({
      kind: 'normal',
      groupId,
      held,
      requester: { ...member, sameAccount: isSameAccount(did, self.did) },
      isJoinEpoch: (epoch) => epoch === ownJoin || joins.has(epoch),
      onlyEpoch,
    })
  }

  return {
    planFor,

    /** Those that were derived are kept first: they are the group's keys from then on. */
    async give(
      self: DeviceSession,
      groupId: string,
      did: string,
      { give, derived }: ServePlan,
    ): Promise<boolean> {
      if (derived.length > 0) await keyring.putGroupKeys(self.did, groupId, derived)
      let isPublished = give.length > 0
      for (const key of give) {
        isPublished = (await sendKey(self, groupId, did, key)) && isPublished
      }
      return isPublished
    },

    logFailure: (groupId: string, error: unknown): void =>
      console.warn(`[group-key-flow] ${groupId.slice(0, 8)}`, messageOf(error)),
  }
}
