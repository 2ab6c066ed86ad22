/** Ways into a group: invitations that others have sent, and the group's own. */
export { createGroupInvitesFeature, type GroupInvitesPorts } from './feature.ts'
