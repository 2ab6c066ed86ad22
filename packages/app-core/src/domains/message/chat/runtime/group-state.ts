import type { ServerClock } from '../../../../gateways/index.ts'
import {
  bytesToHex,
  didKey,
  groupAddr,
  type HlcValue,
  hexToBytes,
  mapConcurrent,
  messageOf,
  singleFlight,
} from '../../../../lib/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { MessageDeps } from '../dependencies.ts'
import type { ConversationClocks } from '../send/index.ts'

interface GroupMember {
  readonly memberRef: string
  readonly status: string
}

/** From which epoch on a member has the keys, as the store would tell it. */
interface Membership {
  readonly active: boolean
  readonly joinedEpoch: number
  readonly source?: string
}

/** Somebody who is let in, and what the store said of it, where that is known. */
interface Admitted {
  readonly did: string
  readonly known?: Membership
}

export interface GroupStatePorts<Member extends GroupMember>
  extends Pick<MessageDeps, 'chatKv'>,
    Pick<ServerClock, 'serverTimeNow'>,
    Pick<ConversationClocks, 'advanceRecvHlc'> {
  /** Null while no account runs. */
  session(): DeviceSession | null
  /** Spaces the attempts to get a group's key, by account and group. */
  readonly keyRecoveryGate: { clear(key: string): void; reset(): void }
  setGroupRecovering(groupId: string, isRecovering: boolean): void
  /** As they were last read. */
  cachedGroupMembers(groupId: string, ownDid: string): readonly Member[]
  firstReadableEpoch(member: Member): number
  checkPrivacyMembership(session: DeviceSession): Promise<void>
  refreshGroupSubs(): void
  sendPrivacyKeyReq(groupId: string): Promise<unknown>
  pullGroup(groupId: string): Promise<unknown>
  upgradeLegacyAnnouncement(ownDid: string, groupId: string, isForced: boolean): Promise<unknown>
  serveGroupKey(groupId: string, memberDid: string, known?: Membership): Promise<unknown>
  broadcastGroupSystem(groupId: string, text: string): Promise<unknown>
}

const ADMITTED_AT_ONCE = 16

const logFailure = (error: unknown): void => console.warn('[group]', messageOf(error))

export type GroupState = ReturnType<typeof createGroupState>

/**
 * What the operations on groups share, and how much of it outlives an account. The tables are by
 * group id unless they say otherwise; a table that only one operation uses stays with that one.
 */
export function createGroupState<Member extends GroupMember>(ports: GroupStatePorts<Member>) {
  const { session, serverTimeNow, keyRecoveryGate } = ports
  /** What ends the subscription of each group's topic. */
  const groupSubs = new Map<string, () => void>()
  /** Since when a group's key is missing, and how often it was asked for. */
  const keyRecovery = new Map<string, { since: number; rounds: number }>()
  /** By recovery: what follows a key that has come, while it runs. */
  const appliedKeyRecovery = new Map<string, Promise<void>>()
  /** By group address and reading device: its last receipt that was applied. */
  const groupReadApplied = new Map<string, number>()
  const checkMembership = singleFlight(ports.checkPrivacyMembership)

  const ownHex = (): string => didKey(session()?.did ?? '')
  const recoverSinceKey = (groupId: string): string => `gkrecover.since.${ownHex()}.${groupId}`

  return {
    groupSubs,
    keyRecovery,
    appliedKeyRecovery,
    groupReadApplied,
    /** Under it stands since when the key is missing, so that restarts do not begin the wait anew. */
    recoverSinceKey,

    releaseGroupSubscriptions(): void {
      for (const unsubscribe of groupSubs.values()) {
        try {
          unsubscribe()
        } catch (error) {
          logFailure(error)
        }
      }
      groupSubs.clear()
    },

    clearGroupState(): void {
      for (const table of [appliedKeyRecovery, groupReadApplied, keyRecovery]) table.clear()
      keyRecoveryGate.reset()
    },

    /** The key has come, or is not needed any more. */
    clearKeyRecovery(groupId: string): void {
      const wasMissing = keyRecovery.delete(groupId)
      if (session()) keyRecoveryGate.clear(`${ownHex()}:${groupId}`)
      ports.chatKv().remove(recoverSinceKey(groupId)).catch(logFailure)
      if (wasMissing) ports.setGroupRecovering(groupId, false)
    },

    /** The first epoch that the account may read; nothing while it is not known as a member. */
    groupFirstReadable(groupId: string): number | undefined {
      const self = session()
      const own = (self ? ports.cachedGroupMembers(groupId, self.did) : []).find(
        ({ memberRef, status }) => status === 'active' && didKey(memberRef) === ownHex(),
      )
      return own && ports.firstReadableEpoch(own)
    },

    /** Makes a reply sort behind the message, even on a device whose clock is behind. */
    absorbGroupHlc(groupId: string, { l, c }: HlcValue, fromMe: boolean): void {
      if (fromMe || !groupId) return
      const address = bytesToHex(groupAddr(hexToBytes(groupId)))
      ports.advanceRecvHlc(address, l, c, serverTimeNow()).catch(logFailure)
    },

    async reconcilePrivacyMembership(): Promise<void> {
      const self = session()
      if (self) await checkMembership(self)
    },

    /** Nobody can be written to for the key: the owner sees the new member at the next pull. */
    onPrivacyGroupJoined(groupId: string): void {
      ports.refreshGroupSubs()
      ports.sendPrivacyKeyReq(groupId).catch(logFailure)
      ports.pullGroup(groupId).catch(logFailure)
    },

    /** The announcement goes last: it is sealed under the key that they all have by then. */
    async admitMembers(
      groupId: string,
      members: readonly Admitted[],
      announcement?: string,
    ): Promise<void> {
      const self = session()
      if (self) await ports.upgradeLegacyAnnouncement(self.did, groupId, false)
      await mapConcurrent(members, ADMITTED_AT_ONCE, ({ did, known }) =>
        ports.serveGroupKey(groupId, did, known),
      )
      if (announcement) await ports.broadcastGroupSystem(groupId, announcement)
    },
  }
}
