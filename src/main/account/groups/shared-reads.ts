/*
 * Reads groups and privacy rosters through their gateways, lets simultaneous readers of one group
 * share a single request, and notes the outcome in `info`. Every read first takes the account's
 * membership from the store, and what it learns is noted against that membership. Rosters are not
 * read directly by callers: `createPrivacyRoster` calls `readRoster` when a member count is
 * refreshed. A privacy group found to be dissolved also sets off a sweep over the account's
 * groups.
 */
import {
  createPrivacyRoster,
  type GroupsStore,
  type PrivacyGk,
  type PrivacyGroupIdentity,
  pendingGroupWork,
} from '@quorl/app-core/domains/group'
import type { GroupGateway, GroupRecord, PrivacyGroupGateway } from '@quorl/app-core/gateways'
import { singleFlight } from '@quorl/app-core/lib'
import type { GroupMeta, InfoMetadata } from './info-metadata.ts'

export interface SharedReadPorts {
  readonly gateway: Pick<GroupGateway, 'getGroup'>
  readonly privacyGateway: Pick<PrivacyGroupGateway, 'getPrivacyGroup' | 'getPrivacyRoster'>
  readonly groups: Pick<GroupsStore, 'getMyGroup'>
  readonly gk: Pick<PrivacyGk, 'getGk'>
  readonly info: InfoMetadata
  /** Looks which of the account's privacy groups exist no more. */
  sweepDissolved(): Promise<unknown>
}

/** Whoever reads a group while it is being read gets the same answer, whatever else they ask for. */
export function shareGroupRead<Rest extends unknown[], T>(
  read: (groupId: string, ...rest: Rest) => Promise<T>,
): (groupId: string, ...rest: Rest) => Promise<T> {
  // Each wrapped read has its own set of pending work, keyed by the group alone. `getGroup` and
  // `readPrivacyGroup` for the same id therefore do not wait for each other.
  const once = pendingGroupWork<string, T>()
  return (groupId, ...rest) => once(groupId, () => read(groupId, ...rest))
}

/** Reads groups at their stores, and notes what that says of the account's part in them. */
export function createSharedReads(ports: SharedReadPorts) {
  const { gateway, privacyGateway, groups, gk, info } = ports

  async function read<Group extends GroupMeta>(
    groupId: string,
    ask: () => Promise<Group | null>,
  ): Promise<Group | null> {
    // Taken before the request, so a failure or a record is noted for the membership that was
    // there when the read began. It may be missing: a found group is then returned without being
    // recorded.
    const membership = groups.getMyGroup(groupId)
    let group: Group | null
    try {
      group = await ask()
    } catch (error) {
      info.readFailed(membership, 'ERR_GROUP_INFO_LOAD', error)
      throw error
    }
    // A group that is not there is noted as a failure but still answered with null; only a failed
    // request throws.
    if (!group) info.readFailed(membership, 'ERR_GROUP_NOT_FOUND')
    else if (membership) info.record(membership, group)
    return group
  }

  const getGroup = shareGroupRead(
    (groupId: string, ...options: Rest<GroupGateway['getGroup']>): Promise<GroupRecord | null> =>
      read(groupId, () => gateway.getGroup(groupId, ...options)),
  )

  // Several dissolved groups found at the same time share one running sweep.
  const sweepOnce = singleFlight<void, unknown>(ports.sweepDissolved)

  const readPrivacyGroup = shareGroupRead(async (groupId: string) => {
    const group = await read(groupId, () => privacyGateway.getPrivacyGroup(groupId))
    // The sweep is awaited within the shared read, so every caller waiting for this group gets it
    // only after the sweep, and a sweep that fails makes the read fail.
    if (group?.dissolved && groups.getMyGroup(groupId)) await sweepOnce()
    return group
  })

  async function readRoster(groupId: string, identity: PrivacyGroupIdentity) {
    const membership = groups.getMyGroup(groupId)
    const roster = await privacyGateway.getPrivacyRoster(groupId, identity)
    // Compared by reference: if the account left, or its membership was replaced while the roster
    // was on its way, nothing is noted about the old one. The roster is still returned and counted
    // as read.
    if (membership && groups.getMyGroup(groupId) === membership) {
      const { members } = roster
      // Stores need not list the owner.
      info.setAdmitted(membership, membership.role === 'owner' || members.length > 0)
      const active = members.filter(({ status }) => status === 'active')
      info.recordAnonymousMembers(
        membership,
        active.map(({ signPub }) => signPub),
      )
    }
    info.countRead(groupId)
    return roster
  }

  const counts = createPrivacyRoster({ getGk: gk.getGk, getPrivacyRoster: readRoster })
  // The group comes first here because `shareGroupRead` keys by its first argument; the roster's
  // method below takes the did first and swaps them.
  const countMembers = shareGroupRead(async (groupId: string, did: string): Promise<void> => {
    await counts.refreshPrivacyMemberCount(did, groupId)
    info.countAttempted(groupId)
  })

  return {
    getGroup,
    readPrivacyGroup,
    roster: {
      ...counts,
      /** Never fails. */
      refreshPrivacyMemberCount: (did: string, groupId: string) => countMembers(groupId, did),
    },
  }
}

/**
 * Takes the options from the gateway's own signature, so that the wrapped `getGroup` accepts
 * whatever follows the group id there.
 */
type Rest<Read> = Read extends (groupId: string, ...rest: infer Options) => unknown
  ? Options
  : never
