// Ada lives on the local network. She greets everybody, answers whatever they send, and has a group
// with Charles.
import { frameInviteCard } from '@quorl/app-core/domains/message'
import { builtinAvatarRef } from '../../src/main/account/avatars/index.ts'
import { answerAsAda } from './answers.ts'
import { type ContactEvent, openResident, type ToResident, tell } from './resident.ts'

const GREETING = `Hello, I am Ada. I live on your local network: write to me, and I will answer. \
Charles and I are having tea, and you are invited: 加入群聊 is “join the group”.`
const GROUP_NAME = 'Tea with Ada'
const WELCOME = 'Tea is served! Write something: Charles is here, too.'

const ada = await openResident()
const { messages, groups } = ada

/** Has the group, too, if that is there since an earlier run. */
async function openGroup(): Promise<string> {
  await groups.ready()
  const isOwn = ({ groupId = '' }) => groups.facts.getMyGroup(groupId)?.role === 'owner'
  const known = messages.snapshot().find(isOwn)?.groupId
  if (known) return known
  const groupId = groups.newGroupId()
  const form = { private: false, ownerDid: ada.did, groupId, name: GROUP_NAME }
  await groups.create(
    { ...form, memberDids: [ada.friendDid], avatarUri: builtinAvatarRef('sprout-01') },
    { uploadGroupAvatarUri: async (ref) => ref, onAvatarFailure() {} },
  )
  return groupId
}
const groupId = await openGroup()

/** By conversation, while Ada's newest message there has not arrived. */
const underWay = new Map<string, ContactEvent>()

async function greet(did: string): Promise<void> {
  if (messages.conversationDids().includes(did)) return
  const id = messages.addConversation(did)
  ada.say(id, GREETING)
  const invite = { groupId, selfDid: ada.did, privacy: false, name: GROUP_NAME }
  const { ver } = await groups.services.invites.loadGroupInvite(invite)
  await groups.facts.refresh(groupId)
  const members = groups.facts.memberCount(groupId)
  const count = members.status === 'ready' ? members.value : 0
  ada.say(id, frameInviteCard({ gid: groupId, ver, name: GROUP_NAME, count }))
  underWay.set(id, 'greeted')
}

const answer = answerAsAda(ada)
ada.answerWith(async (conversation, row) => {
  await answer(conversation, row)
  if (!conversation.groupId) underWay.set(conversation.id, 'answered')
})

messages.subscribe(() => {
  for (const [id, event] of underWay) {
    const status = messages.getConversation(id)?.messages.findLast(({ fromMe }) => fromMe)?.status
    if (status !== 'delivered' && status !== 'read') continue
    underWay.delete(id)
    tell({ event })
  }
  // Whoever comes in sees nothing of what was written before. The first notice is of the founding.
  const group = messages.snapshot().find((each) => each.groupId === groupId)
  const rows = group?.messages ?? []
  if (group && rows.length > 1 && rows.at(-1)?.system) ada.say(group.id, WELCOME)
})

process.on('message', ({ greet: did }: ToResident) => void greet(did).catch(console.error))
tell({ event: 'ready' })
