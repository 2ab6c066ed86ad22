/** A group's members: who they are, who may write, who joins and who leaves. */
export { createGroupMembersFeature, type GroupMembersPorts } from './feature.ts'
