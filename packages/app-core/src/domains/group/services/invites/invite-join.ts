/*
 * Takes an invitation card in two stages. The card is first checked against the group's present
 * record and comes out as invalid, as needing the owner's approval, or as a preview handed to
 * showPreview. Later the join itself runs and gives back the conversation. In both stages a link
 * selects the privacy group calls and its absence the normal ones. What follows a successful join
 * is started through inBackground and not awaited, apart from the wait for the local write in a
 * normal group.
 */
import type { GroupGateway, GroupRecord, PrivacyGroupGateway } from '../../../../gateways/index.ts'
import { asRecord, asText, messageOf, parsePrivacyInvite } from '../../../../lib/index.ts'
import type { InviteCard } from '../../../message/frames/index.ts'
import type { PrivacyGroupIdentity } from '../../membership.ts'
import type {
  createGroupAvatars,
  GroupsStore,
  InviteCardState,
  PrivacyGk,
} from '../../records/index.ts'
import { inBackground } from '../background.ts'

export interface GroupInvitePreview {
  readonly groupId: string
  readonly name: string
  readonly count: number
  readonly ver: number
  /**
   * Set only for privacy groups. The join picks its branch by this field, so it has to be carried
   * over from the preview into GroupInviteJoinInput.
   */
  readonly link?: string
  /** The message that holds the card. */
  readonly cardId?: string
}

export interface GroupInviteJoinInput {
  readonly groupId: string
  readonly ver: number
  readonly link?: string
  readonly selfDid: string
  readonly cardId?: string
}

export interface GroupInviteJoinPorts
  extends Pick<GroupGateway, 'getGroup' | 'upsertMyGroupRef'>,
    Pick<PrivacyGroupGateway, 'getPrivacyGroup'>,
    Pick<ReturnType<typeof createGroupAvatars>, 'setGroupAvatarRef'>,
    Pick<GroupsStore, 'whenWritten'>,
    Pick<InviteCardState, 'markInviteCardUsed'> {
  joinGroupByInvite(groupId: string, ver: number): Promise<{ convId: string; ownerDid: string }>
  joinPrivacyByInvite(
    selfDid: string,
    link: string,
  ): Promise<{ readonly groupId: string; readonly convId: string }>
  showPreview(preview: GroupInvitePreview): void
  readonly relayService: {
    onGroupJoined(groupId: string, ownerDid: string): unknown
    onPrivacyGroupJoined(groupId: string): unknown
    sendMyGroupsSyncNotice(): unknown
  }
}

/**
 * The two fields that decide validity, so records of normal and privacy groups both fit. With
 * inviteVer 2 a card of version 1 is refused, while 2 or higher passes. An inviteVer of 0 or a
 * missing one accepts every version.
 */
type InvitedGroup = Pick<GroupRecord, 'inviteVer'> & { readonly dissolved?: boolean }

/** Whether an invite of this version still leads into the group. */
export const isPublicGroupInviteValid = (
  group: InvitedGroup | null | undefined,
  ver: number,
): boolean => Boolean(group && !group.dissolved && (!group.inviteVer || ver >= group.inviteVer))

/**
 * Not anchored, so a code is also found inside a longer message. It has no global flag, which
 * keeps repeated test calls independent of each other.
 */
const INVALID = /ERR_INVITE_INVALID|ERR_GROUP_NOT_FOUND|ERR_GROUP_DISSOLVED/

/** Whether a join failed for good. */
export const isInviteInvalidError = (error: unknown): boolean =>
  INVALID.test(error instanceof Error ? error.message : '') ||
  INVALID.test(asText(asRecord(error).code))

export interface InviteMembershipPorts
  extends Pick<GroupGateway, 'checkGroupMember'>,
    Pick<PrivacyGk, 'getGk'> {
  amIStillMember(groupId: string, gk: PrivacyGroupIdentity): Promise<boolean>
}

/** Whether the account is in the card's group already. */
export async function isMemberForInviteCard(
  { gid, link }: Pick<InviteCard, 'gid' | 'link'>,
  selfDid: string,
  { checkGroupMember, getGk, amIStillMember }: InviteMembershipPorts,
): Promise<boolean> {
  if (!link) return (await checkGroupMember(gid, selfDid)).isMember
  // Without a stored identity for the group the answer is no, and amIStillMember is not asked at
  // all.
  const gk = await getGk(selfDid, gid)
  return gk !== undefined && amIStillMember(gid, gk)
}

/** From an invitation in a message to the group that it leads into. */
export function createGroupInviteJoin(ports: GroupInviteJoinPorts) {
  const { relayService, setGroupAvatarRef, showPreview } = ports

  /** Undefined where the store cannot be asked: the card says enough to show it. */
  async function privacyGroupOf(groupId: string) {
    // The await has to stand inside the try, or a rejected read would pass the catch and fail the
    // whole preview.
    try {
      return await ports.getPrivacyGroup(groupId)
    } catch (error) {
      console.warn('[group-invite] 隐私群预览元数据获取失败:', messageOf(error))
    }
  }

  async function preparePrivacy(card: InviteCard, link: string, cardId?: string) {
    const { gid: groupId, ver, count } = card
    const invite = parsePrivacyInvite(link)
    // The link must name the card's own group, or the preview could show one group and the join
    // lead into another. A link that gives no invite fails the same comparison.
    if (invite?.gid !== groupId.toLowerCase()) return 'invalid'
    const group = await privacyGroupOf(groupId)
    // Only a failed read skips this check. A null record goes into it and makes the card invalid.
    if (group !== undefined) {
      // The version inside the link counts here, not the card's, because joinPrivacyByInvite is
      // given the link alone.
      if (!isPublicGroupInviteValid(group, invite.ver)) return 'invalid'
      setGroupAvatarRef(groupId, group?.avatarRef)
    }
    // The group's present name wins over the one on the card, and the name in the link comes last.
    // An empty name falls through to the next.
    const name = group?.name || card.name || invite.name
    showPreview({ groupId, name, count, ver, link, cardId })
    return 'preview'
  }

  function joined({ selfDid, cardId }: GroupInviteJoinInput): void {
    if (cardId) inBackground('group-join', () => ports.markInviteCardUsed(selfDid, cardId))
  }

  /** The other devices look at the index when they are told. */
  async function shareMembership({ selfDid, groupId }: GroupInviteJoinInput): Promise<void> {
    // The index is written before the notice goes out. If the write fails, the notice is left out,
    // since the other devices would look and find nothing new.
    try {
      await ports.upsertMyGroupRef({ ownerDid: selfDid, groupId, role: 'member' })
    } catch (error) {
      console.warn('[group-join] 个人群索引写入失败(不通知其它设备):', messageOf(error))
      return
    }
    await relayService.sendMyGroupsSyncNotice()
  }

  return {
    /** 'approval': the owner decides who joins. */
    async prepareGroupInviteCard(
      card: InviteCard,
      cardId?: string,
    ): Promise<'invalid' | 'approval' | 'preview'> {
      if (card.link) return await preparePrivacy(card, card.link, cardId)
      const { gid: groupId, ver, count } = card
      // A failed read is not caught here, unlike for privacy groups, so it reaches the caller as
      // an error and not as 'invalid'.
      const group = await ports.getGroup(groupId)
      if (!group || !isPublicGroupInviteValid(group, ver)) return 'invalid'
      // Decided before the avatar and the preview, so a group with approval causes neither.
      if (group.confirmJoin) return 'approval'
      setGroupAvatarRef(groupId, group.avatarRef)
      showPreview({ groupId, name: group.name || card.name, count, ver, cardId })
      return 'preview'
    },

    /** Gives the group's conversation. */
    async completeGroupInviteJoin(input: GroupInviteJoinInput): Promise<string> {
      const { selfDid, ver, link } = input
      if (link) {
        // If the join fails, nothing below runs and the card stays unmarked. The group id used
        // afterwards is the one that the join returned.
        const { groupId, convId } = await ports.joinPrivacyByInvite(selfDid, link)
        joined(input)
        inBackground('group-join', () => relayService.onPrivacyGroupJoined(groupId))
        // Handed over without its object, so an implementation of this port must not depend on
        // this.
        inBackground('group-join', relayService.sendMyGroupsSyncNotice)
        return convId
      }
      const { groupId } = input
      const { convId, ownerDid } = await ports.joinGroupByInvite(groupId, ver)
      joined(input)
      inBackground('group-join', () => relayService.onGroupJoined(groupId, ownerDid))
      inBackground('group-join', () => shareMembership(input))
      // Before the user is told, at least the disk has it: the index may be out of reach.
      await ports.whenWritten()
      return convId
    },
  }
}
