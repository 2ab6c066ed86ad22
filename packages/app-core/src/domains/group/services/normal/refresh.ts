import type { GroupMember, GroupRecord } from '../../../../gateways/index.ts'
import { didKey, hasCode, messageOf } from '../../../../lib/index.ts'
import type { MyGroup } from '../../membership.ts'
import { inBackground } from '../background.ts'
import { renameGroupConversation } from '../conversations.ts'
import type { GroupAdmission } from './admission.ts'
import type { GroupExits } from './exits.ts'
import type { NormalGroupPorts } from './ports.ts'

/** Whether the account is in the group, as far as the store could tell. */
export type GroupRefreshResult =
  | { readonly verdict: 'member'; readonly name?: string }
  | { readonly verdict: 'gone' }
  | { readonly verdict: 'unknown' }

const GONE: GroupRefreshResult = { verdict: 'gone' }
const UNKNOWN: GroupRefreshResult = { verdict: 'unknown' }

/** The group as this device had it when the store was asked. */
interface View {
  readonly groupId: string
  readonly mine: MyGroup | undefined
  /** Nothing has been changed here meanwhile. */
  isCurrent(): boolean
}

export type GroupRefresh = ReturnType<typeof createGroupRefresh>

/** Brings what is here of a normal group in line with its store. */
export function createGroupRefresh(
  ports: NormalGroupPorts,
  { cleanupLocalGroup }: GroupExits,
  { confirmInviteApplication }: GroupAdmission,
) {
  const { gateway } = ports
  /** Whose entry in the account's index was written since the start. */
  const indexed = new Set<string>()

  /**
   * Earlier versions wrote none. It has no time: each device has its own. A group that is not here yet
   * comes from the index, whose entry says more than this device knows.
   */
  async function backfillMyGroupIndex(ownDid: string, own: GroupMember, groupId: string) {
    const mine = ports.getMyGroup(groupId)
    if (!mine || indexed.has(groupId)) return
    indexed.add(groupId)
    try {
      const { muted } = mine
      await gateway.upsertMyGroupRef({ ownerDid: ownDid, groupId, role: own.role, muted })
    } catch (error) {
      indexed.delete(groupId)
      const group = groupId.slice(0, 8)
      console.warn('[group] 个人群索引补写失败(下轮重试):', group, messageOf(error))
    }
  }

  async function readRoster(
    groupId: string,
  ): Promise<{ roster: readonly GroupMember[]; isRefused: boolean }> {
    try {
      return { roster: await gateway.listMembers(groupId), isRefused: false }
    } catch (error) {
      return { roster: [], isRefused: hasCode(error, 'ERR_NOT_MEMBER') }
    }
  }

  /** The conversation stays, and with it what was said. */
  function dropGroup({ groupId, mine }: View, ownDid: string | undefined, isDissolved = false) {
    if (!mine) return GONE
    if (isDissolved) ports.setGroupDissolved(groupId, true)
    const lookAgain = () => void refreshGroupState(groupId, ownDid)
    if (!ports.isRead(groupId, lookAgain, isDissolved)) return GONE
    ports.removeMyGroup(groupId)
    if (ownDid) inBackground('group-exit', () => ports.clearGroupKeyRing(ownDid, groupId))
    return GONE
  }

  /** The account may have left, or may have been removed. */
  async function settleExit(
    view: View,
    ownDid: string,
    own: GroupMember | undefined,
    isDissolved = false,
  ): Promise<GroupRefreshResult> {
    const { groupId, mine } = view
    let membership = own && { isMember: own.status === 'active', status: own.status }
    try {
      membership ??= await gateway.checkGroupMember(groupId, ownDid)
    } catch (error) {
      console.warn('[group-exit] Member status unavailable:', messageOf(error))
      return UNKNOWN
    }
    if (!view.isCurrent()) return UNKNOWN
    if (membership.isMember) return isDissolved ? dropGroup(view, ownDid, true) : UNKNOWN
    if (membership.status !== 'left') return dropGroup(view, ownDid)
    if (mine || ports.conversationIdForGroup(groupId)) cleanupLocalGroup(groupId, ownDid)
    return GONE
  }

  function takeMembership(
    groupId: string,
    { name, ownerDid }: GroupRecord,
    roster: readonly GroupMember[],
    ownDid: string,
    own: GroupMember,
  ): void {
    inBackground('group', () => confirmInviteApplication(ownDid, groupId, name, own))
    inBackground('group', () => backfillMyGroupIndex(ownDid, own, groupId))
    if (didKey(ownerDid) !== didKey(ownDid)) return
    const present = roster.filter(({ status }) => status === 'active')
    inBackground('group', () => ports.baselineAnnouncedJoins(ownDid, groupId, present))
  }

  function takeAbout(groupId: string, { name, avatarRef, muteAllUntil }: GroupRecord): void {
    ports.setGroupAvatarRef(groupId, avatarRef)
    ports.setMuteAllUntil(groupId, muteAllUntil)
    renameGroupConversation(ports, groupId, name)
  }

  function takeRoster(groupId: string, roster: readonly GroupMember[]): void {
    const rows = () =>
      roster.map(({ memberRef, role, joinedEpoch, status, muteUntil = 0 }) => {
        return { groupId, memberRef, role, joinedEpoch, status, muteUntil }
      })
    ports.setGroupMembers(groupId, rows, roster)
  }

  /** Never fails. Without an account it never finds that the account has left. */
  async function refreshGroupState(groupId: string, ownDid?: string): Promise<GroupRefreshResult> {
    const { loggedIn, did, gen } = ports.authSnapshot()
    if (ownDid && loggedIn && didKey(did) !== didKey(ownDid)) return UNKNOWN
    const before = ports.getGroupMembers(groupId)
    const mine = ports.getMyGroup(groupId)
    const isCurrent = () =>
      ports.authSnapshot().gen === gen &&
      ports.getGroupMembers(groupId) === before &&
      ports.getMyGroup(groupId) === mine
    const view = { groupId, mine, isCurrent }

    const [group, { roster, isRefused }] = await Promise.all([
      gateway.getGroup(groupId).catch(() => null),
      readRoster(groupId),
    ])
    if (!isCurrent()) return UNKNOWN
    const own = ownDid
      ? roster.find(({ memberRef }) => didKey(memberRef) === didKey(ownDid))
      : undefined

    if (group && ownDid) {
      const isOut = own !== undefined && own.status !== 'active'
      const isUnlisted = group.dissolved && mine?.role === 'member' && !own
      if (isRefused || isOut || isUnlisted) {
        return await settleExit(view, ownDid, own, group.dissolved)
      }
    }
    if (group?.dissolved) return dropGroup(view, ownDid, true)

    let result = UNKNOWN
    if (group && ownDid) {
      inBackground('announce', () => ports.applyAnnouncement(ownDid, groupId, group))
      if (roster.length > 0) {
        if (!own) return dropGroup(view, ownDid)
        ports.setGroupEnding(groupId, false)
        takeMembership(groupId, group, roster, ownDid, own)
        result = { verdict: 'member', name: group.name || undefined }
      }
    }
    if (group) takeAbout(groupId, group)
    if (roster.length > 0) takeRoster(groupId, roster)
    return result
  }

  return { refreshGroupState }
}
