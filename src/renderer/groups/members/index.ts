/** A group's members, for whatever leads to them. */
export { groupMembersPart } from './group-members-part.tsx'
export { createJoinRequests, type JoinRequests, requestCount } from './join-requests.ts'
export { GroupJoinRequestsDialog } from './join-requests-dialog.tsx'
export { membersText } from './members-text.ts'
export { createModeration, type Moderation } from './moderation.ts'
export { GroupModerationDialog } from './moderation-dialog.tsx'
export { WorkspaceGroupExit } from './workspace-group-exit.tsx'
