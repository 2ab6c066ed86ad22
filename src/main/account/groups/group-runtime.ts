import type { GroupEngine, GroupMember, MyGroup } from '@quorl/app-core/domains/group'
import {
  createGroupMuteRules,
  createSocialRestore,
  type GroupRefreshResult,
  type SocialRestorePorts,
  startVisibleGroupRefresh,
} from '@quorl/app-core/domains/group/services'
import {
  AppCoreError,
  bytesToHex,
  createListeners,
  didHex,
  didKey,
  groupAddr,
  hexToBytes,
  joined,
  messageOf,
  without,
} from '@quorl/app-core/lib'
import type { SendPermission } from '../../../bridge/groups/index.ts'
import type { LoadState } from '../../../bridge/index.ts'
import { DesktopSessionError } from '../../desktop/session-error.ts'
import type { DesktopGroupServices } from './group-services.ts'
import { createGroupTurns } from './group-turns.ts'
import { createGroupWatches } from './group-watches.ts'

const REFRESH_MS = 20_000

type Kind = 'group' | 'privacy'

export interface GroupRuntimePorts {
  readonly services: DesktopGroupServices
  /** Whose groups they are, or null. */
  owner(): string | null
  /** Of the group's conversation, if it has one. */
  kind(groupId: string): Kind | undefined
  /** Whether somebody can see what is refreshed. */
  readonly refreshActive: boolean
  serverTimeNow(): number
}

/** What restoring needs beside the account's groups. The rest of the account is restored elsewhere. */
export type RestoreHost = Pick<
  SocialRestorePorts,
  | 'addGroupConversation'
  | 'checkPrivacyMembership'
  | 'deleteMyGroupRef'
  | 'getConversations'
  | 'listMyGroups'
  | 'listMyPrivacyGroups'
  | 'loadDeviceSession'
  | 'relayService'
  | 'removeGroupConversationIfEmpty'
> &
  Pick<GroupEngine, 'loadCursor'>

const ROSTER_FAILED = { code: 'ERR_GROUP_ROSTER' } as const
const nothing = async () => {}

export type DesktopGroupRuntime = ReturnType<typeof createDesktopGroupRuntime>
/** What chats and forms read of the account's groups, without waiting. */
export type GroupFacts = DesktopGroupRuntime['facts']

/** The account's groups as they are now: whether it can write there, who is in them, who looks. */
export function createDesktopGroupRuntime(ports: GroupRuntimePorts) {
  const { services, refreshActive, serverTimeNow } = ports
  const { groups, keys, gk, normal, privacy, avatars, roster, info, inviteCards } = services
  const rules = createGroupMuteRules({ serverTimeNow })
  const turns = createGroupTurns()
  const listeners = createListeners<[]>((error) =>
    console.warn('[desktop-groups] listener_failed', { message: messageOf(error) }),
  )
  const counts = new Map<string, LoadState<number>>()
  /** By roster, so that whoever has made something of the list finds it unchanged. */
  const activeMembers = new WeakMap<readonly GroupMember[], readonly string[]>()
  let isClosed = false

  const owner = (): string => ports.owner() ?? ''

  function notify(): void {
    if (!isClosed) listeners.emit()
  }

  const myMember = (groupId: string): GroupMember | undefined => {
    const own = didKey(owner())
    return groups
      .getGroupMembers(groupId)
      .find(({ status, memberRef }) => status === 'active' && didKey(memberRef) === own)
  }

  function groupKind(groupId: string): Kind | undefined {
    if (gk.getMySignPubHex(owner(), groupId)) return 'privacy'
    return ports.kind(groupId) ?? (myMember(groupId) && 'group')
  }

  /** Nothing where the store did not confirm that the account is a member. */
  function recordCount(groupId: string, count?: number): void {
    const before = counts.get(groupId)
    if (count === undefined) {
      if (before?.status === 'failed') return
      const previous = before?.status === 'ready' ? { previous: before.value } : {}
      counts.set(groupId, { status: 'failed', error: ROSTER_FAILED, ...previous })
    } else {
      if (before?.status === 'ready' && before.value === count) return
      counts.set(groupId, { status: 'ready', value: count })
    }
    notify()
  }

  const state = turns.refreshing(
    async (groupId: string, did: string = owner()): Promise<GroupRefreshResult> => {
      const result = await normal.refreshGroupState(groupId, did)
      if (isClosed) return result
      const active = groups.getGroupMembers(groupId).filter(({ status }) => status === 'active')
      recordCount(groupId, result.verdict === 'member' ? active.length : undefined)
      return result
    },
  )

  async function refreshPrivacy(did: string, membership: MyGroup): Promise<void> {
    const { groupId } = membership
    const isCurrent = () => !isClosed && groups.getMyGroup(groupId) === membership
    const identity = await gk.getGk(did, groupId)
    if (!isCurrent()) return
    if (!identity) {
      info.countAttempted(groupId)
      groups.setGroupRecovering(groupId, true)
      return
    }
    const key = await keys.currentGroupKey(did, groupId)
    if (!isCurrent()) return
    if (!key) groups.setGroupRecovering(groupId, true)
    await Promise.all([
      privacy.refreshPrivacyGroupState(groupId, did),
      roster.refreshPrivacyMemberCount(did, groupId),
    ])
  }

  const facts = turns.refreshing(async (groupId: string): Promise<void> => {
    const did = owner()
    const membership = groups.getMyGroup(groupId)
    if (isClosed || !did || !membership) return
    const kind = groupKind(groupId)
    if (kind === 'privacy') await refreshPrivacy(did, membership)
    else if (kind === 'group') await state.now(groupId, did)
  })

  /** What the roster says of the account holds over what this device has noted. */
  function getMyGroup(groupId: string): MyGroup | undefined {
    const membership = groups.getMyGroup(groupId)
    if (!membership || groupKind(groupId) !== 'group') return membership
    const role = myMember(groupId)?.role ?? membership.role
    return role === membership.role ? membership : { ...membership, role }
  }

  function mutePermission(groupId: string): SendPermission {
    const mine = myMember(groupId)
    const myMuteUntil = mine?.muteUntil ?? 0
    const now = serverTimeNow()
    const isOwner = (mine ?? groups.getMyGroup(groupId))?.role === 'owner'
    const muteAllUntil = groups.getMuteAllUntil(groupId)
    if (rules.canSpeak({ isOwner, muteAllUntil, myMuteUntil, now })) return { allowed: true }
    const muted = { allowed: false, reason: 'muted' } as const
    if (!rules.isMuteActive(myMuteUntil, now)) return { ...muted, mute: { scope: 'all' } }
    return rules.isPermanent(myMuteUntil, now)
      ? { ...muted, mute: { scope: 'member', permanent: true } }
      : { ...muted, mute: { scope: 'member', until: myMuteUntil } }
  }

  function sendPermission(groupId: string): SendPermission {
    const refused = (reason: Exclude<Refusal, 'muted'>) => ({ allowed: false, reason }) as const
    if (isClosed || !owner()) return refused('unavailable')
    if (!groups.isMyGroupsReady()) return refused('loading')
    if (groups.isGroupDissolved(groupId)) return refused('dissolved')
    if (!groups.getMyGroup(groupId) || groups.isGroupEnding(groupId)) return refused('not-member')
    const kind = groupKind(groupId)
    const lacksIdentity = kind === 'privacy' && !gk.getMySignPubHex(owner(), groupId)
    if (groups.isGroupRecovering(groupId) || lacksIdentity) return refused('key-recovering')
    if (kind === 'privacy') return { allowed: true }
    return kind === 'group' ? mutePermission(groupId) : refused('unavailable')
  }

  function muteEnd(groupId: string): number | undefined {
    const permission = sendPermission(groupId)
    if (permission.allowed || permission.reason !== 'muted') return
    const { mute } = permission
    const end =
      mute.scope === 'all' ? groups.getMuteAllUntil(groupId) : 'until' in mute && mute.until
    return end && !rules.isPermanent(end) ? end : undefined
  }

  const watches = createGroupWatches({
    isActive: refreshActive,
    serverTimeNow,
    muteEnd,
    notify,
    startRefresh: (groupId) =>
      startVisibleGroupRefresh(
        {
          isMyGroupsReady: groups.isMyGroupsReady,
          hasGroup: (id) => groups.getMyGroup(id) !== undefined,
          refreshNormal: facts.refresh,
          refreshPrivacy: facts.refresh,
          hydrateSeen: services.announcements.hydrateAnnouncementSeen,
          every(tick, interval) {
            const timer = setInterval(tick, interval)
            return () => clearInterval(timer)
          },
        },
        groupId,
        groupKind(groupId) === 'privacy',
        REFRESH_MS,
        owner(),
      ),
  })

  const releases = [
    groups.subscribeMyGroups(() => {
      watches.scheduleMuteExpiry()
      notify()
    }),
    ...[avatars.subscribe, gk.subscribePrivacySignPub, roster.subscribe].map((on) => on(notify)),
    ...[info.subscribe, inviteCards.subscribe].map((on) => on(notify)),
  ]

  function mentionMembers(groupId: string): readonly string[] | undefined {
    if (!groups.isMyGroupsReady()) return
    const membership = groups.getMyGroup(groupId)
    if (!membership || groups.isGroupDissolved(groupId) || info.hasExited(membership)) return []
    if (groupKind(groupId) === 'privacy') return info.anonymousMembers(membership)
    const members = groups.getGroupMembers(groupId)
    if (members.length === 0) return
    const known =
      activeMembers.get(members) ??
      members.filter(({ status }) => status === 'active').map(({ memberRef }) => memberRef)
    activeMembers.set(members, known)
    return known
  }

  const hydrateOwn = (did: string, groupIds: readonly string[]) =>
    Promise.all(groupIds.map((groupId) => gk.hydrateMySignPub(did, groupId)))

  return {
    facts: {
      getMyGroup,
      isMyGroupsReady: groups.isMyGroupsReady,
      sendPermission,
      mentionMembers,
      refresh: facts.refresh,
      subscribe: listeners.add,

      memberCount(groupId: string): LoadState<number> {
        if (groupKind(groupId) !== 'privacy') return counts.get(groupId) ?? { status: 'loading' }
        return info.memberCount(groupId, roster.snapshot(owner(), groupId))
      },

      /** How an invite card stands, which this device received as a message. */
      inviteFacts(groupId: string, messageId: string, peer?: string) {
        const status = inviteCards.inviteCardLocalStatus(messageId)
        const hasApplied = status === 'pending'
        const pending = hasApplied && inviteCards.isApplying(groupId)
        const wasLetIn = hasApplied && !pending && getMyGroup(groupId) !== undefined
        const isPeer = ({ status, memberRef }: GroupMember) =>
          status === 'active' && didKey(memberRef) === didKey(peer ?? '')
        return {
          iJoined: inviteCards.inviteCardUsed(messageId) || wasLetIn,
          pending,
          revoked: status === 'revoked',
          peerJoined: peer !== undefined && groups.getGroupMembers(groupId).some(isPeer),
        }
      },
      async markInviteRevoked(messageId: string): Promise<void> {
        if (!isClosed && owner()) await inviteCards.markInviteCardRevoked(owner(), messageId)
      },

      getAvatarRef: avatars.getAvatarRef,
      pseudonymFromSignPubHex: gk.pseudonymFromSignPubHex,
      mySignPub: (groupId: string) => gk.getMySignPubHex(owner(), groupId),

      /** Keeps the group fresh until the answer is called. */
      watch: (groupId: string): (() => void) => (isClosed ? () => {} : watches.watch(groupId)),
    },

    /** Runs alone on the group, and fails while another edit does. */
    edit: turns.edit,
    refreshGroupState: state.refresh,
    isWatched: watches.isWatched,
    setRefreshActive(isActive: boolean): void {
      if (!isClosed) watches.setRefreshActive(isActive)
    },

    requireSend(groupId: string): void {
      const permission = sendPermission(groupId)
      if (permission.allowed) return
      if (permission.reason === 'key-recovering') {
        throw new AppCoreError('ERR_GROUP_KEY_MISSING', '群钥未就绪')
      }
      const isMuted = permission.reason === 'muted'
      throw new DesktopSessionError(isMuted ? 'ERR_GROUP_MUTED' : 'ERR_FORBIDDEN')
    },

    /** Without those whose kind is not known: each kind has messages and keys of its own. */
    getMyGroupIds: (): string[] =>
      groups
        .getMyGroupIds()
        .filter((id) => groupKind(id) === 'group' || gk.getMySignPubHex(owner(), id)),

    subscribeMyGroups(listener: () => void): () => void {
      const ends = [groups.subscribeMyGroups(listener), gk.subscribePrivacySignPub(listener)]
      return () => {
        for (const end of ends) end()
      }
    },

    /** Reads what this device has of the account's groups. */
    async hydrate(did: string): Promise<void> {
      avatars.loadGroupAvatarsForDid(didHex(did))
      await Promise.all([groups.loadGroupsForDid(did), inviteCards.hydrateInviteCardUsed(did)])
      if (isClosed) return
      await hydrateOwn(
        did,
        groups.getMyGroupIds().filter((groupId) => ports.kind(groupId) !== 'group'),
      )
    },

    restoreWith(host: RestoreHost) {
      const isOurs = ({ groupId }: { groupId: string }) => groups.getMyGroup(groupId) !== undefined
      return createSocialRestore({
        ...joined(
          without(host, 'loadCursor', 'loadDeviceSession'),
          groups,
          gk,
          without(privacy, 'restorePrivacyGroupRef', 'restoreMyPrivacyGroups'),
        ),
        serverTimeNow,
        refreshGroupState: state.refresh,
        /**
         * Whoever was added again reads on where this device has stopped, with the keys from then on. To a
         * privacy group nobody is added, and what was said while the account was out may have an old key.
         */
        async setGroupVisibleFrom(did, groupId, since) {
          const address = bytesToHex(groupAddr(hexToBytes(groupId)))
          if (myMember(groupId) && (await host.loadCursor(did, address))) return
          await services.visible.setGroupVisibleFrom(did, groupId, since)
        },
        async restorePrivacyGroupRef(did, ref) {
          await privacy.restorePrivacyGroupRef(did, ref)
          if (!isClosed && isOurs(ref)) await hydrateOwn(did, [ref.groupId])
        },
        async restoreMyPrivacyGroups(did) {
          const entries = await privacy.restoreMyPrivacyGroups(did)
          const known = isClosed ? [] : (entries ?? []).filter(isOurs)
          await hydrateOwn(
            did,
            known.map(({ groupId }) => groupId),
          )
          return entries
        },
        waitForLocalAccountData: async (did) =>
          !isClosed && owner() === did && groups.isMyGroupsReady(),
        loadDeviceSession: async () => (isClosed ? null : host.loadDeviceSession()),
        hydratePrivacyPrefs: nothing,
        hydrateMyProfileFromServer: nothing,
        restoreContactsFromStore: nothing,
      })
    },

    async close(): Promise<void> {
      isClosed = true
      for (const release of releases) release()
      listeners.clear()
      watches.close()
      await turns.edited()
      groups.clearGroupsInMemory()
    },
  }
}

type Refusal = Extract<SendPermission, { allowed: false }>['reason']
