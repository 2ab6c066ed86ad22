import type {
  GroupGateway,
  MyPrivacyGroupRef,
  PrivacyGroupGateway,
  ServerClock,
} from '../../../../gateways/index.ts'
import { bytesToHex, didKey, mapConcurrent, messageOf } from '../../../../lib/index.ts'
import type { ContactsSync } from '../../../conversation/index.ts'
import type { DeviceSession } from '../../../identity/device/index.ts'
import type { Conversation } from '../../../message/timeline/index.ts'
import { pendingGroupWork } from '../../pending-group-work.ts'
import type { createGroupVisibleFrom, GroupsStore, PrivacyGk } from '../../records/index.ts'
import { inBackground } from '../background.ts'
import type { GroupConversations } from '../conversations.ts'
import type { GroupRefresh } from '../normal/refresh.ts'
import type { PrivacyGroupService } from '../privacy/privacy-group.ts'
import {
  type GhostCandidate,
  ghostPrivacyVerdict,
  selectGhostCandidates,
  sweepGhostConversations,
} from './ghosts.ts'
import {
  createGroupIndex,
  GROUP_STATE_CONCURRENCY,
  type GroupIndexEntry,
  type GroupIndexSteps,
  type GroupVerdict,
} from './index-entries.ts'

type IsCurrentAccount = () => boolean | Promise<boolean>

export interface SocialRestorePorts
  extends Pick<GroupGateway, 'listMyGroups' | 'deleteMyGroupRef'>,
    Pick<PrivacyGroupGateway, 'listMyPrivacyGroups'>,
    Pick<GroupsStore, 'getMyGroupIds' | 'upsertMyGroup'>,
    Pick<GroupConversations, 'addGroupConversation'>,
    Pick<GroupRefresh, 'refreshGroupState'>,
    Pick<
      PrivacyGroupService,
      'verifyPrivacyMembership' | 'restorePrivacyGroupRef' | 'restoreMyPrivacyGroups'
    >,
    Pick<PrivacyGk, 'getGk' | 'getMySignPubHex' | 'readGkState'>,
    Pick<ReturnType<typeof createGroupVisibleFrom>, 'setGroupVisibleFrom'>,
    Pick<ContactsSync, 'restoreContactsFromStore'>,
    Pick<ServerClock, 'serverTimeNow'> {
  /** Drops the privacy groups that the account was removed from. */
  checkPrivacyMembership(): Promise<unknown>
  /** Null once the account's groups are closed. */
  loadDeviceSession(): Promise<Pick<DeviceSession, 'did'> | null>
  getConversations(): readonly Conversation[]
  removeGroupConversationIfEmpty(groupId: string): Promise<boolean>
  /** Whether what this device has of the account is in memory. */
  waitForLocalAccountData(did: string): Promise<boolean>
  hydrateMyProfileFromServer(did: string): Promise<unknown>
  hydratePrivacyPrefs(did: string): Promise<unknown>
  readonly relayService: {
    refreshGroupSubs(): unknown
    recoverRestoredGroupKeys(groupIds: readonly string[]): unknown
    pullGroupNow(groupId: string): unknown
  }
}

export interface RestoreOptions {
  readonly isCurrentAccount: IsCurrentAccount
  /** The blocks, where they were read just now. */
  readonly blockedSnapshot?: readonly string[]
}

const UNKNOWN: GroupVerdict = { verdict: 'unknown' }

const asEntry = <Kind extends GroupIndexEntry['kind'], Ref>(kind: Kind, refs: readonly Ref[]) =>
  refs.map((ref) => ({ kind, ref }))

const idsOf = (refs: readonly { readonly groupId: string }[]): string[] =>
  refs.map(({ groupId }) => groupId)

/**
 * Brings a device in line with what the account did on others: its groups by the index that its store
 * keeps, its contacts, profile and preferences by the steps that it is given. Whatever it waited for,
 * it writes nothing for an account that is not current any more.
 */
export function createSocialRestore(ports: SocialRestorePorts) {
  const { relayService, serverTimeNow } = ports
  const index = createGroupIndex()
  const syncOnce = pendingGroupWork<string, void>()
  /** By account: what another device told of, until the index has been read after that. */
  const notices = new Map<string, { readonly since: number }>()
  /** From when on a group shows what was said, where that is not the moment when it is taken in. */
  const shownSince = new Map<string, number>()

  const isLocalGroup = (groupId: string): boolean => ports.getMyGroupIds().includes(groupId)

  const isSignedIn = (did: string) => async (): Promise<boolean> => {
    const session = await ports.loadDeviceSession().catch(() => null)
    return session !== null && didKey(session.did) === didKey(did)
  }

  /** Undefined where it was left out or has failed. */
  async function step<T>(
    what: string,
    isCurrent: IsCurrentAccount,
    work: () => T | Promise<T>,
  ): Promise<T | undefined> {
    try {
      return (await isCurrent()) ? await work() : undefined
    } catch (error) {
      console.warn(`[restore] ${what}:`, messageOf(error))
    }
  }

  function groupIndexDeps(did: string, isCurrent: IsCurrentAccount): GroupIndexSteps {
    return {
      isLocalGroup,

      async verify({ kind, ref }) {
        if (!(await isCurrent())) return UNKNOWN
        return kind === 'normal'
          ? ports.refreshGroupState(ref.groupId, did)
          : ports.verifyPrivacyMembership(ref.groupId, ref.signPub)
      },

      async adopt({ kind, ref }, name = '') {
        const { groupId } = ref
        if (!(await isCurrent())) return
        const since = shownSince.get(groupId) ?? notices.get(did)?.since ?? serverTimeNow()
        await ports.setGroupVisibleFrom(did, groupId, since)
        if (!(await isCurrent())) return
        shownSince.delete(groupId)
        if (kind === 'privacy') return ports.restorePrivacyGroupRef(did, ref)
        const { role, joinedAt, muted } = ref
        ports.upsertMyGroup({ groupId, role, joinedAt, muted })
        ports.addGroupConversation(groupId, name, 'group', serverTimeNow())
        relayService.refreshGroupSubs()
        relayService.recoverRestoredGroupKeys([groupId])
      },

      async deleteRef({ kind: groupType, ref: { groupId, rev: expectRev } }) {
        if (!(await isCurrent())) return false
        shownSince.delete(groupId)
        return ports.deleteMyGroupRef({ ownerDid: did, groupId, groupType, expectRev })
      },

      async removeEmptyConversation(groupId) {
        if (isLocalGroup(groupId) || !(await isCurrent())) return false
        return ports.removeGroupConversationIfEmpty(groupId)
      },
    }
  }

  /** Gives the ids of all normal groups in the index, or nothing where it could not be read. */
  async function restoreGroups(
    did: string,
    isCurrent: IsCurrentAccount,
  ): Promise<readonly string[] | undefined> {
    const refs = await ports.listMyGroups(did)
    if (!(await isCurrent()) || !(await ports.waitForLocalAccountData(did))) return
    if (!(await isCurrent())) return

    const known = refs.filter(({ groupId }) => isLocalGroup(groupId))
    for (const { groupId, role, joinedAt, muted } of known) {
      ports.upsertMyGroup({ groupId, role, joinedAt, muted })
      ports.addGroupConversation(groupId, '')
    }
    const newestFirst = idsOf(known.toSorted((a, b) => b.joinedAt - a.joinedAt))
    relayService.refreshGroupSubs()
    relayService.recoverRestoredGroupKeys(newestFirst)
    await mapConcurrent(newestFirst, GROUP_STATE_CONCURRENCY, (groupId) =>
      step(`群详情恢复失败 group=${groupId.slice(0, 8)}`, isCurrent, () =>
        ports.refreshGroupState(groupId, did),
      ),
    )
    const others = refs.filter((ref) => !known.includes(ref))
    const steps = groupIndexDeps(did, isCurrent)
    await index.reconcileIndexEntries(did, asEntry('normal', others), steps)
    return idsOf(refs)
  }

  async function verifyGhost(
    did: string,
    { groupId, kind }: GhostCandidate,
    isCurrent: IsCurrentAccount,
    privacyIds: readonly string[] | undefined,
  ): Promise<GroupVerdict['verdict']> {
    if (!(await isCurrent())) return 'unknown'
    if (kind === 'normal') return (await ports.refreshGroupState(groupId, did)).verdict
    const verdict = ghostPrivacyVerdict({
      gkState: await ports.readGkState(did, groupId),
      indexComplete: privacyIds !== undefined,
      inIndex: privacyIds?.includes(groupId) ?? false,
    })
    if (verdict !== 'verify') return verdict
    const gk = await ports.getGk(did, groupId)
    if (!gk) return 'unknown'
    return (await ports.verifyPrivacyMembership(groupId, bytesToHex(gk.sign.publicKey))).verdict
  }

  function sweepGhosts(
    did: string,
    isCurrent: IsCurrentAccount,
    normalIds: readonly string[],
    privacyIds: readonly string[] | undefined,
  ): Promise<void> {
    const decided = new Set([...normalIds, ...(privacyIds ?? [])])
    const ghosts = selectGhostCandidates(ports.getConversations(), isLocalGroup, decided)
    const { removeEmptyConversation } = groupIndexDeps(did, isCurrent)
    return sweepGhostConversations(ghosts, {
      verifyLocal: (ghost) => verifyGhost(did, ghost, isCurrent, privacyIds),
      removeEmptyConversation,
    })
  }

  async function takeIn(
    did: string,
    entries: readonly GroupIndexEntry[],
    since: number,
    isCurrent: IsCurrentAccount,
  ): Promise<void> {
    const missing = entries.filter(({ ref }) => !isLocalGroup(ref.groupId))
    for (const { ref } of missing) shownSince.set(ref.groupId, since)
    const fresh = missing.filter((entry) => !index.isPendingIndexEntry(did, entry))
    if (fresh.length === 0) return
    await index.reconcileIndexEntries(did, fresh, groupIndexDeps(did, isCurrent))
    const added = idsOf(fresh.map(({ ref }) => ref)).filter(isLocalGroup)
    if (added.length === 0 || !(await isCurrent())) return
    const names = added.map((groupId) => groupId.slice(0, 8)).join(',')
    console.log('[group-index] 另一台设备的新群已入:', names)
    relayService.refreshGroupSubs()
    for (const groupId of added) {
      inBackground('group-index', () => relayService.pullGroupNow(groupId))
    }
  }

  async function syncIndex(did: string): Promise<void> {
    const isCurrent = isSignedIn(did)
    if (!(await isCurrent()) || !(await ports.waitForLocalAccountData(did))) return
    if (!(await isCurrent())) return
    const notice = notices.get(did)
    if (!notice) return
    const [normal, privacy] = await Promise.all([
      ports.listMyGroups(did),
      ports.listMyPrivacyGroups(did),
    ])
    if (!(await isCurrent())) return
    if (notices.get(did) === notice) notices.delete(did)
    // The account was removed, and has come back on another device before this one has noticed.
    const isReplaced = ({ groupId, signPub }: MyPrivacyGroupRef) => {
      const own = isLocalGroup(groupId) ? ports.getMySignPubHex(did, groupId) : undefined
      return own !== undefined && own !== signPub
    }
    if (privacy.some(isReplaced)) await ports.checkPrivacyMembership()
    if (!(await isCurrent())) return
    // Where it has yet to be read what was said before, the group is still here.
    for (const ref of privacy.filter(isReplaced)) {
      await ports.restorePrivacyGroupRef(did, ref)
      inBackground('group-index', () => relayService.pullGroupNow(ref.groupId))
    }
    if (!(await isCurrent())) return
    const entries = [...asEntry('normal', normal), ...asEntry('privacy', privacy)]
    await takeIn(did, entries, notice.since, isCurrent)
    // What was told of meanwhile may have been missing in that answer.
    if (notices.has(did)) await syncIndex(did)
  }

  return {
    /** Never fails: what could not be restored stays as it is here. */
    async restoreSocialFromStore(
      did: string,
      { isCurrentAccount: isCurrent, blockedSnapshot }: RestoreOptions,
    ): Promise<void> {
      const groups = step('群恢复失败(忽略)', isCurrent, () => restoreGroups(did, isCurrent))
      if (!(await isCurrent())) return
      await step('联系人/屏蔽恢复失败(保留本地)', isCurrent, () =>
        ports.restoreContactsFromStore(did, blockedSnapshot, isCurrent),
      )
      await step('我的资料恢复失败(忽略)', isCurrent, () => ports.hydrateMyProfileFromServer(did))
      await step('隐私偏好恢复失败(忽略)', isCurrent, () => ports.hydratePrivacyPrefs(did))

      const normalIds = await groups
      const privacy = await step('隐私群恢复失败(忽略)', isCurrent, () =>
        ports.restoreMyPrivacyGroups(did),
      )
      if (privacy) {
        const steps = groupIndexDeps(did, isCurrent)
        await index.reconcileIndexEntries(did, asEntry('privacy', privacy), steps)
      }
      if (normalIds) {
        await step('清理残留空会话失败(忽略)', isCurrent, () =>
          sweepGhosts(did, isCurrent, normalIds, privacy && idsOf(privacy)),
        )
      }
      if (await isCurrent()) relayService.refreshGroupSubs()
    },

    /**
     * Takes in at once what another device has joined since then, with what was said there. Fails
     * where the index cannot be read, which the next round does again.
     */
    syncGroupsFromIndex(did: string, since = serverTimeNow()): Promise<void> {
      notices.set(did, { since: Math.min(since, notices.get(did)?.since ?? since) })
      return syncOnce(did, () => syncIndex(did))
    },

    /** One round for the groups of which nobody could tell. */
    async retryPendingGroupIndex(did: string): Promise<void> {
      await Promise.all([
        notices.has(did) && syncOnce(did, () => syncIndex(did)),
        index.retryPendingIndexEntries(did, groupIndexDeps(did, isSignedIn(did))),
      ])
    },
  }
}
