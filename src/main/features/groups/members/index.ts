/** A group's members: who they are, who may write, who joins and who leaves. */
export { createGroupMembersFeature } from './feature.ts'
