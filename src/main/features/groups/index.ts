/** Groups, as windows make and manage them. */
export { createGroupChats } from './chat/index.ts'
export { createGroupCreationFeature, type GroupCreationPorts } from './create/feature.ts'
export { createGroupInfoFeature, type GroupInfoPorts } from './info/index.ts'
export { createGroupInvitesFeature } from './invite/index.ts'
export { createGroupMembersFeature } from './members/index.ts'
