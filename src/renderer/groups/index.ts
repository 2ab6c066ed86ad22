/** Groups: how they are made, and what there is to see and do in them. */

export { groupChatPart, groupThreads } from './chat/index.ts'
export { groupCreationPart } from './create/group-creation-part.tsx'
export { groupInfoPart } from './info/index.ts'
export { groupInvitesPart } from './invite/group-invites-part.tsx'
export { groupMembersPart } from './members/index.ts'
