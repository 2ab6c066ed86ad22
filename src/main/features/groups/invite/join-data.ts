import type { AppCore } from '@quorl/app-core/api'
import { isVisible, sessionIdOf } from '@quorl/app-core/domains/conversation'
import { isMemberForInviteCard } from '@quorl/app-core/domains/group/services'
import {
  type Conversation,
  type InviteCard,
  parseInviteCard,
  rowOf,
} from '@quorl/app-core/domains/message'
import type { GroupJoinPreview, GroupJoinState } from '../../../../bridge/groups/index.ts'
import type { AccountData } from '../../../account/data/index.ts'
import { DesktopSessionError } from '../../../desktop/session-error.ts'
import { isGroupId } from '../../cards/index.ts'

export interface GroupJoinPorts {
  readonly core: Pick<AppCore, 'messages'>
  readonly data: AccountData
  /** Of the card. */
  readonly conversationId: string
  readonly messageId: string
  /** Throws once the form or its session is over. */
  assertLive(): void
}

export type GroupJoinData = ReturnType<typeof createGroupJoinData>

/** What one invitation, which somebody has sent as a message, leads to. */
export function createGroupJoinData(ports: GroupJoinPorts) {
  const { core, data, conversationId, messageId, assertLive } = ports
  const { groups, accountDid: selfDid, prefs, display } = data
  const { ready, restore, joinWith, services } = groups
  const { gateway, gk, keys, privacy, normal, inviteCards, avatars } = services
  let firstText: string | undefined
  let shownGroup = ''

  /** The message may be gone or changed since. */
  function readCard(): InviteCard {
    assertLive()
    const conversation = core.messages.getConversation(conversationId)
    const sessionId = conversation && sessionIdOf(conversation, selfDid)
    const row = rowOf(conversation, messageId)
    const isOther = !row || row.fromMe || row.undecryptable || row.system || row.call || row.meeting
    if (!sessionId || !isVisible(prefs.getPref(sessionId)) || isOther) {
      throw new DesktopSessionError('ERR_FORBIDDEN')
    }
    firstText ??= row.text
    const card = parseInviteCard(row.text)
    if (!card || !isGroupId(card.gid) || row.text !== firstText) {
      throw new DesktopSessionError('ERR_INVITE_INVALID')
    }
    shownGroup = card.gid.toLowerCase()
    return { ...card, gid: shownGroup }
  }

  /** What can be done with the card, and what the group itself says of its name. */
  async function prepare(card: InviteCard) {
    let name = ''
    let acceptsApplications = false
    const join = joinWith(
      (preview) => {
        name = preview.name
      },
      async (groupId) => {
        const group = await gateway.getGroup(groupId)
        name = group?.name ?? ''
        acceptsApplications = group?.confirmJoin === true && !group.dissolved
        if (acceptsApplications) avatars.setGroupAvatarRef(groupId, group?.avatarRef)
        return group
      },
    )
    const outcome = await join.prepareGroupInviteCard(card, messageId)
    assertLive()
    return { outcome, name: name || card.name, acceptsApplications }
  }

  const conversationOf = (groupId: string) =>
    core.messages.snapshot().find((conversation) => conversation.groupId === groupId)

  /** The account may have taken the chat from its list, also while it was no member. */
  function listed(conversation: Conversation): string {
    const sessionId = sessionIdOf(conversation, selfDid)
    if (sessionId) prefs.reviveConversation(sessionId)
    return conversation.id
  }

  /** The chat of a group that the account is in. */
  async function existing(groupId: string): Promise<GroupJoinState> {
    if (!conversationOf(groupId)) {
      await restore()
      assertLive()
    }
    const found = conversationOf(groupId)
    if (!found) throw new DesktopSessionError('ERR_GROUP_CONVERSATION_PENDING')
    return { phase: 'open-conversation', reason: 'existing', conversationId: listed(found) }
  }

  return {
    async read(): Promise<GroupJoinState> {
      await ready()
      const card = readCard()
      const { gid: groupId, link, count } = card
      const isMember = await isMemberForInviteCard(card, selfDid, {
        checkGroupMember: gateway.checkGroupMember,
        getGk: gk.getGk,
        amIStillMember: privacy.amIStillMember,
      })
      assertLive()
      if (isMember) return existing(groupId)

      const { outcome, name, acceptsApplications } = await prepare(card)
      const isPending =
        acceptsApplications && (await inviteCards.hasPendingInviteApplication(selfDid, groupId))
      assertLive()
      if (outcome === 'invalid' && !isPending) return { phase: 'invalid' }
      const needsApproval = isPending || outcome === 'approval'
      const preview: GroupJoinPreview = {
        kind: link ? 'privacy' : 'group',
        name,
        ...(!link && { memberCount: { status: 'ready', value: count } }),
        mode: needsApproval ? 'apply' : 'direct',
      }
      // Nobody can apply by this card any more.
      if (outcome === 'invalid') return { phase: 'submitted', preview }
      return { phase: 'preview', preview, message: '' }
    },

    /** Gives the group's conversation. */
    async join(): Promise<string> {
      const { gid: groupId, ver, link } = readCard()
      const card = { groupId, ver, link, selfDid, cardId: messageId }
      const conversationId = await joinWith(() => {}).completeGroupInviteJoin(card)
      const joined = core.messages.getConversation(conversationId)
      return joined ? listed(joined) : conversationId
    },

    async apply(message: string): Promise<void> {
      const card = readCard()
      const { gid: groupId, ver, link } = card
      const { outcome } = await prepare(card)
      if (link || outcome !== 'approval') throw new DesktopSessionError('ERR_INVITE_INVALID')
      await inviteCards.submitInviteApplication(selfDid, groupId, messageId, async () => {
        assertLive()
        await normal.applyToJoin(groupId, ver, message || undefined)
      })
    },

    /** The conversation of the group once its owner has let the account in. */
    async admitted(): Promise<string | undefined> {
      const { gid: groupId } = readCard()
      const conversation = conversationOf(groupId)
      if (!conversation || !services.groups.getMyGroup(groupId)) return
      const key = await keys.currentGroupKey(selfDid, groupId)
      assertLive()
      return key && listed(conversation)
    },

    /** The group's picture, which has to be fetched first. */
    avatarUrl: () => display.groupAvatarUrl(shownGroup),

    /** Tells when the account may have been let in, or the group looks different. */
    watch: (listener: () => void): (() => void) =>
      data.subscribe((isWriting) => isWriting || listener()),
  }
}
