/*
 * Gives one conversation's group as a port for reading its profile, checking membership and
 * writing changes. Reads go from `localScope` through `access` to `profile` and use what the
 * device holds, while writes go through `scope` and `verify`, which ask the store first.
 * Membership is compared again after waits on the write path, since the account may have left or
 * rejoined meanwhile. A save ends by handing the confirmed values to the local conversation,
 * avatar and group details.
 */
import type { AppCore } from '@quorl/app-core/api'
import { sessionIdOf } from '@quorl/app-core/domains/conversation'
import type { MyGroup } from '@quorl/app-core/domains/group'
import type { Conversation } from '@quorl/app-core/domains/message'
import type { GroupRecord, PrivacyGroupRecord } from '@quorl/app-core/gateways'
import { didKey } from '@quorl/app-core/lib'
import {
  GROUP_NAME_MAX_LENGTH,
  type GroupInfoProfile,
  type GroupRole,
} from '../../../../bridge/groups/index.ts'
import type { LoadState } from '../../../../bridge/index.ts'
import type { AccountData } from '../../../account/data/index.ts'
import type {
  GroupInfoData,
  GroupInfoFields,
  GroupMeta,
  OpenGroupInfo,
} from '../../../account/groups/index.ts'
import { UNCANCELLED } from '../../../account/owner/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { groupInfoEntries } from './entries.ts'

interface InfoScope {
  readonly conversation: Conversation
  readonly groupId: string
  readonly kind: 'group' | 'privacy'
  /** Missing once the account is out of the group. */
  readonly membership?: MyGroup
}

type MemberScope = InfoScope & { readonly membership: MyGroup }
type Meta = GroupRecord | PrivacyGroupRecord

interface Access {
  readonly role: GroupRole
  readonly confirmJoin: boolean | undefined
}

const isNormal = (meta: Meta): meta is GroupRecord => 'ownerDid' in meta

/** Whether the record has all that was to be changed. */
function matches(meta: Meta, fields: GroupInfoFields): boolean {
  // `Required` makes the compiler ask for a value here when `GroupInfoFields` gains a field.
  // Values absent from the record get a plain default first, so a record without `confirmJoin`
  // counts as false and matches a wanted false.
  const present: Required<GroupInfoFields> = {
    name: meta.name,
    avatar: meta.avatarRef ?? '',
    confirmJoin: isNormal(meta) && meta.confirmJoin === true,
    announcementEnc: meta.announcementEnc ?? '',
  }
  return Object.entries(present).every(([field, value]) => {
    const wanted = fields[field as keyof GroupInfoFields]
    return wanted === undefined || wanted === value
  })
}

function checkedName(written: string): string {
  const name = written.trim()
  if (!name) throw new DesktopSessionError('ERR_GROUP_NAME_REQUIRED')
  if (written.length > GROUP_NAME_MAX_LENGTH)
    throw new DesktopSessionError('ERR_GROUP_NAME_TOO_LONG')
  return name
}

/**
 * What an account knows of its groups, and what it can change there. Whoever is the owner by what
 * this device has noted is asked for at the store before anything is written.
 */
export function createGroupInfoData(
  { messages }: Pick<AppCore, 'messages'>,
  data: AccountData,
): OpenGroupInfo {
  const { groups: directory, accountDid, prefs } = data
  const { facts, services, edit, ready, tellGroup } = directory
  const { groups, gk, info, notes, announcements, avatars, privacy } = services
  const { gateway, privacyGateway } = services

  function open(conversationId: string, assertSession: () => void): GroupInfoData {
    // Checks run from the session outwards: the group is looked for after the session, the data
    // and the list of groups have proved usable. In another order, a list that is still loading
    // could be reported as ERR_GROUP_NOT_FOUND instead of ERR_BUSY.
    function localScope(): InfoScope {
      assertSession()
      if (data.loadError) throw new DesktopSessionError('ERR_STALE_SESSION')
      if (!facts.isMyGroupsReady()) throw new DesktopSessionError('ERR_BUSY')
      const conversation = messages.getConversation(conversationId)
      const { groupId, kind } = conversation ?? {}
      if (!conversation || !groupId || (kind !== 'group' && kind !== 'privacy')) {
        throw new DesktopSessionError('ERR_GROUP_NOT_FOUND')
      }
      const noted = groups.getMyGroup(groupId)
      // Any of three facts puts the account outside: no noted group, a dissolved one, or one it
      // has exited. The spread below then adds no `membership`, and a former member still gets a
      // scope to read with.
      const isInside = noted && !groups.isGroupDissolved(groupId) && !info.hasExited(noted)
      return { conversation, groupId, kind, ...(isInside && { membership: noted }) }
    }

    function scope(): MemberScope {
      const found = localScope()
      const { membership } = found
      if (!membership) throw new DesktopSessionError('ERR_NOT_MEMBER')
      return { ...found, membership }
    }

    /** After whatever waited: who left the group meanwhile, or joined it again, changes nothing. */
    function assertCurrent({ membership, kind }: MemberScope): void {
      // The membership is compared by object identity, so a new `MyGroup` for the same `groupId`
      // counts as another membership.
      const now = scope()
      if (now.membership === membership && now.kind === kind) return
      throw new DesktopSessionError('ERR_NOT_MEMBER')
    }

    async function isAdmitted(member: MemberScope): Promise<boolean> {
      const { groupId, kind } = member
      if (kind === 'group') {
        const { isMember, status } = await gateway.checkGroupMember(groupId, accountDid)
        return isMember && status === 'active'
      }
      // A privacy group is asked about with an identity instead of the account's DID. Lacking one
      // is a failed query, not a refusal, so this path throws before `setAdmitted` and leaves the
      // noted admission alone.
      const identity = await gk.getGk(accountDid, groupId)
      assertCurrent(member)
      if (!identity) throw new DesktopSessionError('ERR_GROUP_QUERY')
      return privacy.amIStillMember(groupId, identity)
    }

    async function checkMember(member: MemberScope): Promise<void> {
      const isActive = await isAdmitted(member)
      assertCurrent(member)
      info.setAdmitted(member.membership, isActive)
      if (!isActive) throw new DesktopSessionError('ERR_NOT_MEMBER')
    }

    /** Reads the group's record, and whether the account is in it. */
    async function verify(member: MemberScope): Promise<Meta> {
      const { groupId, kind, membership } = member
      // The record and the membership check run side by side, and a failure of either rejects the
      // whole read before anything from the record is noted.
      const [meta] = await Promise.all([
        kind === 'privacy'
          ? privacyGateway.getPrivacyGroup(groupId)
          : gateway.getGroup(groupId, { foreground: true }),
        checkMember(member),
      ])
      assertCurrent(member)
      if (!meta) {
        info.readFailed(membership, 'ERR_GROUP_NOT_FOUND')
        throw new DesktopSessionError('ERR_GROUP_NOT_FOUND')
      }
      info.record(membership, meta)
      if (meta.dissolved) throw new DesktopSessionError('ERR_NOT_MEMBER')
      return meta
    }

    function isOwnerBy(owner: string | undefined, { groupId, kind }: InfoScope): boolean {
      // A normal group names its owner by DID, compared through `didKey`; a privacy group names a
      // signing key, compared with the account's own for that group. Without a noted owner the
      // answer is no.
      if (!owner) return false
      return kind === 'group'
        ? didKey(owner) === didKey(accountDid)
        : owner === facts.mySignPub(groupId)
    }

    /** `localFirst` takes what this device has noted for as long as the store has not denied it. */
    function access(found: InfoScope, localFirst: boolean): Access {
      const { groupId, kind, membership } = found
      if (!membership) return { role: 'former-member', confirmJoin: false }
      if (localFirst && kind === 'privacy') {
        const role = info.privacyInviteRole(membership, facts.mySignPub(groupId) ?? undefined)
        return { role, confirmJoin: false }
      }
      const details = info.details(membership, localFirst)
      // A strict answer needs both details and a confirmed admission. `saveVerified` calls
      // `verify` first, which notes both; a caller that skips this may meet ERR_BUSY.
      if (!localFirst && !(details && info.admitted(membership))) {
        throw new DesktopSessionError('ERR_BUSY')
      }
      // A 'member' in `facts` overrides the membership's own role. With details at hand, 'owner'
      // must also hold by `isOwnerBy`.
      const noted = facts.getMyGroup(groupId)?.role === 'member' ? 'member' : membership.role
      if (details) {
        const isOwner = noted === 'owner' && isOwnerBy(details.owner, found)
        return { role: isOwner ? 'owner' : 'member', confirmJoin: details.confirmJoin }
      }
      const earlier = noted === 'owner' ? info.earlierDetails(membership, accountDid) : undefined
      return { role: noted, confirmJoin: earlier?.confirmJoin }
    }

    function memberCount({ groupId, kind, membership }: InfoScope): LoadState<number> {
      if (!membership) return { status: 'ready', value: 0 }
      // Zero and undefined both fall through to `facts.memberCount`. A privacy group takes that
      // way by its fixed 0, and a normal group whenever its mention list is empty or absent.
      const known = kind === 'group' ? facts.mentionMembers(groupId)?.length : 0
      return known ? { status: 'ready', value: known } : facts.memberCount(groupId)
    }

    function profile(): GroupInfoProfile {
      const found = localScope()
      const { conversation, groupId, kind, membership } = found
      const { role, confirmJoin } = access(found, true)
      const sessionId = sessionIdOf(conversation, accountDid)
      // Muting is kept as an end in server time: an end of 2000 is in force at 1999 and over at
      // 2000.
      const isMuteAll = groups.getMuteAllUntil(groupId) > data.serverTimeNow()
      return {
        ...data.display.project(conversation),
        kind,
        conversationId,
        role,
        memberCount: memberCount(found),
        muted: sessionId !== null && prefs.isConvMuted(sessionId),
        entries: groupInfoEntries(kind, role, confirmJoin === true),
        description: notes.getGroupNote(groupId, accountDid) || undefined,
        announcement: announcements.getAnnouncement(groupId).plain?.text || undefined,
        settings:
          kind === 'privacy'
            ? { kind }
            : { kind, confirmJoin, muteAll: membership !== undefined && isMuteAll },
      }
    }

    async function saveVerified(
      member: MemberScope,
      fields: GroupInfoFields,
      commit: () => void,
    ): Promise<void> {
      const { groupId, membership } = member
      // Strict `access` is asked before and after each write, so losing ownership meanwhile stops
      // the local updates even when the store has taken the write.
      function assertOwner(): void {
        assertCurrent(member)
        if (access(member, false).role !== 'owner') throw new DesktopSessionError('ERR_FORBIDDEN')
      }

      assertCurrent(member)
      const before = await verify(member)
      let confirmed = before
      /** What the store has taken since. */
      let written: GroupMeta = {}

      /** A write whose answer was lost is looked for, so that it does not pass for a failure. */
      async function write(
        about: GroupMeta,
        run: () => Promise<{ ok: true }>,
      ): Promise<{ ok: true }> {
        assertOwner()
        // `commit` is called right before the request, since from then on the store may have taken
        // the change.
        commit()
        try {
          await run()
          written = about
        } catch (error) {
          const actual = await verify(member)
          assertOwner()
          // Both tests are needed: the version has moved since `before`, and the wanted values are
          // there. If version 4 was read before and version 5 now holds the new name, the write
          // counts as done; still at version 4, the first error is thrown again.
          const isWritten = actual.metaVersion > before.metaVersion && matches(actual, fields)
          if (!isWritten) throw error
          confirmed = actual
        }
        assertOwner()
        return { ok: true }
      }

      const { avatar, ...others } = fields
      const patch = { ...others, avatarRef: avatar }
      const isChanged = !matches(before, fields)
      if (isChanged && isNormal(before)) {
        // The edit service reads the record verified above instead of fetching another, and its
        // update passes through `write`, so the ownership checks and the search for a lost answer
        // apply to what it sends.
        await services.editNormal({
          getGroup: async () => before,
          updateGroup: (about) => write(about, () => gateway.updateGroup(about)),
        })(groupId, patch)
        const isNewPicture = avatar !== undefined && avatar !== (before.avatarRef ?? '')
        if (isNewPicture) tellGroup(groupId, '群主更新了群头像')
      } else if (isChanged) {
        await services.editPrivacy({
          getPrivacyGroup: async () => before as PrivacyGroupRecord,
          updatePrivacyGroup: (about, identity) =>
            write(about, () => privacyGateway.updatePrivacyGroup(about, identity)),
        })(accountDid, groupId, patch)
      }

      assertOwner()
      // Fields outside this change come from the confirmed record, which brings the local copies
      // level with the store in passing.
      messages.updateRemark(conversationId, fields.name ?? confirmed.name)
      avatars.setGroupAvatarRef(groupId, avatar ?? confirmed.avatarRef)
      // What was just written goes over the confirmed record. After a lost answer `written` stays
      // empty, and `confirmed` is the record read again.
      info.record(membership, { ...confirmed, ...written })
    }

    return {
      profile,

      memberAccess(localFirst) {
        const member = scope()
        const { role, confirmJoin } = access(member, localFirst)
        // `scope` has already refused former members, so whoever is not the owner here is a
        // member.
        return { kind: member.kind, role: role === 'owner' ? role : 'member', confirmJoin }
      },

      async verifyMemberAccess() {
        await verify(scope())
      },
      checkInviteMembership: async () => checkMember(scope()),

      async refresh() {
        // `localScope` throws ERR_BUSY until the groups are there, hence the wait first. A former
        // member's note is still loaded, but `facts` is not refreshed.
        await ready()
        const { groupId, membership } = localScope()
        await Promise.all([
          notes.hydrateGroupNote(accountDid, groupId),
          membership && facts.refresh(groupId),
        ])
      },

      async save({ name, ...fields }, { signal, commit } = UNCANCELLED) {
        const member = scope()
        if (member.kind === 'privacy' && fields.confirmJoin !== undefined) {
          throw new DesktopSessionError('ERR_FORBIDDEN')
        }
        const checked = name === undefined ? fields : { ...fields, name: checkedName(name) }
        await edit(member.groupId, () => saveVerified(member, checked, commit), signal)
      },

      async setMuted(value) {
        const member = scope()
        await verify(member)
        assertCurrent(member)
        messages.setConversationMuted(conversationId, value)
      },

      subscribe(listener) {
        const groupId = messages.getConversation(conversationId)?.groupId
        const releases = [
          followData(listener),
          notes.subscribeGroupNotes(listener),
          announcements.subscribeAnnouncements(listener),
          groupId ? facts.watch(groupId) : () => {},
        ]
        return () => {
          for (const release of releases) release()
        }
      },
      subscribeInvite: followData,
    }
  }

  /** A key in a composer changes nothing here. */
  const followData = (listener: () => void): (() => void) =>
    data.subscribe((isWriting) => isWriting || listener())

  return open
}
