import { isDeepStrictEqual } from 'node:util'
import type { MyGroup } from '@quorl/app-core/domains/group'
import { createListeners, didKey, type ErrorCode, messageOf } from '@quorl/app-core/lib'
import type { LoadState } from '../../../bridge/index.ts'
import { desktopErrorCode, desktopTrace } from '../../desktop/log/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'

/** What the store said last of a group that the account is in. */
export interface VerifiedDetails {
  /** An account in a normal group, a signing key in a privacy group. */
  readonly owner?: string
  readonly version: number
  readonly confirmJoin: boolean
  readonly dissolved: boolean
}

export type InfoReadError = 'ERR_GROUP_INFO_LOAD' | 'ERR_GROUP_NOT_FOUND'

/** A record of either kind; only those of normal groups have an `ownerDid`. */
export interface GroupMeta {
  readonly metaVersion?: number
  readonly dissolved?: boolean
  readonly confirmJoin?: boolean
  readonly ownerDid?: string
  readonly ownerAnon?: string
}

interface Facts {
  details?: VerifiedDetails
  readError?: InfoReadError
  isAdmitted?: boolean
  anonymousMembers?: readonly string[]
}

const ROSTER_ERROR = 'ERR_GROUP_ROSTER' satisfies ErrorCode

export type InfoMetadata = ReturnType<typeof createInfoMetadata>

/**
 * What is verified of the account's groups, from which follows who may write there. It belongs to a
 * record of membership and goes with it: whoever joins again starts without.
 */
export function createInfoMetadata() {
  const listeners = createListeners<[]>((error) =>
    console.warn('[desktop-groups] listener_failed', { message: messageOf(error) }),
  )
  const facts = new WeakMap<MyGroup, Facts>()
  /** By group: the latest record by which the account owns a normal group. */
  const owned = new Map<string, MyGroup>()
  const counts = new Map<string, 'ready' | 'failed'>()

  function factsOf(membership: MyGroup): Facts {
    const known = facts.get(membership) ?? {}
    facts.set(membership, known)
    return known
  }

  function dropOwned({ groupId, joinedAt }: MyGroup): void {
    if (owned.get(groupId)?.joinedAt === joinedAt) owned.delete(groupId)
  }

  return {
    subscribe: listeners.add,

    /** Fails with what the last read failed with; `useVerifiedDetails` passes over a lost answer. */
    details(membership: MyGroup, useVerifiedDetails = false): VerifiedDetails | undefined {
      const { details, readError } = factsOf(membership)
      const isPassedOver = useVerifiedDetails && readError === 'ERR_GROUP_INFO_LOAD'
      if (readError && !isPassedOver) throw new DesktopSessionError(readError)
      return details
    },

    /** What was verified of the account's own group for an earlier record of this stay. */
    earlierDetails(membership: MyGroup, did: string): VerifiedDetails | undefined {
      const earlier = owned.get(membership.groupId)
      if (earlier?.joinedAt !== membership.joinedAt) return
      const { details, readError, isAdmitted } = factsOf(earlier)
      if (isAdmitted === false || readError === 'ERR_GROUP_NOT_FOUND') return
      const isOwner = details?.owner && didKey(details.owner) === didKey(did)
      if (isOwner && !details.dissolved) return details
    },

    privacyInviteRole(membership: MyGroup, signPub?: string): MyGroup['role'] {
      const { details, readError } = factsOf(membership)
      if (readError === 'ERR_GROUP_NOT_FOUND') throw new DesktopSessionError(readError)
      const isOthers = details?.owner && signPub && details.owner !== signPub
      return isOthers ? 'member' : membership.role
    },

    readFailed(membership: MyGroup | undefined, code: InfoReadError, error?: unknown): void {
      if (!membership) return
      const group = membership.groupId.slice(0, 8)
      desktopTrace('group.info', { stage: 'metadata', group, code: desktopErrorCode(error, code) })
      const known = factsOf(membership)
      if (code === 'ERR_GROUP_NOT_FOUND') dropOwned(membership)
      // A group that is gone stays so until it is read again.
      if (known.readError === code || known.readError === 'ERR_GROUP_NOT_FOUND') return
      known.readError = code
      listeners.emit()
    },

    hasExited(membership: MyGroup): boolean {
      const { isAdmitted, details } = factsOf(membership)
      return isAdmitted === false || details?.dissolved === true
    },

    admitted: (membership: MyGroup): boolean | undefined => factsOf(membership).isAdmitted,

    setAdmitted(membership: MyGroup, isActive: boolean): void {
      const known = factsOf(membership)
      if (!isActive) dropOwned(membership)
      if (known.isAdmitted === isActive) return
      known.isAdmitted = isActive
      listeners.emit()
    },

    anonymousMembers: (membership: MyGroup): readonly string[] | undefined =>
      factsOf(membership).anonymousMembers,

    recordAnonymousMembers(membership: MyGroup, members: readonly string[]): void {
      const known = factsOf(membership)
      const before = known.anonymousMembers
      const isKnown =
        before?.length === members.length && before.every((member, at) => member === members[at])
      if (isKnown) return
      known.anonymousMembers = members
      listeners.emit()
    },

    /** Fails where something newer is known, also from an earlier record of the same group. */
    record(membership: MyGroup, meta: GroupMeta): void {
      const { groupId, role } = membership
      const known = factsOf(membership)
      const details: VerifiedDetails = {
        owner: meta.ownerDid ?? meta.ownerAnon,
        version: meta.metaVersion ?? 0,
        confirmJoin: Boolean(meta.confirmJoin),
        dissolved: Boolean(meta.dissolved),
      }
      const isNormal = 'ownerDid' in meta
      const earlier = isNormal ? owned.get(groupId) : undefined
      const newest = [known, earlier && factsOf(earlier)].map((each) => each?.details?.version ?? 0)
      if (Math.max(...newest) > details.version) {
        throw new DesktopSessionError('ERR_GROUP_INFO_STALE')
      }
      if (isNormal) {
        if (role === 'owner' && !details.dissolved) owned.set(groupId, membership)
        else owned.delete(groupId)
      }
      const hadFailed = known.readError !== undefined
      known.readError = undefined
      if (!hadFailed && isDeepStrictEqual(known.details, details)) return
      known.details = details
      listeners.emit()
    },

    /** The number of a privacy group's members was read. */
    countRead: (groupId: string): void => void counts.set(groupId, 'ready'),

    countAttempted(groupId: string): void {
      if (counts.has(groupId)) return
      counts.set(groupId, 'failed')
      listeners.emit()
    },

    memberCount(groupId: string, value: number): LoadState<number> {
      const status = counts.get(groupId)
      if (status === 'ready') return { status, value }
      if (status === 'failed') return { status, error: { code: ROSTER_ERROR } }
      return { status: 'loading' }
    },
  }
}
