import { createGroupMuteRules } from '@quorl/app-core/domains/group/services'
import type { ServiceNetwork } from '@quorl/dev-network'
import { expect } from 'vitest'
import { allSignedIn, eventually } from './chats.ts'
import type { Desk } from './desk.ts'

export type Kind = 'group' | 'privacy'

const { untilFromDuration } = createGroupMuteRules({ serverTimeNow: () => Date.now() })

export function groupsOf(desk: Desk) {
  const { groups } = desk.data()
  if (!groups) throw new Error('the account has no groups')
  return groups
}

/** One person's view of a group, and what they do there. */
export function memberOf(desk: Desk, groupId: string) {
  const { messages } = desk.core()
  const conversation = () => messages.snapshot().find((chat) => chat.groupId === groupId)

  function open() {
    const found = conversation()
    if (found) return found
    throw new Error('the group has no conversation')
  }

  const rows = () => conversation()?.messages ?? []
  const texts = () =>
    rows()
      .filter(({ system }) => !system)
      .map(({ text }) => text)
  const actions = () => {
    const { actions: found } = desk.data()
    if (found) return found
    throw new Error('there is no chat')
  }
  const idOf = (text: string): string => {
    const row = rows().find((each) => each.text === text)
    if (row) return row.id
    throw new Error(`nobody has written ${text}`)
  }

  return {
    desk,
    groupId,
    conversation,
    rows,
    texts,
    idOf,
    /** Of the newest text. A notice may come after it at any time. */
    status: () => rows().findLast(({ system }) => !system)?.status,
    name: () => conversation()?.name,
    notices: () => rows().flatMap(({ system, text }) => (system ? [text] : [])),
    membership: () => groupsOf(desk).services.groups.getMyGroup(groupId),
    announcement: () => groupsOf(desk).services.announcements.getAnnouncement(groupId).plain?.text,
    refresh: () => groupsOf(desk).facts.refresh(groupId),
    permission: () => groupsOf(desk).facts.sendPermission(groupId),
    write: (text: string) => actions().sendText(open().id, text),
    edit: (before: string, text: string) => actions().edit(open().id, idOf(before), text),
    react: (text: string, emoji: string, selected = true) =>
      actions().react(open().id, idOf(text), emoji, selected),
    /** The conversation is on the screen. */
    look: () => messages.setActiveConversation(open().id),
    shows: (...expected: string[]) => eventually(() => expect(texts()).toEqual(expected)),
    canWrite: () =>
      eventually(() =>
        expect(groupsOf(desk).facts.sendPermission(groupId)).toEqual({ allowed: true }),
      ),
  }
}

export type Member = ReturnType<typeof memberOf>

/** In hex. */
export async function keysOf({ desk, groupId }: Member): Promise<string[]> {
  const held = await groupsOf(desk).services.keys.readGroupKeys(desk.data().accountDid, groupId)
  return held.map(({ key }) => Buffer.from(key).toString('hex'))
}

/**
 * When they have the same key. Each newcomer brings another, which the others reach a moment later.
 */
export const agree = (...members: readonly Member[]) =>
  eventually(async () => {
    const epochs = await Promise.all(
      members.map(async ({ desk, groupId }) => {
        const { keys } = groupsOf(desk).services
        return (await keys.currentGroupKey(desk.data().accountDid, groupId))?.keyEpoch ?? 'none'
      }),
    )
    expect(epochs).toEqual(epochs.map(() => Math.max(...epochs.map(Number))))
  })

/** What members do to a group beside writing, in their kind's own way. */
export function managementOf({ desk, groupId }: Member, kind: Kind) {
  const { services, addMembers, removeMember, removeAnonymousMember } = groupsOf(desk)
  const { normal, privacy, announcements } = services
  const selfDid = desk.data().accountDid
  const isPrivacy = kind === 'privacy'

  return {
    rename: (name: string) =>
      isPrivacy
        ? privacy.updatePrivacyGroupMeta(selfDid, groupId, { name })
        : normal.updateGroupMeta(groupId, { name }),
    announce: (text: string) =>
      announcements.writeAnnouncement({ selfDid, groupId, isPrivacy, text }),
    leave: () =>
      isPrivacy
        ? privacy.leavePrivacyGroupFlow(selfDid, groupId)
        : normal.leaveGroup(groupId, selfDid),
    dissolve: () =>
      isPrivacy
        ? privacy.dissolvePrivacyGroupFlow(selfDid, groupId)
        : normal.dissolveGroup(groupId, selfDid),
    /** Without a member: all but the owner. Privacy groups have no mutes. */
    mute: (isMuted: boolean, did?: string) => {
      const until = isMuted ? untilFromDuration(0) : 0
      return did
        ? normal.setGroupMuteMember(groupId, did, until)
        : normal.setGroupMuteAll(groupId, until)
    },
    /** Nobody can be added to a privacy group. */
    add: (did: string) => addMembers(groupId, [did]),
    remove: (member: Member) =>
      isPrivacy
        ? removeAnonymousMember(groupId, groupsOf(member.desk).facts.mySignPub(groupId) ?? '')
        : removeMember(groupId, member.desk.data().accountDid),
  }
}

const PICTURELESS = {
  uploadGroupAvatarUri: async (uri: string) => uri,
  onAvatarFailure() {},
}

/** Makes a group. Others than its owner can be in a normal one from the beginning. */
export async function found(desk: Desk, kind: Kind, others: readonly Desk[] = []): Promise<Member> {
  const groups = groupsOf(desk)
  await groups.ready()
  const groupId = groups.newGroupId()
  const ownerDid = desk.data().accountDid
  const memberDids = others.map((other) => other.data().accountDid)
  const form = { private: kind === 'privacy', ownerDid, groupId, name: 'Friends', memberDids }
  await groups.create(form, PICTURELESS)
  return memberOf(desk, groupId)
}

export type GroupCard = Awaited<ReturnType<typeof cardOf>>

/** What the owner would give somebody, who can come by it later too. */
export async function cardOf({ desk, groupId, name }: Member, kind: Kind) {
  const request = {
    groupId,
    selfDid: desk.data().accountDid,
    privacy: kind === 'privacy',
    name: name() ?? '',
  }
  const { ver, link } = await groupsOf(desk).services.invites.loadGroupInvite(request)
  return { groupId, ver, link: kind === 'privacy' ? link : undefined }
}

/** Joins by the card. */
export async function enterBy(card: GroupCard, desk: Desk): Promise<Member> {
  const groups = groupsOf(desk)
  await groups.ready()
  const selfDid = desk.data().accountDid
  await groups.joinWith(() => {}).completeGroupInviteJoin({ ...card, selfDid })
  return memberOf(desk, card.groupId)
}

/** Lets somebody in by the card that the owner would give them. */
export const enter = async (owner: Member, desk: Desk, kind: Kind): Promise<Member> =>
  enterBy(await cardOf(owner, kind), desk)

/** They can write there, and read each other. */
export async function join(owner: Member, desk: Desk, kind: Kind): Promise<Member> {
  const member = await enter(owner, desk, kind)
  await agree(owner, member)
  await member.canWrite()
  return member
}

/** Alice owns the group, Bob has joined it. */
export async function twoIn(net: ServiceNetwork, kind: Kind) {
  const [{ desk: first }, { desk: second }] = await allSignedIn(net, 2)
  const alice = await found(first, kind)
  return { alice, bob: await join(alice, second, kind) }
}

/** Alice owns the group, Bob and Carol have joined it. */
export async function threeIn(net: ServiceNetwork, kind: Kind) {
  const people = await allSignedIn(net, 3)
  const [first, second, third] = people.map(({ desk }) => desk)
  const alice = await found(first, kind)
  const bob = await join(alice, second, kind)
  const carol = await join(alice, third, kind)
  return { alice, bob, carol, people }
}
